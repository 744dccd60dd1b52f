import { browserMediaProbe } from '#core/media/browser-probe.ts'
import { probeMediaCaps } from '#core/media/capabilities.ts'
import type { MediaCaps } from '#core/media/records.ts'

export const streamCaps = (): Promise<MediaCaps> => probeMediaCaps(browserMediaProbe(document.createElement('video')))

/** What this device plays from a file. Prepared files are MP4, in which some engines do not know Opus. */
export async function fileCaps(): Promise<MediaCaps> {
  const caps = await streamCaps()
  if (document.createElement('video').canPlayType('audio/mp4; codecs="opus"')) return caps
  return { ...caps, audio_codecs: caps.audio_codecs.filter((codec) => codec !== 'opus') }
}
