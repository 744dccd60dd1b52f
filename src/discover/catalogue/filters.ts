/*
 * Turns a search of the catalogue into the filters offered for it, each with a translated summary
 * of the present choice and the options that can replace it. The caller supplies the genres, the
 * current year decides how many decades there are, and the scores and sorts come from the tables
 * beside the query. Nothing is kept between calls, so a changed query needs a new list.
 */
import { translate } from '#core/i18n/i18n.svelte.ts'
import type { GenreChip } from './genres.ts'
import { type DiscoverQuery, discoverSorts, scoreChoices } from './query.ts'
import { decadeStart, decadesFrom } from './years.ts'

/** One thing to narrow or order a search by, in words. */
export interface Filter {
  /** The field of the query that it sets. */
  id: 'genre' | 'year' | 'rating' | 'sort'
  /** Its name with what is chosen. */
  summary: string
  /** One without a value takes the filter off. */
  options: { id: string; label: string; value?: string | number }[]
}

/**
 * A decade goes through the translation and a single year stays as it is: `1990s` is worded from
 * `1990`, while `1994` is returned unchanged.
 */
export function yearText(key: string): string {
  const decade = decadeStart(key)
  return decade ? translate('discover.decade', { decade }) : key
}

export function filtersOf(
  { type, genre, year, rating, sort = 'popular' }: DiscoverQuery,
  genres: GenreChip[],
): Filter[] {
  // Has no `value`, which is what takes a filter off; the `popular` sort does the same, since an
  // absent sort already means popular.
  const any = { id: 'any', label: translate('discover.any') }
  const option = (value: string | number, label: string) => ({ id: String(value), label, value })
  // A genre that is not in the list, such as while the list is empty, reads as if none were
  // chosen, though the query still holds it.
  const name = genres.find(({ id }) => id === genre)?.name
  const filters: Filter[] = [
    {
      id: 'genre',
      summary: name ? translate('discover.genre.on', { name }) : translate('discover.genre'),
      options: [any, ...genres.map((each) => option(each.id, each.name))],
    },
    {
      id: 'year',
      summary: year ? translate('discover.year.on', { year: yearText(year) }) : translate('discover.year'),
      options: [any, ...decadesFrom(new Date().getFullYear()).map((key) => option(key, yearText(key)))],
    },
    {
      id: 'rating',
      summary: rating ? translate('discover.rating.on', { n: rating }) : translate('discover.rating'),
      options: [any, ...scoreChoices.map((n) => option(n, translate('discover.rating.n', { n })))],
    },
    {
      id: 'sort',
      summary: translate('discover.sort.by', { by: translate(`discover.sort.${sort}`) }),
      options: discoverSorts[type].map((id) => ({
        id,
        label: translate(`discover.sort.${id}`),
        value: id === 'popular' ? undefined : id,
      })),
    },
  ]
  return filters.filter(({ id }) => id !== 'rating' || type !== 'music')
}
