/*
 * Checks how the input of a start is clamped, rounded, cut and stripped of empty values, and when
 * the rendition that plays joins the ladder.
 */
import { expect, test } from 'vitest'
import { ladderOf, type StartInput, startRequest } from './plan.ts'
import { aPlan } from './testing.ts'

const caps = { video_codecs: [], audio_codecs: [], containers: [] }
const ten = Array.from({ length: 10 }, (_, index) => `l${index}`)

// Each input is laid over bare caps and an empty choice. An index of 0 and an empty subtitle list
// must survive, since they are real choices, while a bandwidth of 0 is left out.
test.each<[Partial<StartInput>, object]>([
  [{}, {}],
  [{ startS: -2.4 }, { start_s: 0 }],
  [{ startS: 12.34567 }, { start_s: 12.346 }],
  [{ deviceName: 'x'.repeat(70), versionId: '' }, { device_name: 'x'.repeat(64) }],
  [{ bandwidthBps: 0, audioLangs: [], subtitleLangs: ten }, { subtitle_langs: ten.slice(0, 8) }],
  [{ bandwidthBps: 2_500_000.6 }, { bandwidth_bps: 2_500_001 }],
  [{ choice: { audioIndex: 0, subtitleIndexes: [] } }, { audio_index: 0, subtitle_indexes: [] }],
  [{ choice: { subtitleIndexes: [4, 2, 1] } }, { subtitle_indexes: [4, 2] }],
  [{ forceTranscode: true, preferOriginal: false }, { force_transcode: true }],
])('a start for %o carries %o', (input, body) => {
  // The round trip through JSON drops undefined keys, so only what would be sent is compared.
  expect(JSON.parse(JSON.stringify(startRequest({ caps, choice: {}, ...input })))).toEqual({ device: caps, ...body })
})

// 720 is in neither rung, so it is added and sorted in between.
test('the size that plays belongs to the ladder, unless it is the original', () => {
  const rung = (height: number, quality = '') => ({ height, quality, bitrate_bps: 1 })
  const heights = (quality: string) =>
    ladderOf(aPlan({ renditions: [rung(480), rung(1080)], rendition: rung(720, quality) })).map(({ height }) => height)
  expect([heights('720p'), heights('original')]).toEqual([
    [1080, 720, 480],
    [1080, 480],
  ])
})
