/*
 * Compares whole point strings, so spacing, scaling, clamping and rounding are checked together.
 */
import { expect, test } from 'vitest'
import { chartPoints } from './chart.ts'

test.each([
  ['nothing', [], 100, ''],
  ['one value, at the end', [50], 100, '600.0,90.0'],
  ['the top within the margin, and more than that on the edge', [0, 100, 130], 100, '0.0,172.0 300.0,8.0 600.0,0.0'],
  ['zeroes along the bottom', [0, 0], 0, '0.0,172.0 600.0,172.0'],
  ['the largest value as the top when none is given', [2, 4], undefined, '0.0,90.0 600.0,8.0'],
])('a line draws %s', (_, values, top, points) => {
  // With margin 8, 164 of 180 remain: 50 of 100 lies at 172 - 82 = 90.
  expect(chartPoints(values, { width: 600, height: 180, top })).toBe(points)
})
