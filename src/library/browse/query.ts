import type { LibraryItemsQuery } from '../api/library.ts'
import type { LibraryFilter, LibraryKind, LibrarySort, LibraryView, SortOrder } from '../records.ts'

/** What a library section lists. It lives in the page's address. */
export interface LibraryQuery {
  view: LibraryView
  sort: LibrarySort
  order: SortOrder
  /** In the order in which they were switched on. */
  filters: LibraryFilter[]
  genres: string[]
  /** The id of the library shown; the section's first one when absent. */
  library?: string
  yearMin?: number
  yearMax?: number
  /** Where the listing starts; only when sorted by name. */
  letter?: string
  text?: string
}

interface Offer {
  views: LibraryView[]
  filters: LibraryFilter[]
  sorts: LibrarySort[]
}

/** In the order in which they are shown; the first view is the section's own. */
const offers: Record<LibraryKind, Offer> = {
  movies: {
    views: ['titles'],
    filters: ['4k', 'hdr', 'requested'],
    sorts: ['name', 'added', 'year', 'score', 'runtime'],
  },
  series: {
    views: ['titles'],
    filters: ['has_new', 'airing', 'requested'],
    sorts: ['name', 'added', 'year', 'score', 'updated'],
  },
  music: {
    views: ['albums', 'artists'],
    filters: ['lossless', 'requested'],
    sorts: ['name', 'added', 'year', 'artist'],
  },
}
const artists: Offer = { views: [], filters: ['lossless'], sorts: ['name', 'added'] }

export const viewsFor = (kind: LibraryKind): LibraryView[] => offers[kind].views
export const filtersFor = (kind: LibraryKind, view: LibraryView): LibraryFilter[] =>
  (view === 'artists' ? artists : offers[kind]).filters
export const sortsFor = (kind: LibraryKind, view: LibraryView): LibrarySort[] =>
  (view === 'artists' ? artists : offers[kind]).sorts

/** Names run from A to Z; of everything else one wants the newest, best or longest first. */
const naturalOrder = (sort: LibrarySort): SortOrder => (sort === 'name' || sort === 'artist' ? 'asc' : 'desc')

const MOST_TEXT = 200
const cleanText = (text: string) => text.trim().slice(0, MOST_TEXT)

const oneOf = <T extends string>(allowed: readonly T[], value: string | null): T | undefined =>
  allowed.find((each) => each === value)

const readList = (text: string | null): string[] => [...new Set((text ?? '').split(',').filter(Boolean))]

// Names may hold the comma that separates them.
const joinNames = (names: string[]) => names.map((name) => name.replaceAll(',', '%2C')).join(',')
const readNames = (text: string | null) => readList(text).map((name) => name.replaceAll('%2C', ','))

function readYear(text: string | null): number | undefined {
  const year = text?.trim() ? Number(text) : Number.NaN
  return Number.isInteger(year) && year >= 1800 && year <= 3000 ? year : undefined
}

/** Reads the query of an address; what is missing or unusable falls back. */
export function parseLibraryQuery(kind: LibraryKind, address: URLSearchParams): LibraryQuery {
  const [ownView = 'titles'] = viewsFor(kind)
  const view = oneOf(viewsFor(kind), address.get('view')) ?? ownView
  const sort = oneOf(sortsFor(kind, view), address.get('sort')) ?? 'name'
  const filters = readList(address.get('filter')).flatMap((key) => oneOf(filtersFor(kind, view), key) ?? [])
  const ofTitles = view !== 'artists'
  const letter = address.get('letter') ?? ''
  return {
    view,
    sort,
    order: oneOf(['asc', 'desc'], address.get('order')) ?? naturalOrder(sort),
    filters,
    genres: ofTitles ? readNames(address.get('genre')) : [],
    library: /^[\w-]{1,64}$/.exec(address.get('lib') ?? '')?.[0],
    yearMin: ofTitles ? readYear(address.get('from')) : undefined,
    yearMax: ofTitles ? readYear(address.get('to')) : undefined,
    letter: sort === 'name' && /^[A-Z#]$/.test(letter) ? letter : undefined,
    text: cleanText(address.get('q') ?? '') || undefined,
  }
}

/** "?" and what differs from the section's own listing, or nothing. */
export function serializeLibraryQuery(kind: LibraryKind, query: LibraryQuery): string {
  const { view, sort, order, filters, genres } = query
  const written = {
    lib: query.library,
    q: query.text,
    view: view === viewsFor(kind)[0] ? undefined : view,
    filter: filters.join(','),
    genre: joinNames(genres),
    from: query.yearMin,
    to: query.yearMax,
    sort: sort === 'name' ? undefined : sort,
    order: order === naturalOrder(sort) ? undefined : order,
    letter: query.letter,
  }
  const address = new URLSearchParams()
  for (const [name, value] of Object.entries(written)) if (value) address.set(name, String(value))
  return String(address) && `?${address}`
}

/** What the server is asked for. */
export function libraryItemsQuery(query: LibraryQuery): LibraryItemsQuery {
  const { view, sort, order, filters, genres } = query
  return {
    view,
    sort,
    order,
    filter: filters.length > 0 ? filters : undefined,
    genre: genres.length > 0 ? genres : undefined,
    year_min: query.yearMin,
    year_max: query.yearMax,
    letter: query.letter,
    q: query.text,
  }
}

/** Two queries with the same key list the same. */
export const queryKey = (libraryId: string, query: LibraryQuery): string =>
  `${libraryId}|${JSON.stringify(libraryItemsQuery(query))}`

// Every change starts the listing from its beginning, so the letter goes.

const toggled = <T>(list: T[], value: T): T[] =>
  list.includes(value) ? list.filter((each) => each !== value) : [...list, value]

export const withText = ({ letter, ...query }: LibraryQuery, text: string): LibraryQuery => ({
  ...query,
  text: cleanText(text) || undefined,
})

export const toggleFilter = ({ letter, ...query }: LibraryQuery, key: LibraryFilter): LibraryQuery => ({
  ...query,
  filters: toggled(query.filters, key),
})

export const toggleGenre = ({ letter, ...query }: LibraryQuery, genre: string): LibraryQuery => ({
  ...query,
  genres: toggled(query.genres, genre),
})

/** Without a decade the years have no bounds. */
export const withDecade = (
  { letter, yearMin, yearMax, ...query }: LibraryQuery,
  decade: number | undefined,
): LibraryQuery => (decade === undefined ? query : { ...query, yearMin: decade, yearMax: decade + 9 })

/** Choosing the current sort again turns it round. */
export function withSort({ letter, ...query }: LibraryQuery, sort: LibrarySort): LibraryQuery {
  if (sort !== query.sort) return { ...query, sort, order: naturalOrder(sort) }
  return { ...query, order: query.order === 'asc' ? 'desc' : 'asc' }
}

export const withView = (kind: LibraryKind, { letter, ...query }: LibraryQuery, view: LibraryView): LibraryQuery => ({
  ...query,
  view,
  sort: 'name',
  order: 'asc',
  filters: query.filters.filter((key) => filtersFor(kind, view).includes(key)),
  genres: view === 'artists' ? [] : query.genres,
})

export const withLetter = (query: LibraryQuery, letter: string): LibraryQuery => ({ ...query, letter })

export const clearFilters = ({ letter, yearMin, yearMax, text, ...query }: LibraryQuery): LibraryQuery => ({
  ...query,
  filters: [],
  genres: [],
})

const decadeStart = (year: number) => year - (year % 10)

/** Bounds that somebody wrote into the address need not be a decade. */
export const decadeOf = ({ yearMin, yearMax }: LibraryQuery): number | undefined =>
  yearMin !== undefined && yearMin % 10 === 0 && yearMax === yearMin + 9 ? yearMin : undefined

export const decadesOf = (years: number[]): number[] => [...new Set(years.map(decadeStart))]

/** How many filters are on; the text is seen in its field. */
export const filterCount = ({ filters, genres, yearMin, yearMax }: LibraryQuery): number =>
  filters.length + genres.length + (yearMin === undefined && yearMax === undefined ? 0 : 1)

export const isFiltered = (query: LibraryQuery): boolean => query.text !== undefined || filterCount(query) > 0
