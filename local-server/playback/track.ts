/*
 * Decides whether a track goes out whole or as a smaller conversion, and describes the choice as a
 * plan. Each obstacle found adds a cause; a cause or the request's own wish leads to the
 * conversion. Address, mode, reason, channels and content all follow from that one decision, so
 * they have to change together.
 */
import type { PlaybackStartRequest, ServerMessage } from '#playback/records.ts'
import type { Entry } from '../library/titles/entries.ts'
import { MUSIC_KBPS, song, songOf } from './clips.ts'
import { type Change, secondsOf } from './files.ts'
import type { Prepared } from './sessions.ts'

/** Makes a music track ready to be played: as it is, or smaller and from where it is wanted. */
export function prepareTrack(
  entry: Entry,
  { device, bandwidth_bps = Number.POSITIVE_INFINITY, force_transcode, start_s = 0 }: PlaybackStartRequest,
  change: Change | undefined,
): Prepared {
  const seconds = secondsOf(entry, change)
  const causes: ServerMessage[] = []
  if (!device.audio_codecs.includes('mp3') || !device.containers.includes('mp3')) {
    causes.push({ message_key: 'playback.cause.audio_codec', params: { codec: 'MP3' } })
  }
  // Without a stated bandwidth the default is infinite, so this cause cannot arise.
  if (bandwidth_bps < MUSIC_KBPS.whole * 1000) {
    const params = { bitrate_kbps: MUSIC_KBPS.whole, bandwidth_kbps: Math.round(bandwidth_bps / 1000) }
    causes.push({ message_key: 'playback.cause.bitrate', params })
  }
  // A forced conversion can leave `causes` empty.
  const small = force_transcode === true || causes.length > 0
  const params = { codec: 'MP3', bitrate_kbps: MUSIC_KBPS.small }
  return {
    kind: 'audio',
    seconds,
    url: small ? 's/*/track.mp3' : 'f/*/track.mp3',
    plan: {
      mode: small ? 'audio_transcode' : 'direct',
      reason: small
        ? { message_key: 'playback.reason.audio_transcode', params }
        : { message_key: 'playback.reason.audio_direct' },
      causes,
      duration_s: seconds,
      start_s,
      markers: [],
      audio_tracks: [{ index: 1, codec: 'mp3', channels: small ? 1 : 2, delivery: 'in_file', selected: true }],
      subtitle_tracks: [],
    },
    // The content is made only when asked for. The whole file begins at 0 even if `start_s` is
    // later, while the small one begins at `start_s`.
    open: () => ({
      content: song(songOf(entry), seconds, { small, from: small ? start_s : 0 }),
      type: 'audio/mpeg',
      isMedia: true,
    }),
  }
}
