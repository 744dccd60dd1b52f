/*
 * Checks the rounding, units and language of the formatters through exact strings, with the
 * language set back to English after each test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { i18n } from '../i18n/i18n.svelte.ts'
import { formatters } from './formatters.ts'

beforeEach(async () => {
  await i18n.ready()
})
afterEach(() => i18n.setPreference('en'))

test('sizes step up by a thousand and end with terabytes', () => {
  const { size } = formatters()
  // Negative sizes count as 0, and beyond terabytes the number just grows: 5.3e15 / 1e12 = 5,300.
  expect([-5, 1, 999, 1000, 1500, 123_456_789, 5.3e15].map(size)).toEqual([
    '0 bytes',
    '1 byte',
    '999 bytes',
    '1\u00a0KB',
    '1.5\u00a0KB',
    '123\u00a0MB',
    '5,300\u00a0TB',
  ])
})

test('a duration is rounded to minutes, a place in a title cut to seconds', () => {
  const { clock, duration } = formatters()
  // 59.6 seconds round up to a full minute, and 90 are 1.5 minutes, shown as 2.
  expect([59.4, 59.6, 90, 3600, 3660, 7200, -1].map(duration)).toEqual(['59s', '1m', '2m', '1h', '1h 1m', '2h', '0s'])
  expect([3725, 65, 5.9, -3].map(clock)).toEqual(['1:02:05', '1:05', '0:05', '0:00'])
})

test('relative times take the largest unit that fits, cut short', () => {
  const now = Date.UTC(2024, 5, 15)
  const ago = (seconds: number) => formatters().relative(now - seconds * 1000, now)
  // 47 hours are 1.96 days, cut to one; 13 days are cut to one week.
  expect([59, 60, 47 * 3600, 13 * 86_400, -3600].map(ago)).toEqual([
    'now',
    '1 minute ago',
    'yesterday',
    'last week',
    'in 1 hour',
  ])
})

test('the formatters follow the language', async () => {
  expect(formatters().duration(3660)).toBe('1h 1m')
  await i18n.setPreference('ru')
  // The formatters are fetched again after the switch.
  expect(formatters().duration(3660)).toBe('1\u00a0ч 1\u00a0мин')
  expect(formatters().date(new Date(2024, 0, 5), 'long')).toBe('5 января 2024 г.')
})
