/*
 * Turns a playback plan into the quality to show; fields that do not apply are left out, not set
 * to undefined.
 */
import type { MusicQuality } from '../../music-state.svelte.ts'
import type { PlaybackPlan } from '../../records.ts'

export function qualityOf({ mode, reason, causes }: PlaybackPlan, downloaded: boolean): MusicQuality {
  // Params may be missing, hence the fallback and the type checks below.
  const { codec, bitrate_kbps } = reason.params ?? {}
  const original = mode !== 'audio_transcode'
  return {
    original,
    ...(downloaded && { downloaded }),
    ...(!original && typeof codec === 'string' && { codec }),
    ...(!original && typeof bitrate_kbps === 'number' && { bitrateKbps: bitrate_kbps }),
    reason: { key: reason.message_key, params: reason.params },
    causes: causes.map(({ message_key: key, params }) => ({ key, params })),
  }
}
