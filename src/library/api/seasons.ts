import { mapLimited } from '#core/plain/map-limited.ts'
import type { LibraryItem } from '../records.ts'
import { createLibraryApi } from './library.ts'

export interface SeasonEpisodes {
  card: LibraryItem
  episodes: LibraryItem[]
}

/** The specials, numbered 0 or not at all, come last. */
export const seasonPlace = (number: number | undefined): number => number || Number.MAX_SAFE_INTEGER

/** Seasons that have episodes, in their order. */
export const sortSeasons = (list: readonly SeasonEpisodes[]): SeasonEpisodes[] =>
  list
    .filter(({ episodes }) => episodes.length > 0)
    .sort((a, b) => seasonPlace(a.card.season_number) - seasonPlace(b.card.season_number))

/** `atOnce` limits how many seasons are asked for at the same time. */
export async function readSeasons(seriesId: string, atOnce = Number.POSITIVE_INFINITY): Promise<SeasonEpisodes[]> {
  const api = createLibraryApi()
  const { items } = await api.children(seriesId)
  const seasons = items.filter(({ kind }) => kind === 'season')
  return sortSeasons(
    await mapLimited(seasons, atOnce, async (card) => ({ card, episodes: (await api.children(card.id)).items })),
  )
}
