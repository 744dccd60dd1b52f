/*
 * Checks the choices of decide without a server: made-up versions of one film go in with a device
 * and wishes, and the plan comes out as short strings that are easy to compare. A table covers
 * mode, reason, causes and qualities, and a separate test covers which tracks end up selected. The
 * versions are shared between the cases, which works because decide leaves its input as it was.
 */
import { expect, test } from 'vitest'
import type { MediaCaps } from '#core/media/records.ts'
import type { Version } from './files.ts'
import { decide, type Wishes } from './plans.ts'

/**
 * The unchanged version fits this device in every respect; hevc, eac3 and anything above 1080
 * lines are left out so that the cases can go beyond it.
 */
const device: MediaCaps = {
  video_codecs: ['h264', 'av1'],
  audio_codecs: ['aac'],
  containers: ['mp4', 'mkv'],
  max_height: 1080,
}
/**
 * Two sounds and two subtitles give the track numbers 1 and 2 for sound, 3 for the text subtitles
 * and 4 for the pictures, and the cases below ask for tracks by these numbers. The codec parameter
 * changes the first sound alone.
 */
const version = (id: string, more: Partial<Version['file']> = {}, codec = 'aac'): Version => ({
  id,
  role: id === 'original' ? 'original' : 'optimized',
  origin: 'engine',
  seconds: 5400,
  file: { container: 'mkv', video_codec: 'h264', width: 1920, height: 1080, bitrate_per_s: 7e6, ...more },
  audio: [
    { language: 'en', codec, channels: 2 },
    { language: 'ru', codec: 'aac', channels: 2 },
  ],
  subtitles: [
    { language: 'ru', codec: 'subrip' },
    { language: 'en', codec: 'hdmv_pgs_subtitle' },
  ],
})
const [plain, dolby, uhd] = [
  version('original'),
  version('original', {}, 'eac3'),
  version('original', { height: 2160, width: 3840, video_codec: 'hevc' }),
]
const light = version('light')

const ladder = '1080 720 480'
/**
 * A case without causes expects none, and one without sent expects the file's own quality.
 */
interface Case {
  files: Version[]
  wishes?: Partial<Wishes>
  plan: string
  causes?: string
  sent?: string
}
const cases: Record<string, Case> = {
  'a file that fits': { files: [plain], plan: 'direct direct' },
  'a lighter file that fits': { files: [uhd, light], plan: 'direct lighter_version' },
  'a height alone': { files: [plain], wishes: { rendition_height: 480 }, plan: 'direct direct' },
  'other sound': { files: [dolby], plan: 'hls_rendvik remux_audio', causes: 'audio_codec' },
  'the second track': {
    files: [plain],
    wishes: { audio_index: 2 },
    plan: 'hls_rendvik remux_audio',
    causes: 'audio_track',
  },
  'too much for the device': {
    files: [uhd],
    plan: 'hls_rendvik adaptive',
    causes: 'video_codec resolution',
    sent: ladder,
  },
  'too much for the line': {
    files: [plain],
    wishes: { bandwidth_bps: 3e6 },
    plan: 'hls_rendvik adaptive',
    causes: 'bitrate',
    sent: ladder,
  },
  'a chosen quality': {
    files: [plain],
    wishes: { force_transcode: true },
    plan: 'hls_rendvik adaptive',
    causes: 'quality_chosen',
    sent: ladder,
  },
  'the original all the same': {
    files: [dolby],
    wishes: { prefer_original: true, bandwidth_bps: 3e6 },
    plan: 'hls_rendvik remux_audio',
    causes: 'bitrate audio_codec',
  },
  'subtitles that are pictures': {
    files: [plain],
    wishes: { subtitle_indexes: [4] },
    plan: 'hls_engine engine_burn_in',
    causes: 'image_subtitles',
    sent: '720',
  },
  'no adaptive converter': {
    files: [uhd],
    wishes: { converter: 'engine', rendition_height: 900 },
    plan: 'hls_engine engine',
    causes: 'video_codec resolution rendvik_unavailable',
    sent: '720',
  },
}

test.each(Object.entries(cases))('%s', (_, { files, wishes, plan: wanted, causes = '', sent = 'original' }) => {
  const { plan, rungs } = decide(files, { device, converter: 'adaptive', ...wishes })
  expect(`${plan.mode} ${plan.reason.message_key.replace('playback.reason.', '')}`).toBe(wanted)
  expect(plan.causes.map(({ message_key }) => message_key.replace('playback.cause.', '')).join(' ')).toBe(causes)
  // A direct plan has no rungs, so its one rendition is compared instead and reads as original.
  const heights = rungs.length > 0 ? rungs : plan.rendition ? [plan.rendition] : []
  expect(heights.map(({ quality, height }) => (quality === 'original' ? quality : height)).join(' ')).toBe(sent)
})

test('tracks follow the choice, then what is remembered, then the languages', () => {
  const selected = (wishes: Partial<Wishes>) => {
    const { plan } = decide([plain], { device, converter: 'adaptive', ...wishes })
    const chosen = [...plan.audio_tracks, ...plan.subtitle_tracks].filter((track) => track.selected)
    return chosen.map(({ index }) => index)
  }
  const languages = { audio_langs: ['en'], subtitle_langs: ['ru'] }
  // An index without a language is taken at its word, and the empty list is a remembered wish for
  // no subtitles.
  const remembered = { audio: { index: 2 }, subtitles: [] }
  expect(selected({})).toEqual([1])
  expect(selected(languages)).toEqual([1, 3])
  // Russian subtitles stay off here because the sound that was chosen is Russian already.
  expect(selected({ audio_langs: ['ru'], subtitle_langs: ['ru'] })).toEqual([2])
  expect(selected({ ...languages, remembered })).toEqual([2])
  expect(selected({ ...languages, remembered, audio_index: 1, subtitle_indexes: [3] })).toEqual([1, 3])
})
