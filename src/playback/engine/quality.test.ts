/*
 * Checks which qualities a plan offers and what choosing one of them asks for. Both depend on the
 * plan's mode, on whether its picture is the original, and on whether the viewer forced the
 * conversion. The plans below are partial: `aPlan` fills in the rest, and the tables reuse them
 * with small changes.
 */
import { expect, test } from 'vitest'
import type { PlaybackPlan } from '../records.ts'
import { type Quality, qualityChange, qualityOptions } from './quality.ts'
import { aPlan } from './testing.ts'

const rung = (height: number, more = {}) => ({ height, bitrate_bps: 1, quality: `${height}p`, ...more })
/**
 * 720 is the height that plays, so choosing it stays within the stream, while 480 needs a new
 * plan.
 */
const converted: Partial<PlaybackPlan> = {
  mode: 'hls_engine',
  rendition: rung(720),
  renditions: [rung(720), rung(480)],
}
/**
 * Its quality alone makes this count as the original, although the mode is not `direct`.
 */
const original: Partial<PlaybackPlan> = { mode: 'hls_engine', rendition: rung(1080, { quality: 'original' }) }
const cause = (name: string) => ({ causes: [{ message_key: `playback.cause.${name}` }] })

// The boolean is `forced`. The original comes back for a forced stream unless a cause rules out
// its picture; an audio cause does not.
test.each<[string, Partial<PlaybackPlan>, boolean, unknown[]]>([
  ['a file without sizes', { mode: 'direct' }, false, []],
  ['a file with sizes', { mode: 'direct', renditions: [rung(480), rung(720)] }, false, ['original', 720, 480]],
  ['a converted stream', converted, false, ['auto', 720, 480]],
  ['one that the viewer forced', converted, true, ['original', 'auto', 720, 480]],
  ['one whose original cannot be shown', { ...converted, ...cause('resolution') }, true, ['auto', 720, 480]],
  ['one that could not be heard', { ...converted, ...cause('audio_codec') }, true, ['original', 'auto', 720, 480]],
])('%s offers its qualities', (_name, plan, forced, choices) => {
  expect(qualityOptions(aPlan(plan), [], forced).map(({ choice }) => choice)).toEqual(choices)
})

test('an adaptive stream offers each height once, under the name the server has for it', () => {
  // Two rungs share the height 800, so only the width can tell their labels apart. `low` is no
  // label of the form `360p`, so that name is made from the height.
  const ladder = [
    rung(1600, { width: 3840, resolution_class: '4K' }),
    rung(800, { width: 1920, resolution_class: '1080p' }),
    rung(800, { width: 1280, resolution_class: '720p' }),
    rung(360, { quality: 'low' }),
  ]
  // The level without a height is dropped and the repeated 1600 merges into one. 800 comes with
  // width 1280, which picks the `720p` rung; 480 has no rung and is named by its height.
  const levels = [
    [360, 640],
    [800, 1280],
    [0, 0],
    [1600, 3840],
    [1600, 3840],
    [480, 854],
  ].map(([height = 0, width = 0], index) => ({ index, height, width, bitrateBps: 1 }))
  const plan = aPlan({ ladder, original_audio_converted: true })
  expect(qualityOptions(plan, levels, false)).toEqual([
    { choice: 'original', quality: 'original', audioConverted: true },
    { choice: 'auto', quality: 'auto' },
    { choice: 1600, quality: '4K', height: 1600 },
    { choice: 800, quality: '720p', height: 800 },
    { choice: 480, quality: '480p', height: 480 },
    { choice: 360, quality: '360p', height: 360 },
  ])
})

const anew = (forced: boolean) => ({ forced, replan: true })
const here = (forced: boolean) => ({ forced, replan: false })

// An expected `undefined` means that nothing has to change. `auto` leaves a direct file alone but
// replaces an original picture in a stream, and going back to the original clears `forced`.
test.each<[string, Partial<PlaybackPlan>, boolean, Quality, unknown]>([
  ['file', { mode: 'direct' }, false, 'original', undefined],
  ['file', { mode: 'direct' }, false, 'auto', undefined],
  ['file', { mode: 'direct' }, false, 720, anew(true)],
  ['original picture in a stream', original, false, 'auto', anew(true)],
  ['converted stream', converted, false, 'original', undefined],
  ['forced stream', converted, true, 'original', anew(false)],
  ['converted sound', { ...converted, original_audio_converted: true }, false, 'original', anew(false)],
  ['converted stream', converted, false, 720, here(false)],
  ['converted stream', converted, true, 480, anew(true)],
  ['adaptive stream', { mode: 'hls_rendvik' }, false, 480, here(false)],
])('%s (%o, forced: %s): choosing %s', (_name, plan, forced, choice, change) => {
  expect(qualityChange(aPlan(plan), choice, forced)).toEqual(change)
})
