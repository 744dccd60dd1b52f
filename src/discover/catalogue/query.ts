import type { CatalogueKind } from '../records.ts'

/** A search of the catalogue. It lives in the address, so that it can be shared, reloaded and walked back. */
export interface DiscoverQuery {
  type: DiscoverType
  text: string
  genre?: string
  /** A year or a decade. */
  year?: string
  /** The lowest score; never for music. */
  rating?: number
  /** Absent: the most popular first. */
  sort?: DiscoverSort
}

export const discoverTypes = ['films', 'series', 'music'] as const
export type DiscoverType = (typeof discoverTypes)[number]
export type DiscoverSort = 'popular' | 'rating' | 'year'

export const discoverSorts: Record<DiscoverType, readonly DiscoverSort[]> = {
  films: ['popular', 'rating', 'year'],
  series: ['popular', 'rating', 'year'],
  music: ['popular', 'year'],
}

export const scoreChoices = [6, 7, 8]
export const LONGEST_TEXT = 100

export const kindOf = (type: 'films' | 'series'): CatalogueKind => (type === 'films' ? 'film' : 'series')

const offeredSort = (type: DiscoverType, sort: unknown) => discoverSorts[type].find((each) => each === sort)

/** A value that breaks its bounds is dropped; the rest stands. With `fixed` the address has no say in the type. */
export function parseDiscoverQuery(params: URLSearchParams, fixed?: DiscoverType): DiscoverQuery {
  const type = fixed ?? discoverTypes.find((each) => each === params.get('type')) ?? 'films'
  const matching = (name: string, form: RegExp) => params.get(name)?.match(form)?.[0]
  const rating = Number(params.get('rating'))
  return {
    type,
    text: (params.get('q') ?? '').trim().slice(0, LONGEST_TEXT),
    genre: matching('genre', type === 'music' ? /^[a-z-]{2,20}$/ : /^\d{1,6}$/),
    year: matching('year', /^(19|20)\d(\d|0s)$/),
    rating: type !== 'music' && Number.isInteger(rating) && rating >= 1 && rating <= 9 ? rating : undefined,
    sort: offeredSort(type, params.get('sort')),
  }
}

/** Empty, or `?` and what is set. */
export function discoverQueryString({ type, text, genre, year, rating, sort }: DiscoverQuery, withType = true): string {
  const values = { type: withType && type !== 'films' && type, q: text, genre, year, rating, sort }
  const set = Object.entries(values).flatMap(([name, value]) => (value ? [[name, String(value)]] : []))
  return set.length > 0 ? `?${new URLSearchParams(set)}` : ''
}

export const discoverFilterCount = ({ genre, year, rating }: DiscoverQuery): number =>
  [genre, year, rating].filter(Boolean).length

export const isDiscoverFiltered = (query: DiscoverQuery): boolean => discoverQueryString(query, false) !== ''

export const clearDiscoverQuery = ({ type }: DiscoverQuery): DiscoverQuery => ({ type, text: '' })

/** Keeps what the other type knows too; each has genres of its own. */
export const switchDiscoverType = ({ text, year, rating, sort }: DiscoverQuery, type: DiscoverType): DiscoverQuery => ({
  type,
  text,
  year,
  rating: type === 'music' ? undefined : rating,
  sort: offeredSort(type, sort),
})
