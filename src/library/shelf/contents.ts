/*
 * Narrows the downloads to the kinds a route shows, groups them into albums, and keeps what the
 * search text finds.
 */
import type { DownloadRecord } from '#offline/records.ts'
import { type DownloadedAlbum, downloadedAlbums } from '#playback/local-queue.ts'

const KINDS_BY_ROUTE: Record<string, readonly string[]> = {
  libraryFilms: ['film'],
  librarySeries: ['episode', 'series', 'season'],
  libraryMusic: ['track', 'album', 'artist'],
}

/** What stands in for a screen of the library. An album that is found comes with all its tracks. */
export function shelfContents(
  ready: readonly DownloadRecord[],
  routeId: string,
  query = '',
): { albums: DownloadedAlbum[]; singles: DownloadRecord[] } {
  const wanted = query.trim().toLocaleLowerCase()
  // Joining writes an undefined text as nothing, and the space between lets "pilot harb" match
  // "Pilot" with "Harbour".
  const matches = (...texts: (string | undefined)[]) => texts.join(' ').toLocaleLowerCase().includes(wanted)
  // A route without an entry keeps every kind. On a listed route a record without a kind drops
  // out.
  const items = ready.filter(({ kind = '' }) => KINDS_BY_ROUTE[routeId]?.includes(kind) ?? true)
  const albums = downloadedAlbums(items).filter(({ name, artist, tracks }) =>
    matches(name, artist, ...tracks.map(({ title }) => title)),
  )
  const inAlbums = new Set(albums.flatMap(({ tracks }) => tracks))
  return { albums, singles: items.filter((item) => !inAlbums.has(item) && matches(item.title, item.subtitle)) }
}
