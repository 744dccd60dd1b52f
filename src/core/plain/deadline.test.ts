/*
 * Checks on fake timers that the time limit settles the result by itself, whatever the task does
 * with its signal, and that a task can lift the limit.
 */
import { expect, test, vi } from 'vitest'
import { DeadlineError, withDeadline } from './deadline.ts'

test('a task that outlives its deadline is told to stop and its late result is dropped', async () => {
  vi.useFakeTimers()
  let seen: AbortSignal | undefined
  const result = withDeadline((signal) => {
    seen = signal
    return new Promise((resolve) => setTimeout(resolve, 50, 'late'))
  }, 20)
  // Attached before the clock moves: the rejection comes at 20 ms, and without a handler by then
  // it would count as unhandled.
  const failed = expect(result).rejects.toBeInstanceOf(DeadlineError)
  await vi.advanceTimersByTimeAsync(100)
  await failed
  expect(seen?.aborted).toBe(true)
  vi.useRealTimers()
})

test('re-arming without a number lets a long stream run on', async () => {
  vi.useFakeTimers()
  const result = withDeadline((_signal, rearm) => {
    // Clears the 20 ms timer, so the answer at 5000 ms still counts.
    rearm()
    return new Promise((resolve) => setTimeout(resolve, 5000, 'whole'))
  }, 20)
  await vi.advanceTimersByTimeAsync(5000)
  expect(await result).toBe('whole')
  vi.useRealTimers()
})

test('the caller’s abort gives the caller’s own reason', async () => {
  const caller = new AbortController()
  const result = withDeadline(() => new Promise(() => {}), 1000, caller.signal)
  caller.abort('left')
  await expect(result).rejects.toBe('left')
})
