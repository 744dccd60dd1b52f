import type { DownloadRecord } from './records.ts'

export interface AlbumSet {
  id: string
  name: string
  tracks: DownloadRecord[]
}

export const isReadyTrack = ({ kind, state }: DownloadRecord): boolean => kind === 'track' && state === 'ready'

/** As the album plays. An album of one disc seldom numbers it. */
export const byDiscAndTrack = (a: DownloadRecord, b: DownloadRecord): number =>
  (a.discNumber ?? 1) - (b.discNumber ?? 1) ||
  (a.trackNumber ?? Number.MAX_VALUE) - (b.trackNumber ?? Number.MAX_VALUE) ||
  (a.title ?? '').localeCompare(b.title ?? '')

export const albumTracks = (records: readonly DownloadRecord[], albumId: string): DownloadRecord[] =>
  records.filter((record) => isReadyTrack(record) && record.album?.id === albumId).sort(byDiscAndTrack)

/** Given the newest download first, it answers the oldest first. An imported track may know only its album's name. */
export function albumSets(records: readonly DownloadRecord[]): AlbumSet[] {
  const albums = new Map<string, string>()
  for (const { album } of records.filter(isReadyTrack).reverse()) {
    if (album?.id && !albums.has(album.id)) albums.set(album.id, album.name)
  }
  return Array.from(albums, ([id, name]) => ({ id, name, tracks: albumTracks(records, id) }))
}
