/*
 * Builds the file names for saved downloads: title and subtitle for a single one, number and title
 * within an album.
 */
import { byDiscAndTrack } from '../albums.ts'
import { extensionFor, safeFileName } from '../file-names.ts'
import type { DownloadRecord } from '../records.ts'

export function exportFileName(download: DownloadRecord, number?: number, width = 2): string {
  const { title, subtitle, contentType, kind } = download
  const parts = number === undefined ? [title, subtitle] : [`${number}`.padStart(width, '0'), title]
  return `${safeFileName(parts.filter(Boolean).join(' - '))}.${extensionFor(contentType, kind)}`
}

/** Names that sort as the album plays: by the tracks' own numbers where these can do that. */
export function albumFileNames(tracks: readonly DownloadRecord[]): { track: DownloadRecord; name: string }[] {
  const sorted = [...tracks].sort(byDiscAndTrack)
  const own = sorted.map(({ trackNumber = 0 }) => trackNumber)
  // The tracks' own numbers must start above 0 and rise strictly. 1, 1, 3 does not, so it becomes
  // 1, 2, 3.
  const numbers = own.every((number, place) => number > (own[place - 1] ?? 0)) ? own : own.map((_, place) => place + 1)
  // The last number is the largest: with 120 at the end, 3 becomes 003.
  const width = Math.max(2, `${numbers.at(-1)}`.length)
  return sorted.map((track, place) => ({ track, name: exportFileName(track, numbers[place], width) }))
}
