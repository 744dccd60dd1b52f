import { extensionFor, safeFileName } from '../file-names.ts'
import type { DownloadRecord } from '../records.ts'

export interface AlbumSet {
  id: string
  name: string
  tracks: DownloadRecord[]
}

/** Given the newest download first, it answers the oldest first. */
export function albumSets(ready: readonly DownloadRecord[]): AlbumSet[] {
  const sets = new Map<string, AlbumSet>()
  for (const track of [...ready].reverse()) {
    if (track.kind !== 'track' || !track.album?.id) continue
    const set = sets.get(track.album.id) ?? { ...track.album, tracks: [] }
    set.tracks.push(track)
    sets.set(set.id, set)
  }
  return [...sets.values()]
}

export function exportFileName(download: DownloadRecord, number?: number, width = 2): string {
  const { title, subtitle, contentType, kind } = download
  const parts = number === undefined ? [title, subtitle] : [`${number}`.padStart(width, '0'), title]
  return `${safeFileName(parts.filter(Boolean).join(' - '))}.${extensionFor(contentType, kind)}`
}

const LAST = Number.MAX_SAFE_INTEGER

/** Names that sort as the album plays: by the tracks' own numbers where these can do that. */
export function albumFileNames(tracks: readonly DownloadRecord[]): { track: DownloadRecord; name: string }[] {
  const sorted = [...tracks].sort(
    (a, b) => (a.discNumber ?? 1) - (b.discNumber ?? 1) || (a.trackNumber ?? LAST) - (b.trackNumber ?? LAST),
  )
  const own = sorted.map(({ trackNumber = 0 }) => trackNumber)
  const numbers = own.every((number, place) => number > (own[place - 1] ?? 0)) ? own : own.map((_, place) => place + 1)
  const width = Math.max(2, `${numbers.at(-1)}`.length)
  return sorted.map((track, place) => ({ track, name: exportFileName(track, numbers[place], width) }))
}
