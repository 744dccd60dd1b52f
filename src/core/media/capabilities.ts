/*
 * Turns the answers of a `MediaProbe` into the `MediaCaps` of a device. Each table maps a reported
 * name to alternative media types, and a name counts as soon as one of them is accepted.
 * `probeMediaCaps` filters the tables through `canPlay`, then settles picture size and channels,
 * for which it may have to wait on the decoding questions. A rejected question counts as
 * unanswered.
 */
import type { MediaCaps } from './records.ts'

/** What is asked of a device to learn what it can decode. */
export interface MediaProbe {
  /** The answer of a media element; an empty one means no. */
  canPlay(type: string): string
  /**
   * Without this method the height follows from the screen alone.
   */
  decodesVideo?(video: {
    contentType: string
    width: number
    height: number
    bitrate: number
    framerate: number
  }): Promise<{ supported: boolean; smooth: boolean }>
  decodesAudio?(audio: { contentType: string; channels: string }): Promise<{ supported: boolean }>
  /**
   * When missing or false, no dynamic range is reported, whatever the decoder accepts.
   */
  hdrDisplay?(): boolean
  /** The sides of the screen in device pixels. */
  screenPixels(): { long: number; short: number }
}

const HEVC_10_BIT = 'video/mp4; codecs="hvc1.2.4.L153.B0"'
const VP9_10_BIT = 'video/webm; codecs="vp09.02.10.10"'
const AAC = 'audio/mp4; codecs="mp4a.40.2"'

/**
 * The first type of an entry is also the one that `playsUhdSmoothly` asks about, so the order
 * within an entry matters.
 */
const VIDEO_CODECS = {
  h264: ['video/mp4; codecs="avc1.640028"', 'video/mp4; codecs="avc1.42E01E"'],
  hevc: ['video/mp4; codecs="hvc1.1.6.L120.90"', 'video/mp4; codecs="hev1.1.6.L120.90"'],
  vp9: ['video/webm; codecs="vp9"', 'video/mp4; codecs="vp09.00.40.08"'],
  vp8: ['video/webm; codecs="vp8"'],
  av1: ['video/mp4; codecs="av01.0.08M.08"', 'video/webm; codecs="av01.0.08M.08"'],
}

const AUDIO_CODECS = {
  aac: [AAC],
  mp3: ['audio/mpeg', 'audio/mp4; codecs="mp3"'],
  opus: ['audio/webm; codecs="opus"', 'audio/mp4; codecs="opus"'],
  vorbis: ['audio/webm; codecs="vorbis"', 'audio/ogg; codecs="vorbis"'],
  flac: ['audio/flac', 'audio/mp4; codecs="flac"'],
  alac: ['audio/mp4; codecs="alac"'],
  ac3: ['audio/mp4; codecs="ac-3"'],
  eac3: ['audio/mp4; codecs="ec-3"'],
}

const CONTAINERS = {
  mp4: ['video/mp4'],
  mov: ['video/quicktime'],
  webm: ['video/webm'],
  mkv: ['video/x-matroska', 'video/matroska'],
  ts: ['video/mp2t'],
  mp3: ['audio/mpeg'],
  flac: ['audio/flac'],
  ogg: ['audio/ogg'],
  m4a: ['audio/mp4'],
  wav: ['audio/wav', 'audio/x-wav'],
  aac: ['audio/aac'],
}

/**
 * `hdr10` and `hlg` rest on the same two types, so they are reported together or not at all.
 */
const DYNAMIC_RANGES = {
  hdr10: [HEVC_10_BIT, VP9_10_BIT],
  hlg: [HEVC_10_BIT, VP9_10_BIT],
  dolby_vision: ['video/mp4; codecs="dvh1.05.06"', 'video/mp4; codecs="dvhe.05.06"'],
}

/**
 * Must stay ascending: the first rung that is high enough is taken.
 */
const HEIGHTS = [480, 720, 1080, 1440, 2160]
const UHD = { width: 3840, height: 2160, bitrate: 20_000_000, framerate: 30 }

const acceptedBy = (probe: MediaProbe, types: Record<string, string[]>) =>
  Object.keys(types).filter((name) => types[name]?.some((type) => probe.canPlay(type)))

/** A device that says it plays 4K may still drop every other frame of it. */
async function playsUhdSmoothly(probe: MediaProbe): Promise<boolean> {
  const { hevc, vp9, av1, h264 } = VIDEO_CODECS
  // Each rejection becomes undefined on its own; otherwise one unknown type would sink the answers
  // of all the others.
  const answers = await Promise.all(
    [hevc, vp9, av1, h264].map(([contentType = '']) =>
      probe.decodesVideo?.({ contentType, ...UHD }).catch(() => undefined),
    ),
  )
  return answers.some((answer) => answer?.supported && answer.smooth)
}

async function maxChannels(probe: MediaProbe): Promise<number> {
  // Highest first, since the first supported count is returned.
  for (const channels of [8, 6]) {
    const answer = await probe.decodesAudio?.({ contentType: AAC, channels: `${channels}` }).catch(() => undefined)
    if (answer?.supported) return channels
  }
  return 2
}

export async function probeMediaCaps(probe: MediaProbe): Promise<MediaCaps> {
  const hdr = probe.hdrDisplay?.() ? acceptedBy(probe, DYNAMIC_RANGES) : []
  const { long, short } = probe.screenPixels()
  // The 3% of slack keeps a screen slightly above a rung on it: 1100 × 0.97 is 1067, which still
  // gives 1080 instead of 1440. Beyond the last rung it stays at 2160.
  let height = HEIGHTS.find((rung) => rung >= short * 0.97) ?? UHD.height
  // The question is always about 2160 lines, so a screen of 1440 falls back to 1080 too when the
  // answer is no.
  if (height > 1080 && probe.decodesVideo && !(await playsUhdSmoothly(probe))) height = 1080
  // Never narrower than 16:9: a screen of 1024 × 768 gets 1920 × 1080. A short side of 0 would
  // otherwise divide by zero.
  const aspect = Math.max(16 / 9, short > 0 ? long / short : 0)
  return {
    video_codecs: acceptedBy(probe, VIDEO_CODECS),
    audio_codecs: acceptedBy(probe, AUDIO_CODECS),
    containers: acceptedBy(probe, CONTAINERS),
    max_width: Math.min(16_384, Math.round(height * aspect)),
    max_height: height,
    ...(hdr.length > 0 && { hdr }),
    max_audio_channels: await maxChannels(probe),
  }
}
