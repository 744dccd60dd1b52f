/*
 * Checks the plain update rules without a page: which builds count as newer, how often a reload
 * may happen by itself, and when a wanted notice shows. The clock is faked for the sake of the
 * one-second check in `deferUntilIdle`; `mayAutoReload` gets its time as an argument.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { deferUntilIdle, isNewerBuild, mayAutoReload } from './rules.ts'

it.each([
  [{ version: '1.4.0', build: 'b' }, true],
  [{ version: 'v1.4-rc1', build: 'b' }, true],
  [{ version: '1.4.0', build: 'a' }, false],
  [{ version: '1.4.0', build: '' }, false],
  [{ version: '1.4.0' }, false],
  [{ version: 'unknown', build: 'b' }, false],
])('%o is newer than build a: %s', (meta, newer) => {
  expect(isNewerBuild(meta, 'a')).toBe(newer)
})

it('reloads by itself only now and then, and never where that cannot be remembered', () => {
  const kept = new Map<string, string>()
  const store = {
    get: (key: string) => kept.get(key) ?? null,
    set: (key: string, value: string) => kept.set(key, value),
  }
  const minute = 60_000
  const now = Date.UTC(2030, 0, 1)
  // Minute 0 is stored, so 1 and 9 fall within the ten-minute pause; a refusal stores nothing, so
  // 11 is measured from 0 and allowed, and 12 is only one minute after that.
  expect([0, 1, 9, 11, 12].map((minutes) => mayAutoReload(store, now + minutes * minute))).toEqual([
    true,
    false,
    false,
    true,
    false,
  ])
  expect(mayAutoReload({ get: () => null, set: () => {} }, now)).toBe(false)
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('shows what is wanted while nobody is busy', () => {
  let busy = true
  let shown = false
  const want = deferUntilIdle(
    () => busy,
    (on) => {
      shown = on
    },
  )
  const afterAWhile = () => {
    vi.advanceTimersByTime(5000)
    return shown
  }
  want(true)
  expect(afterAWhile()).toBe(false)
  busy = false
  expect(afterAWhile()).toBe(true)
  busy = true
  expect(afterAWhile()).toBe(false)
  // Withdrawing the wish also stops the interval, or the next idle check would show it again.
  want(false)
  busy = false
  expect(afterAWhile()).toBe(false)
})
