/*
 * Checks what `ToldPlace` believes the server knows while answers come late, fail or are only kept
 * for later. Promises settled by hand set the order of the answers, and a faked clock sets their
 * age.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { deferred } from '#core/testing/deferred.ts'
import { ToldPlace } from './told-place.ts'

afterEach(() => void vi.useRealTimers())

test('what was told last is what the server has, in whatever order its answers come', async () => {
  const place = new ToldPlace()
  const [first, second] = [deferred(), deferred()]
  const told = [place.tell(first.promise, 100, 'film'), place.tell(second.promise, 900, 'film')]
  // The later answer drops all older places, so the first finds its own gone and changes nothing.
  // 900.5 still counts as 900, being less than a second away.
  second.resolve()
  await told[1]
  first.resolve()
  await told[0]
  expect([place.has(900.5, 'film'), place.has(100, 'film'), place.has(900, 'other')]).toEqual([true, false, false])
})

test('after five minutes without a word it may have moved, but not what the server has from here', async () => {
  vi.useFakeTimers()
  const place = new ToldPlace()
  place.known(100)
  await place.tell(Promise.reject(new Error('503')), 110)
  // One millisecond short of the limit of 300,000; the next step reaches it, which already counts
  // as old. The failed word at 110 did not renew the time.
  vi.setSystemTime(Date.now() + 299_999)
  expect(place.isOld).toBe(false)
  vi.setSystemTime(Date.now() + 1)
  expect([place.isOld, ...[100, 110, 3000].map((position) => place.isFromHere(position))]).toEqual([
    true,
    true,
    true,
    false,
  ])
  await place.tell(Promise.resolve(), 120)
  expect([place.isOld, ...[110, 120].map((position) => place.isFromHere(position))]).toEqual([false, false, true])
})

test('what is kept for the server is fresh, though it may still say an older place', async () => {
  vi.useFakeTimers()
  const place = new ToldPlace()
  place.known(100)
  vi.setSystemTime(Date.now() + 300_000)
  // A kept answer renews the time but leaves the older places in the list; only a heard one, like
  // 130 below, removes them.
  for (const position of [110, 120]) await place.tell(Promise.resolve('kept'), position)
  expect([place.isOld, ...[100, 110, 3000].map((each) => place.isFromHere(each))]).toEqual([false, true, true, false])
  // It is not told twice: another device may have gone on since.
  expect([place.has(110), place.has(120)]).toEqual([false, true])
  await place.tell(Promise.resolve(), 130)
  expect(place.isFromHere(100)).toBe(false)
})

test('an answer that a device gets to after its sleep is as old as the question', async () => {
  vi.useFakeTimers()
  const place = new ToldPlace()
  const answer = deferred()
  const told = place.tell(answer.promise, 100)
  vi.setSystemTime(Date.now() + 3_600_000)
  answer.resolve()
  await told
  // The time counts from when the place was told, an hour ago, not from when the answer was read.
  expect([place.has(100), place.isOld]).toEqual([true, true])
})

// The answers are functions so that a rejected promise is made only when its case runs and
// `tell()` is there to catch it.
test.each([
  ['refused', () => Promise.reject(new Error('503'))],
  ['neither heard nor kept', () => Promise.resolve(false)],
])('what was %s has yet to be told', async (_, answer) => {
  const place = new ToldPlace()
  place.known(100)
  await place.tell(answer(), 100)
  expect(place.has(100)).toBe(false)
})
