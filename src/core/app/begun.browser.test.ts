/*
 * Plays changes against handovers on a fake clock and records in `taken` who was chosen when each
 * change arrived. `arrives` stands in for the server, `change` begins such a call for the present
 * viewer, and `chooseChild` hands over to the child. The tests cover how long a handover waits,
 * what it cuts off, what becomes of changes begun meanwhile, and what is sent when the page goes
 * away.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { deferred } from '../testing/deferred.ts'
import { watchAs } from '../testing/viewer.ts'
import { begin, createViewerChain, handOver } from './begun.ts'
import { onCloseVideo } from './video.svelte.ts'

const PARENT = { id: 'parent' }
const CHILD = { id: 'child', kids: true }

/** Whoever is chosen gets what arrives. */
let chosen = ''
let taken: string[] = []

/**
 * `chosen` is read on arrival and not at the start, so a change that slips past a handover is
 * recorded under the child.
 */
const arrives = (what: string, ms: number) => (cutOff?: AbortSignal) =>
  new Promise<void>((resolve, reject) => {
    cutOff?.addEventListener('abort', reject)
    const arrive = () => {
      taken.push(`${chosen}: ${what}`)
      resolve()
    }
    // Aborting rejects the promise but leaves the timer running, so the timer has to check for
    // itself that nothing arrives after the cut.
    setTimeout(() => cutOff?.aborted || arrive(), ms)
  })

const change = (what: string, ms: number) => begin(arrives(what, ms))

/**
 * The server's side changes first, inside the choice; the page takes the child as its viewer only
 * when the handover is answered.
 */
const chooseChild = () =>
  handOver(async () => {
    chosen = 'child'
  }).then(() => watchAs({}, CHILD))

beforeEach(() => {
  watchAs({}, PARENT)
  chosen = 'parent'
  taken = []
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
})

// The last number is how long the handover has to wait in ms. A follow-up counts too: 2000 + 1000
// = 3000. Beyond 5000 all is cut off, so of three changes in line, 2000 each, two arrive by 4000
// and the third is stopped halfway.
test.each<[string, () => Promise<unknown>, string[], number]>([
  ['nothing', async () => {}, [], 0],
  ['a change', () => change('album', 2000), ['parent: album'], 2000],
  [
    'a change that another one follows',
    () => change('list', 2000).then(() => change('title', 1000)),
    ['parent: list', 'parent: title'],
    3000,
  ],
  ['a change that takes too long', () => change('album', 7000), [], 5000],
  [
    'a line of changes that takes too long',
    async () => {
      const inTurn = createViewerChain()
      await Promise.all(['first', 'second', 'third'].map((what) => inTurn(() => change(what, 2000))))
    },
    ['parent: first', 'parent: second'],
    5000,
  ],
])('after %s the next viewer is chosen, who gets none of it', async (_, begun, expected, ms) => {
  const start = Date.now()
  // A change that is cut off rejects, which is expected here.
  begun().catch(() => {})
  let waited: number | undefined
  void chooseChild().then(() => (waited = Date.now() - start))
  await vi.advanceTimersByTimeAsync(20_000)
  expect(taken).toEqual(expected)
  expect(waited).toBeGreaterThanOrEqual(ms)
  // The 100 ms leave room for the short sleeps between the steps of a handover.
  expect(waited).toBeLessThan(ms + 100)
})

test.each([
  ['chosen', true, []],
  ['refused', false, ['parent: late']],
])('what is begun while somebody is being chosen waits until they are %s', async (_, accepted, expected) => {
  const answer = deferred()
  const switching = handOver(() => answer.promise).then(
    () => watchAs({}, CHILD),
    () => {},
  )
  // Lets the handover get as far as sending its choice; a change begun earlier would be waited for
  // instead of having to wait.
  await vi.advanceTimersByTimeAsync(0)
  const late = change('late', 0).catch((error) => error.name)
  await vi.advanceTimersByTimeAsync(1000)
  expect(taken).toEqual([])
  if (accepted) answer.resolve()
  else answer.reject(new Error('a wrong PIN'))
  await switching
  await vi.advanceTimersByTimeAsync(1000)
  // Once the child watches, the parent's change is given up unsent; after a refusal it goes out in
  // the parent's name.
  expect(await late).toBe(accepted ? 'GoneError' : undefined)
  expect(taken).toEqual(expected)
})

test('whoever changes their mind while it waits stays, and keeps what they have begun', async () => {
  // 7000 ms is more than a handover would allow, so the album arrives only if the change of mind
  // at 1000 also calls off the cut at 5000.
  const kept = change('album', 7000)
  const changedMind = new AbortController()
  const switching = handOver(async () => taken.push('next viewer'), changedMind.signal).catch((error) => error.name)
  await vi.advanceTimersByTimeAsync(1000)
  changedMind.abort()
  expect(await switching).toBe('AbortError')
  await vi.advanceTimersByTimeAsync(10_000)
  await kept
  expect(taken).toEqual(['parent: album'])
})

test('of two choices the second is sent when the first is answered', async () => {
  void change('album', 1000)
  // The second choice takes no time at all, so it would overtake the first if both were sent
  // together.
  const choose = (who: string, ms: number) => handOver(() => arrives(who, ms)())
  const both = Promise.all([choose('first', 500), choose('second', 0)])
  await vi.advanceTimersByTimeAsync(2000)
  await both
  expect(taken).toEqual(['parent: album', 'parent: first', 'parent: second'])
})

// A handover waits at two places, for the open video and for changes under way; closing the window
// must work at both.
test.each<[string, (until: Promise<void>) => unknown]>([
  ['a change', (until) => begin(() => until)],
  ['the last report on a film', (until) => onCloseVideo({ close() {}, leave: () => until.then(() => () => {}) })],
])('who closes the window while %s is awaited has chosen all the same, if they still want to', async (_, awaited) => {
  const { promise, resolve } = deferred()
  void awaited(promise)
  const sent: unknown[] = []
  const choose = (who: string) => async (keepalive: boolean) => sent.push([who, keepalive])
  const changedMind = new AbortController()
  const chosen = [handOver(choose('nobody')), handOver(choose('child'), changedMind.signal)]
  changedMind.abort()
  await vi.advanceTimersByTimeAsync(1000)
  expect(sent).toEqual([])
  dispatchEvent(new PageTransitionEvent('pagehide'))
  // The choice goes out within the event itself, with `keepalive`, and the one whose signal is
  // aborted sends nothing.
  expect(sent).toEqual([['nobody', true]])
  // Lets both handovers come to an end, so that nothing under way is left over.
  resolve()
  await vi.advanceTimersByTimeAsync(1000)
  await Promise.allSettled(chosen)
})
