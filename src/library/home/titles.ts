import { translate } from '#core/i18n/i18n.svelte.ts'
import { factsLine } from '#core/plain/facts-line.ts'
import type { LibraryItem } from '../records.ts'

/** An episode goes by the name of its series. */
export const titleOf = ({ kind, series_name, name }: LibraryItem): string => (kind === 'episode' && series_name) || name

/** "S2 E3 · The Harbour" */
export function episodeLine({ season_number: season, episode_number: episode, name }: LibraryItem): string {
  const place = season !== undefined && episode !== undefined && translate('home.episode', { season, episode })
  return factsLine(place, name)
}
