/*
 * Checks the quality line and the gauge of the video card at their edges.
 */
import { expect, test } from 'vitest'
import { gaugeTone, gpuGauge, qualityLabel } from './load.ts'

// The second picture is 4K by width although only 1600 high; the third has no height, so just its
// codec remains.
test.each([
  [1920, 1080, 'hdr10', '1080p · HEVC · HDR10'],
  [3840, 1600, 'dolby_vision', '4K · HEVC · Dolby Vision'],
  [1280, 0, 'none', 'HEVC'],
] as const)('a picture of %i × %i in %s', (width, height, hdr, label) => {
  expect(qualityLabel({ width, height, hdr, codec: 'hevc' })).toBe(label)
})

test('the video card shows its busiest engine, and only when the server can see one', () => {
  const cards = [{ busy_pct: 20 }, { busy_pct: 75 }]
  expect([gpuGauge('ok', cards), gpuGauge('ok', []), gpuGauge('host_restriction', cards)]).toEqual([
    75,
    undefined,
    undefined,
  ])
  // Both limits belong to the higher tone.
  expect([74.9, 75, 90, 130].map(gaugeTone)).toEqual(['ok', 'warn', 'bad', 'bad'])
})
