import type { DownloadRecord } from '#offline/records.ts'

const HEARD_AFTER_S = 1

/** Only some browsers say what they decoded, each in its own way. */
type Decoded = { webkitAudioDecodedByteCount?: number; audioTracks?: { length: number } }

/** A stored copy that plays without the sound it should have: the device cannot decode it, and tells nobody. */
export function downloadAudioMissing(video: HTMLVideoElement, { hasAudio, kind }: DownloadRecord): boolean {
  const { played } = video
  const last = played.length - 1
  if (!(hasAudio ?? (kind === 'film' || kind === 'episode')) || last < 0) return false
  if (played.end(last) - played.start(last) < HEARD_AFTER_S) return false
  const { webkitAudioDecodedByteCount: bytes, audioTracks } = video as Decoded
  return bytes === undefined ? audioTracks?.length === 0 : bytes === 0
}
