/*
 * Turns downloaded records into what the player otherwise gets from a server: albums, queue
 * entries and a playback plan. The functions hold no state and leave the lists they are given
 * unchanged. An entry's id names its place in a queue and is what shuffling and restoring go by,
 * so ids must be unique within one queue.
 */
import type { StoredPicture } from '#core/ui/image-actions.ts'
import { LOCAL_IMAGE_PREFIX } from '#core/ui/images.ts'
import { type AlbumSet, albumSets } from '#offline/albums.ts'
import type { DownloadRecord, LocalPlayback } from '#offline/records.ts'
import type { QueueEntry } from './music/records.ts'
import type { PlaybackPlan } from './records.ts'

/* Downloaded tracks, in albums and as a queue of this device's own. */

export interface DownloadedAlbum extends AlbumSet {
  artist: string
  poster?: StoredPicture | undefined
}

type Random = () => number

/**
 * Artist and poster are each taken from the first track that has one, so they may come from
 * different tracks. Without any, the artist is empty and the poster undefined.
 */
export const downloadedAlbums = (records: readonly DownloadRecord[]): DownloadedAlbum[] =>
  albumSets(records)
    .map((album) => ({
      ...album,
      artist: album.tracks.find(({ subtitle }) => subtitle)?.subtitle ?? '',
      poster: album.tracks.find(({ poster }) => poster)?.poster,
    }))
    .sort((a, b) => a.name.localeCompare(b.name))

export const localCoverRef = (itemId: string): string => LOCAL_IMAGE_PREFIX + itemId

/**
 * The sequence keeps ids apart when one track is queued twice: item `b` with sequence 1 becomes
 * `local-1-b`. A subtitle `Ada, Bo` gives two artists, whose names serve as their ids.
 */
export function localEntry(record: DownloadRecord, sequence: number): QueueEntry {
  const { itemId, title = '', subtitle, durationS, album, trackNumber, discNumber, poster } = record
  return {
    id: `local-${sequence}-${itemId}`,
    item: {
      id: itemId,
      kind: 'track',
      name: title,
      runtime_s: durationS,
      artists: subtitle ? subtitle.split(', ').map((name) => ({ id: name, name })) : undefined,
      album_id: album?.id,
      album_name: album?.name,
      track_number: trackNumber,
      disc_number: discNumber,
      image: poster && { ref: localCoverRef(itemId) },
    },
  }
}

/**
 * Fisher-Yates on a copy: from the end, each card swaps with one at or before its own place.
 * `random` has to stay below 1, or the pick would lie past the last card.
 */
export function shuffled<T>(list: readonly T[], random: Random = Math.random): T[] {
  const cards = [...list]
  for (let last = cards.length - 1; last > 0; last--) {
    const pick = Math.floor(random() * (last + 1))
    ;[cards[last], cards[pick]] = [cards[pick] as T, cards[last] as T]
  }
  return cards
}

/** What has played stays where it is. */
export function shuffleAfter(entries: readonly QueueEntry[], currentId: string, random?: Random): QueueEntry[] {
  // An unknown id gives -1, and so 0 played: then the whole list is shuffled.
  const played = entries.findIndex(({ id }) => id === currentId) + 1
  return [...entries.slice(0, played), ...shuffled(entries.slice(played), random)]
}

/** Entries that the order does not know follow the others as they stand. */
export function restoreOrder(entries: readonly QueueEntry[], order: readonly string[]): QueueEntry[] {
  const places = new Map(order.map((id, place) => [id, place]))
  // Unknown ids get the place after the last known one. `??` matters here, since the first place
  // is 0.
  const placeOf = ({ id }: QueueEntry) => places.get(id) ?? order.length
  // The sort is stable, which keeps entries of equal place in their given order.
  return [...entries].sort((a, b) => placeOf(a) - placeOf(b))
}

/**
 * 365 days in seconds.
 */
const YEAR_S = 31_536_000

/** A stored copy needs no server to plan it. */
export function localTrackPlan({ download, url }: LocalPlayback, now = Date.now()): PlaybackPlan {
  // The session id is made from the item alone, so the same track gets the same one each time. An
  // unknown duration becomes 0.
  return {
    item_id: download.itemId,
    session_id: `local-${download.itemId}`,
    mode: 'direct',
    reason: { message_key: 'player.reason.downloaded' },
    causes: [],
    url,
    duration_s: download.durationS ?? 0,
    start_s: 0,
    expires_at: new Date(now + YEAR_S * 1000).toISOString(),
    expires_in_s: YEAR_S,
    markers: [],
    audio_tracks: [],
    subtitle_tracks: [],
  }
}
