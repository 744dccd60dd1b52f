/*
 * Supplies the genres that can be chosen for a type of search. Music genres arrive as bare ids and
 * get their names from the translations; those of films and series bring names and are narrowed to
 * the kind asked for.
 */
import { translate } from '#core/i18n/i18n.svelte.ts'
import { discoverApi } from '../api.ts'
import type { CatalogueGenre } from '../records.ts'
import { type DiscoverType, kindOf } from './query.ts'

export interface GenreChip {
  id: string
  name: string
}

const musicGenreKeys = new Map(
  'rock pop electronic hip-hop jazz folk metal indie classical soul blues country punk reggae ambient soundtrack'
    .split(' ')
    .map((id) => [id, `discover.music.genre.${id.replace('-', '')}`]),
)

function musicChip({ id }: { id: string }): GenreChip {
  // `hip-hop` is looked up as `discover.music.genre.hiphop`; an id outside the table serves as its
  // own name.
  const key = musicGenreKeys.get(id)
  return { id, name: key ? translate(key) : id }
}

/**
 * Holds promises rather than lists, so that callers arriving during a request share it.
 */
let kept: { music?: Promise<{ id: string }[]>; titles?: Promise<CatalogueGenre[]> } = {}

/** Asks once per page. Never fails: a list that did not come is empty, and asked for again the next time. */
export async function loadDiscoverGenres(type: DiscoverType): Promise<GenreChip[]> {
  try {
    if (type === 'music') {
      kept.music ??= discoverApi().musicGenres()
      return (await kept.music).map(musicChip)
    }
    kept.titles ??= discoverApi().genres()
    return (await kept.titles).filter(({ kinds }) => kinds.includes(kindOf(type)))
  } catch {
    // Drops both lists, whichever failed; a rejected promise left here would fail every later
    // call.
    kept = {}
    return []
  }
}
