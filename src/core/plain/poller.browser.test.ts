/*
 * Runs the poller on fake timers with a mocked task and a switchable visibility, while the events
 * go through the real document. Each test gets a new poller, which is stopped afterwards so that
 * its listener does not stay on the document.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createPoller, type Poller } from './poller.ts'

let poller: Poller
let visible = true
const run = vi.fn<() => Promise<void>>()

beforeEach(() => {
  vi.useFakeTimers()
  visible = true
  run.mockReset().mockResolvedValue()
  poller = createPoller({ run, intervalMs: 30_000, visible: () => visible })
})
afterEach(() => {
  poller.stop()
  vi.useRealTimers()
})

test('failures double the wait up to eight periods, and one success ends that', async () => {
  run.mockRejectedValue(new Error('away'))
  poller.start()
  // Lets the first run fail, so that the next timer is set before the waits are measured.
  await vi.advanceTimersByTimeAsync(0)
  // Run number and seconds before it: 30 doubled per failure, held at 8 × 30 = 240.
  for (const [runs, wait] of [
    [2, 60],
    [3, 120],
    [4, 240],
    [5, 240],
  ] as const) {
    await vi.advanceTimersByTimeAsync(wait * 1000 - 1)
    expect(run).toHaveBeenCalledTimes(runs - 1)
    await vi.advanceTimersByTimeAsync(1)
    expect(run).toHaveBeenCalledTimes(runs)
  }
  run.mockResolvedValue()
  await vi.advanceTimersByTimeAsync(240_000)
  await vi.advanceTimersByTimeAsync(30_000)
  // The sixth run still waits 240 seconds; its success brings the seventh after 30.
  expect(run).toHaveBeenCalledTimes(7)
})

test('nothing runs while hidden, and at once when shown', async () => {
  poller.start()
  await vi.advanceTimersByTimeAsync(0)
  visible = false
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.advanceTimersByTimeAsync(600_000)
  expect(run).toHaveBeenCalledTimes(1)
  visible = true
  document.dispatchEvent(new Event('visibilitychange'))
  expect(run).toHaveBeenCalledTimes(2)
})

test('a run that ends after the stop schedules nothing', async () => {
  poller.start()
  poller.stop()
  poller.refresh()
  await vi.advanceTimersByTimeAsync(60_000)
  // The run from the start is still open when the poller stops; its end finds the poller stopped
  // and sets no timer.
  expect(run).toHaveBeenCalledTimes(1)
})
