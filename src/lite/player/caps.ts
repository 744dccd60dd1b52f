import type { MediaCaps } from '#core/media/records.ts'

/** What even a weak TV decodes. */
export const liteCaps: MediaCaps = {
  video_codecs: ['h264'],
  audio_codecs: ['aac'],
  containers: ['mp4'],
  max_height: 1080,
}

export const canPlay = (type: string): boolean => document.createElement('video').canPlayType(type) !== ''
