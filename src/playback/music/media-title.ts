/*
 * Builds the title texts of tracks and videos, and keeps the page's title on what plays. Parts
 * that are empty drop out when they are joined, separator included.
 */
import { documentTitle, setDocumentTitle } from '#core/app/title.svelte.ts'
import { joined } from '#core/plain/facts-line.ts'
import type { LibraryItem } from '#library/records.ts'

export const artistNames = ({ artists = [] }: Pick<LibraryItem, 'artists'>): string =>
  joined(
    artists.map(({ name }) => name),
    ', ',
  )

export const trackTitle = (item: LibraryItem): string => joined([item.name, artistNames(item)], ' — ')

export function videoTitle(item: LibraryItem): string {
  const { kind, name, year, series_name, season_number, episode_number } = item
  if (kind !== 'episode') return year ? `${name} (${year})` : name
  // Compared with undefined, so that a season or episode 0 still counts; with one of the two
  // missing, neither is shown.
  const numbered = season_number !== undefined && episode_number !== undefined
  return joined([series_name, numbered ? `S${season_number}E${episode_number}` : '', name], ' · ')
}

const playing: { video?: string | undefined; music?: string | undefined } = {}

/** Names what plays in the page's title, whatever the screen; a video goes before music. */
export function setMediaTitle(kind: 'video' | 'music', text?: string): void {
  playing[kind] = text
  // Music keeps its text while a video is open, so calling with 'video' and no text brings it
  // back.
  documentTitle.override = playing.video ?? playing.music
  setDocumentTitle(documentTitle.value)
}
