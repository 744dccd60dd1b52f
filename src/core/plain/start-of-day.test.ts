/*
 * Checks in a fixed time zone that the day on which Berlin's clocks go forward is 23 hours long,
 * and that an empty date gives undefined.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { startOfDay } from './start-of-day.ts'

test('a day of the audit is a local one, also when the clocks change', () => {
  vi.stubEnv('TZ', 'Europe/Berlin')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect([startOfDay('2026-03-29'), startOfDay('2026-03-29', 1), startOfDay('', 1)]).toEqual([
    '2026-03-28T23:00:00.000Z',
    '2026-03-29T22:00:00.000Z',
    undefined,
  ])
})
