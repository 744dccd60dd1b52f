/*
 * Runs a reading and a paged list through the same network cuts on a fake clock, and checks when a
 * pending load counts as failed and that its answer still gets through. `kinds` gives both the
 * same `load` and `state`, so one test body serves them. The network goes and comes by `offline`
 * and `online` events on the window.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { PagedList } from '../lists/paged-list.svelte.ts'
import { deferred } from '../testing/deferred.ts'
import { Reading } from '../ui/reading.svelte.ts'
import { ApiError } from './errors.ts'
import { errorMessage } from './present.ts'

/** What screens load through, and how each says that it is there. */
const kinds = {
  reading(asked: Promise<string>) {
    const reading = new Reading(() => asked)
    return {
      load: () => reading.load(),
      // `failed` is asked before `waiting`, so a load that has reported the cut shows its error
      // even while it is still under way.
      state: () => (reading.failed ? reading.error : reading.waiting ? 'loading' : 'ready'),
    }
  },
  list(asked: Promise<string>) {
    const list = new PagedList(async () => ({ items: [{ id: await asked }] }))
    return { load: () => list.load(), state: () => (list.status === 'error' ? list.error : list.status) }
  },
}

beforeEach(() => {
  vi.useFakeTimers()
  onTestFinished(() => {
    // A test may end offline, and the next one would then start cut off.
    dispatchEvent(new Event('online'))
    vi.useRealTimers()
  })
})

test.each(Object.keys(kinds) as (keyof typeof kinds)[])(
  'a %s that waits for the network says so after a while, and still comes',
  async (kind) => {
    const { promise, resolve } = deferred<string>()
    const { load, state } = kinds[kind](promise)
    const loading = load()
    dispatchEvent(new Event('offline'))
    await vi.advanceTimersByTimeAsync(1000)
    dispatchEvent(new Event('online'))
    // The cut lasted 1000 ms, too short to be told, and its end calls the report off: 9000 ms
    // later the load is still just loading.
    await vi.advanceTimersByTimeAsync(9000)
    expect(state()).toBe('loading')

    dispatchEvent(new Event('offline'))
    await vi.advanceTimersByTimeAsync(3000)
    expect(errorMessage(state())).toEqual({ key: 'error.network', params: {} })

    // Whoever comes meanwhile need not wait to hear it.
    const later = kinds[kind](promise)
    const loadingLater = later.load()
    // No time has passed since `load`: when the cut is already known, the error is there at once.
    expect(later.state()).toBeInstanceOf(ApiError)

    resolve('here')
    await Promise.all([loading, loadingLater])
    expect([state(), later.state()]).toEqual(['ready', 'ready'])
  },
)

test.each<[how: string, end: (older: ReturnType<typeof deferred<string>>) => void]>([
  ['comes late', (older) => older.resolve('old')],
  ['fails late', (older) => older.reject(new Error('down'))],
])('of two loads of a list only the newer one counts when the other %s', async (_, end) => {
  const [older, newer] = [deferred<string>(), deferred<string>()]
  const asked = [older, newer]
  // Each load shifts its own deferred off `asked`, the first load the older one, so the two can be
  // settled in reverse order.
  const list = new PagedList(async () => ({ items: [{ id: await asked.shift()?.promise }] }))
  const loading = [list.load(), list.load()]
  newer.resolve('new')
  await loading[1]
  end(older)
  // With "fails late" this would throw if the outdated load passed its `down` on.
  await loading[0]
  expect([list.status, list.items]).toEqual(['ready', [{ id: 'new' }]])
})

test('a reading that has been given its value says nothing of a network that goes later', async () => {
  // Never answers, so only `set` can end the waiting.
  const reading = new Reading(() => new Promise<string>(() => {}))
  void reading.load()
  reading.set('saved')
  dispatchEvent(new Event('offline'))
  await vi.advanceTimersByTimeAsync(3000)
  expect([reading.value, reading.failed]).toEqual(['saved', false])
})
