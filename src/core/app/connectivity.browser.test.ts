/*
 * Drives the shared `connectivity` instance through a lost server, an outdated failure report and
 * a lost network. The `/meta` handler answers or rejects according to `up`, and fake timers stand
 * in for the waits between rechecks. State outlives each test, so expected recovery counts are
 * relative to the one read at the start.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { answerApi } from '../testing/api.ts'
import { connectivity } from './connectivity.svelte.ts'

let up = true

beforeEach(() => {
  vi.useFakeTimers()
  up = true
  answerApi({ 'GET /meta': () => (up ? { instance_id: 'a' } : Promise.reject(new TypeError('gone'))) })
})
// A server still counted as lost must be found again before the real timers return, or the next
// test would start unreachable. Rechecks are at most 15 seconds apart, so a minute covers one.
afterEach(async () => {
  up = true
  await vi.advanceTimersByTimeAsync(60_000)
  vi.useRealTimers()
})

test('a lost server is asked again by itself, and its return is a recovery', async () => {
  const epoch = connectivity.recovered
  const lost = vi.fn()
  const back = vi.fn()
  connectivity.onUnreachable(lost)
  // Whoever waits for one outcome may remove itself while it arrives.
  const leave = connectivity.onRecovery(() => leave())
  // Added after the listener that removes itself, so it also shows that such a removal skips
  // nobody behind it.
  connectivity.onRecovery(back)
  up = false
  await connectivity.confirmLoss(epoch)
  expect(connectivity).toMatchObject({ unreachable: true, online: false, offline: false })
  expect(lost).toHaveBeenCalledOnce()
  up = true
  const since = Date.now()
  await vi.advanceTimersToNextTimerAsync()
  expect(Date.now() - since).toBeLessThanOrEqual(20_000)
  await expect.poll(() => connectivity.online).toBe(true)
  expect(connectivity).toMatchObject({ unreachable: false, online: true, recovered: epoch + 1 })
  expect(back).toHaveBeenCalledOnce()
})

test('a failure from before a recovery says nothing about the server now', async () => {
  up = false
  // One less than the current count is an outdated epoch, so `confirmLoss` returns before it asks,
  // although `up` is false.
  await connectivity.confirmLoss(connectivity.recovered - 1)
  expect(connectivity.unreachable).toBe(false)
})

test('without a network nobody is asked, and its return is a recovery', async () => {
  const epoch = connectivity.recovered
  dispatchEvent(new Event('offline'))
  await connectivity.confirmLoss(epoch)
  expect(connectivity).toMatchObject({ offline: true, unreachable: false, online: false })
  expect(fetch).not.toHaveBeenCalled()
  dispatchEvent(new Event('online'))
  expect(connectivity).toMatchObject({ online: true, recovered: epoch + 1 })
})
