/*
 * Gives `probeMediaCaps` hand-made probes and compares the capabilities that come out. `screen`
 * builds a probe that accepts no type at all, and each case adds only the answers it is about:
 * smooth or jerky video, accepted types, a screen with high dynamic range, or audio channels.
 */
import { expect, test } from 'vitest'
import { type MediaProbe, probeMediaCaps } from './capabilities.ts'

const screen = (long: number, short: number, more: Partial<MediaProbe> = {}): MediaProbe => ({
  canPlay: () => '',
  screenPixels: () => ({ long, short }),
  ...more,
})
const decodes = (smooth: (type: string) => boolean) => ({
  decodesVideo: async ({ contentType }: { contentType: string }) => {
    // Among the types asked for smoothness only that of VP9 is WebM, so the others reject. One
    // smooth answer must be enough, and a rejection must not spoil it.
    if (!contentType.includes('webm')) throw new TypeError('unknown type')
    return { supported: true, smooth: smooth(contentType) }
  },
})
const smooth = decodes(() => true)
const jerky = decodes(() => false)

// A short side of 768 needs the rung 1080, and 1080 × 1366 / 768 rounds to 1921. The phone's 1170
// leads to 1440, or to 1080 when jerky, and its long shape is kept: 1440 × 2532 / 1170 gives 3116.
test.each<[string, MediaProbe, number, number]>([
  ['full HD', screen(1920, 1080, jerky), 1920, 1080],
  ['a laptop between the sizes', screen(1366, 768), 1921, 1080],
  ['2560 pixels, smooth', screen(2560, 1440, smooth), 2560, 1440],
  ['2560 pixels, jerky', screen(2560, 1440, jerky), 1920, 1080],
  ['8K', screen(7680, 4320, smooth), 3840, 2160],
  ['a tall phone', screen(2532, 1170), 3116, 1440],
  ['a tall phone, jerky', screen(2532, 1170, jerky), 2337, 1080],
  ['no screen', screen(0, 0), 853, 480],
])('the largest picture for %s', async (_name, probe, max_width, max_height) => {
  expect(await probeMediaCaps(probe)).toMatchObject({ max_width, max_height })
})

test('lists what is accepted in any form, and high dynamic range only for screens that show it', async () => {
  // Matches only the second spelling of HEVC and VP9, so a search that stopped at the first would
  // miss both.
  const canPlay = (type: string) => (/hev1|vp09|flac/.test(type) ? 'maybe' : '')
  const probe = screen(1920, 1080, { canPlay, hdrDisplay: () => true })
  expect(await probeMediaCaps(probe)).toMatchObject({
    video_codecs: ['hevc', 'vp9'],
    audio_codecs: ['flac'],
    containers: ['flac'],
    hdr: ['hdr10', 'hlg'],
  })
  expect(await probeMediaCaps({ ...probe, hdrDisplay: () => false })).not.toHaveProperty('hdr')
})

test.each([
  ['none known', undefined, 2],
  ['eight', async () => ({ supported: true }), 8],
  ['six', async ({ channels }: { channels: string }) => ({ supported: channels === '6' }), 6],
  ['a browser that refuses to say', () => Promise.reject(new TypeError()), 2],
])('audio channels: %s', async (_name, decodesAudio, channels) => {
  const caps = await probeMediaCaps(screen(1920, 1080, decodesAudio && { decodesAudio }))
  expect(caps.max_audio_channels).toBe(channels)
})
