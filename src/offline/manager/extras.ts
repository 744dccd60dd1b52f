/*
 * Asks the server for a playback plan of a downloaded item and stores the parts that the file
 * itself lacks. The plan opens a playback session, which is stopped once the subtitle texts have
 * been read. Wantedness is checked again after the waits, so an aborted or foreign result is not
 * stored.
 */
import { fetchServerText } from '#core/media/server-media.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import { playbackApi } from '#playback/api.ts'
import type { PlanSubtitleTrack } from '#playback/records.ts'
import type { DownloadRecord, StoredSubtitle } from '../records.ts'
import { streamCaps } from './device.ts'
import type { Stock } from './holdings.svelte.ts'
import { backgroundApi, serverUrl } from './server.ts'

const MOST_SUBTITLES = 12

async function readSubtitles(tracks: PlanSubtitleTrack[], signal: AbortSignal): Promise<StoredSubtitle[]> {
  const kept: StoredSubtitle[] = []
  for (const { delivery, url, index, codec, format, forced, default: isDefault, language, title } of tracks) {
    // Counts the texts kept, not those tried: a failed fetch does not use up one of the 12 places.
    if (delivery !== 'sidecar' || !url || kept.length === MOST_SUBTITLES) continue
    const text = await fetchServerText(serverUrl(url), signal, { confirm: false }).catch(ignore)
    // Compared with undefined, so an empty text is still kept.
    if (text === undefined) continue
    const names = { ...(language && { language }), ...(title && { title }) }
    kept.push({ index, codec, format: format || 'vtt', forced, default: isDefault, text, ...names })
  }
  return kept
}

/** Keeps what the server's plan knows beyond the file: subtitles, markers, the true length. */
export async function fetchExtras(
  { owner, change }: Stock,
  record: DownloadRecord,
  signal: AbortSignal,
): Promise<void> {
  const { key, itemId, kind, profileId } = record
  const isWanted = () => !signal.aborted && owner.speaksFor(profileId)
  if (kind === 'track' || !isWanted()) return
  const device = await streamCaps()
  if (!isWanted()) return

  const playback = playbackApi(backgroundApi())
  const plan = await playback.start(itemId, { device })
  // The session stays open while the texts are read, and is stopped even if reading fails.
  const subtitles = await readSubtitles(plan.subtitle_tracks ?? [], signal).finally(() =>
    playback.stop(itemId, { session_id: plan.session_id }).catch(ignore),
  )
  // Without the network some subtitles may be missing; the next poll then asks again.
  if (!isWanted()) return
  // A missing or zero duration leaves the stored one in place.
  await change(key, {
    ...(plan.duration_s && { durationS: plan.duration_s }),
    hasAudio: plan.audio_tracks.length > 0,
    markers: plan.markers ?? [],
    subtitles,
  })
}
