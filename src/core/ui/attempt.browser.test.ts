import { createRawSnippet } from 'svelte'
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { api, call } from '../api/client.ts'
import { ApiError, networkError } from '../api/errors.ts'
import { untilBack } from '../api/held-up.ts'
import { settled } from '../api/settled.ts'
import { connectivity } from '../app/connectivity.svelte.ts'
import { i18n } from '../i18n/i18n.svelte.ts'
import { sleep } from '../plain/sleep.ts'
import { answerApi } from '../testing/api.ts'
import { Attempt } from './attempt.svelte.ts'
import Loaded from './Loaded.svelte'
import { Reading } from './reading.svelte.ts'

await i18n.ready()
await i18n.ensure('server')

const own = { key: 'own.words' }
const unanswered = { key: 'error.unanswered' }
const waiting = { key: 'error.waiting', params: {} }
const refused = (status: number, code: string) => new ApiError({ status, code, messageKey: '' })

/** A switch as a screen shows it, and the server that keeps it. */
async function open() {
  answerApi({ 'GET /meta': {} })
  const server = { on: false }
  const reading = new Reading(async () => server.on)
  await reading.load()
  await render(Loaded, { reading, failure: '', children: createRawSnippet(() => ({ render: () => '<p></p>' })) })
  return { server, reading, attempt: new Attempt(() => own) }
}

// The reading starts at false and the server holds true by the time the error is thrown, in the
// refused row as well. So `on: false` there shows that a 422 causes no second reading, while the
// other rows do. The conflict is read again too, yet keeps the screen's own words.
test.each([
  { what: 'lost its answer', error: () => networkError(), on: true, says: unanswered },
  { what: 'a proxy answered for', error: () => refused(502, 'unexpected_response'), on: true, says: unanswered },
  { what: 'somebody else made before', error: () => refused(409, 'conflict'), on: true, says: own },
  { what: 'the server refused', error: () => refused(422, 'validation_failed'), on: false, says: own },
])('after a change that $what, the page shows what is so before it says anything', async ({ error, on, says }) => {
  const { server, reading, attempt } = await open()
  const done = await attempt.run(async () => {
    server.on = true
    throw error()
  })
  // Needs no polling: `run` awaits the second reading before it words the failure and ends.
  expect([done, attempt.failure, reading.value]).toEqual([false, says, on])
})

test('what was looked up after a lost answer is said in the words of the screen', async () => {
  const { attempt } = await open()
  // `lost: false` marks a network error whose outcome is already known, so the general words for a
  // missing answer do not replace the screen's.
  await attempt.run(() => Promise.reject(Object.assign(networkError(), { lost: false })))
  expect(attempt.failure).toEqual(own)
})

test('while the server is away, what is on show waits to be read again', async () => {
  const { server, reading, attempt } = await open()
  await attempt.run(async () => {
    server.on = true
    dispatchEvent(new Event('offline'))
    throw networkError()
  })
  // The second reading is put off, not awaited: `run` has ended with its message while the old
  // false is still on show.
  expect([attempt.failure, reading.value]).toEqual([unanswered, false])
  dispatchEvent(new Event('online'))
  await expect.poll(() => reading.value).toBe(true)
})

test.each([
  { what: 'done', found: true, says: undefined },
  { what: 'not done', found: undefined, says: { key: 'error.undone', params: {} } },
])('a change that an outage has cut off says so, is looked up once the server is back, and was $what', async (each) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const attempt = new Attempt()
  const send = async () => {
    dispatchEvent(new Event('offline'))
    throw networkError()
  }
  // Fails for as long as the network is away. Once it gets through, `undefined` means that the
  // change was not made.
  const find = async () => {
    if (!connectivity.online) throw networkError()
    return each.found
  }
  const ended = attempt.run(() => settled(send, find))
  // Most outages are over before anybody has read a word.
  await vi.advanceTimersByTimeAsync(1000)
  expect([attempt.busy, attempt.failure]).toEqual([true, undefined])
  await vi.advanceTimersByTimeAsync(1000)
  expect([attempt.busy, attempt.failure]).toEqual([true, waiting])
  dispatchEvent(new Event('online'))
  expect([await ended, attempt.failure]).toEqual([each.found === true, each.says])
})

test('a form that first reads what is stored says that it waits for the network, and goes on', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // Decided anew for each request, so the same call fails during the outage and succeeds after it.
  // `fetch` also rejects with a `TypeError` when the network fails.
  answerApi({ 'GET /me': () => (connectivity.offline ? Promise.reject(new TypeError('no network')) : {}) })
  const attempt = new Attempt()
  dispatchEvent(new Event('offline'))
  const ended = attempt.run(() => call(api<{ GET(path: string): Promise<{ response: Response }> }>().GET('/me')))
  await expect.poll(() => vi.advanceTimersByTimeAsync(1000).then(() => attempt.failure)).toEqual(waiting)
  dispatchEvent(new Event('online'))
  expect([await ended, attempt.failure]).toEqual([true, undefined])
})

test('what an action says of its own success stays when it had to wait', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const attempt = new Attempt()
  const ended = attempt.run(async () => {
    await untilBack(sleep(3000))
    // Takes the place of the waiting words. `say` changes the failure only while it is still the
    // one it set last, so the end of the wait cannot wipe this out.
    attempt.failure = own
  })
  await vi.advanceTimersByTimeAsync(2000)
  expect(attempt.failure).toEqual(waiting)
  await vi.advanceTimersByTimeAsync(1000)
  expect([await ended, attempt.failure]).toEqual([true, own])
})
