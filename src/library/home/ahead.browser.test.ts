/*
 * Checks when the rows asked for ahead are used and when they are asked for again. Each case sets
 * route and viewer, calls askAhead and then readRows, and counts the requests that reached the
 * stubbed API. The prefetched rows are module state, which readRows empties, so every case ends
 * with a reading.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { router } from '#core/app/router.svelte.ts'
import { bumpScope } from '#core/app/scope.ts'
import { session } from '#core/app/session.svelte.ts'
import { DEFAULT_DEADLINE_MS } from '#core/plain/deadline.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { watchAs } from '#core/testing/viewer.ts'
import { askAhead, readRows } from './ahead.ts'

// The last column counts the requests after the first reading: 1 if the early answer served, 2 if
// it was dropped for a new one.
test.each([
  ['nobody else came', () => {}, 1],
  ['another profile was chosen', bumpScope, 2],
  ['somebody else signed in', () => session.anonymous(), 2],
])('rows asked for ahead are shown once: %s', async (_, happens, asked) => {
  router.go('/home')
  watchAs()
  const sent = answerApi({ 'GET /me/home?limit=12': { rows: [] } })
  askAhead()
  happens()
  await readRows()
  expect(sent).toHaveLength(asked)
  await readRows()
  // The early answer was used up by the first reading, so this one sends its own request.
  expect(sent).toHaveLength(asked + 1)
})

test('a refusal from before the sign-in is not shown after it', async () => {
  router.go('/home')
  session.anonymous()
  const answers: Record<string, object> = { 'GET /me/home?limit=12': refusal(401, 'unauthorized') }
  const sent = answerApi(answers)
  askAhead()
  // The early request has to be out before the answer is exchanged, or it would not be refused.
  await expect.poll(() => sent).toHaveLength(1)
  answers['GET /me/home?limit=12'] = { rows: [] }
  watchAs()
  expect(await readRows()).toEqual({ rows: [] })
})

test('a server that does not answer is not waited for twice', async () => {
  // Has to come before askAhead, so that the deadline of the request runs on the fake clock.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  router.go('/home')
  watchAs()
  const sent = answerApi({ 'GET /me/home?limit=12': () => new Promise<never>(() => {}) })
  askAhead()
  // The expectation is attached before the time moves, so the rejection finds a handler when it
  // comes.
  const reading = expect(readRows()).rejects.toMatchObject({ code: 'network' })
  await vi.waitFor(() => expect(sent).toHaveLength(1))
  await vi.advanceTimersByTimeAsync(DEFAULT_DEADLINE_MS)
  await reading
  // A network error is passed on without a second request, which would wait for the whole deadline
  // again.
  expect(sent.filter(({ call }) => call.startsWith('GET /me/home'))).toHaveLength(1)
})

test('a start elsewhere asks nothing ahead', async () => {
  const sent = answerApi({ 'GET /me/home?limit=12': { rows: [] } })
  router.go('/search')
  askAhead()
  // What was asked for before would not do, so it would be asked for twice.
  bumpScope()
  // Had askAhead sent a request, the new scope would have made it stale and the count would be 2.
  await readRows()
  expect(sent).toHaveLength(1)
})
