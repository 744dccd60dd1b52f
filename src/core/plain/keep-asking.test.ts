/*
 * Records the second of each question on a fake clock, to check the growing waits and that no
 * timer is left at the end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { keepAsking } from './keep-asking.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('it asks at growing distances until the answer is yes, or nobody wants to know any more', async () => {
  const asked: number[] = []
  const start = Date.now()
  keepAsking(async () => {
    asked.push((Date.now() - start) / 1000)
    if (asked.length === 3) throw new Error('cut off')
    return asked.length === 8
  })
  keepAsking(() => Promise.reject(new Error('nobody asks this')), 5000)()
  await vi.advanceTimersByTimeAsync(200_000)
  // The waits are 1, 2, 4, 8, 16, 30 and 30 seconds; the third question throws, which counts as a
  // no.
  expect(asked).toEqual([0, 1, 3, 7, 15, 31, 61, 91])
  expect(vi.getTimerCount()).toBe(0)
})
