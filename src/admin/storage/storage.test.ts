/*
 * Checks the pure storage helpers without a page or a server: the fill forecast, and the way from
 * stored values to form text and back. The forecast gets 0 as its clock, so dates are counted from
 * the epoch.
 */
import { expect, test } from 'vitest'
import { GIB } from '../amounts.ts'
import { locationBody, locationForm, retentionBody } from './forms.ts'
import { fillForecast } from './usage.ts'

const inDays = (days: number) => ({ growth_bytes_per_day: 1, full_at: new Date(days * 86_400_000).toISOString() })

// Weeks round up: 15 days are 2.14 weeks and give 3, 29 days give 5, and a date already past is
// raised to 1.
test.each([
  [2, inDays(3), { kind: 'none' }],
  [3, { ...inDays(3), growth_bytes_per_day: 0 }, { kind: 'flat' }],
  [3, { growth_bytes_per_day: 5 }, { kind: 'flat' }],
  [3, inDays(-2), { kind: 'full', weeks: 1, tone: 'bad' }],
  [3, inDays(15), { kind: 'full', weeks: 3, tone: 'warn' }],
  [3, inDays(29), { kind: 'full', weeks: 5, tone: 'ok' }],
])('the forecast from %i samples and %j', (samples, forecast, expected) => {
  expect(fillForecast({ growth: Array(samples).fill(0), forecast }, 0)).toEqual(expected)
})

test.each([0.25 * GIB, 50e6])(
  'a new folder leaves a cap of %i bytes as it is, though the form rounds it',
  (cap_bytes) => {
    const saved = { path: '/old', cap_bytes }
    const form = locationForm(saved, 'ru')
    expect(locationBody({ ...form, path: ' /new ' }, saved)).toEqual({ path: '/new', cap_bytes })
  },
)

// The strict comparison also rejects a cap_bytes key that holds undefined, so a blank cap must
// leave the key out.
test.each([
  ['1,5', { cap_bytes: 1.5 * GIB }],
  ['abc', { cap_bytes: -1 }],
  [' ', {}],
])('a cap typed as "%s"', (cap, sent) => {
  expect(locationBody({ path: '/data', cap }, { path: '/data', cap_bytes: GIB })).toStrictEqual({
    path: '/data',
    ...sent,
  })
})

test('an empty retention keeps everything, and one that is no number is left for the server to refuse', () => {
  expect(['', '6.6', 'soon'].map((text) => retentionBody(text).offline_unused_days)).toEqual([0, 7, null])
})
