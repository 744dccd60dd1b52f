/*
 * Reads the seasons of a series with the episodes of each, and sorts them for display.
 */
import { libraryApi } from '../../api/library.ts'
import type { LibraryItem } from '../../records.ts'

export interface SeasonEpisodes {
  card: LibraryItem
  episodes: LibraryItem[]
}

/** Seasons that have episodes, in their order; the specials come last. */
export function sortSeasons(list: readonly SeasonEpisodes[]): SeasonEpisodes[] {
  // Season 0 and a missing number both get the largest place and so go last.
  const place = ({ card }: SeasonEpisodes) => card.season_number || Number.MAX_SAFE_INTEGER
  return list.filter(({ episodes }) => episodes.length > 0).sort((a, b) => place(a) - place(b))
}

export async function readSeasons(seriesId: string): Promise<SeasonEpisodes[]> {
  const api = libraryApi()
  const { items } = await api.children(seriesId)
  const seasons = items.filter(({ kind }) => kind === 'season')
  // The seasons are read side by side, and one failed reading rejects the whole result.
  return sortSeasons(
    await Promise.all(seasons.map(async (card) => ({ card, episodes: (await api.children(card.id)).items }))),
  )
}
