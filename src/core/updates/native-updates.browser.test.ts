/*
 * Runs `nativeUpdate` with hand-made updaters on fake timers. A start checks at once and then
 * every few hours; what comes back lands in its fields, and a found update is also handed to the
 * callback. Both tests use the same object, so each stops what it started.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { UpdateCandidate, Updater } from '../platform/updater.ts'
import { nativeUpdate } from './native-updates.svelte.ts'

const HOUR = 3_600_000
const found: UpdateCandidate = { version: '2.0', url: 'orvan-2.0' }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('looks for updates at the start and every few hours, whatever comes of it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let undone = (_: { version: string }) => {}
  const updater = {
    check: vi.fn<Updater['check']>().mockRejectedValueOnce(new Error('no network')).mockResolvedValue(found),
    apply: vi.fn(async () => {}),
    onUndone(callback: typeof undone) {
      undone = callback
      return () => {}
    },
  }
  const onAvailable = vi.fn()
  const stop = nativeUpdate.start(updater, onAvailable)
  // Moves the clock by nothing, but lets the rejected first check settle.
  await vi.advanceTimersByTimeAsync(0)
  expect([nativeUpdate.checked, nativeUpdate.failed]).toEqual([true, true])
  // One millisecond short of six hours there is still only the first check; the second has to come
  // within the ten minutes after that.
  await vi.advanceTimersByTimeAsync(6 * HOUR - 1)
  expect(updater.check).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(600_000)
  expect(updater.check).toHaveBeenCalledTimes(2)
  expect([nativeUpdate.failed, nativeUpdate.available]).toEqual([false, { ...found, inPlace: true }])

  // The callback receives a function that installs the update; calling it has to reach `apply`
  // with the address that was found.
  await onAvailable.mock.lastCall?.[0]()
  expect(updater.apply).toHaveBeenCalledWith(found.url)
  undone({ version: '2.0' })
  expect([nativeUpdate.undone, nativeUpdate.available]).toEqual([{ version: '2.0' }, undefined])
  stop()
  // A day would hold several more checks, so an unchanged count shows that the stop ended the
  // timer.
  await vi.advanceTimersByTimeAsync(24 * HOUR)
  expect(updater.check).toHaveBeenCalledTimes(2)
})

it('drops an answer that comes after the stop', async () => {
  let answer = (_: UpdateCandidate) => {}
  const check = () =>
    new Promise<UpdateCandidate>((resolve) => {
      answer = resolve
    })
  const stop = nativeUpdate.start({ check, apply: async () => {} }, () => {})
  expect(nativeUpdate.checking).toBe(true)
  stop()
  // The stop came first, so this answer may not leave a candidate behind.
  answer({ ...found, inPlace: false })
  await vi.advanceTimersByTimeAsync(0)
  expect([nativeUpdate.checking, nativeUpdate.available]).toEqual([false, undefined])
})
