/*
 * Checks the functions that turn the address of a library section into a query, change it, and
 * write it back or turn it into a request. They are pure, so the tests need no setup and share one
 * unfiltered movie query, `plain`. Most cases go through the parser first, so its clean-up is part
 * of what they check.
 */
import { expect, test } from 'vitest'
import type { LibraryKind } from '../records.ts'
import {
  clearFilters,
  decadeOf,
  decadesOf,
  filterCount,
  isFiltered,
  libraryItemsQuery,
  parseLibraryQuery,
  queryKey,
  serializeLibraryQuery,
  toggleFilter,
  toggleGenre,
  withDecade,
  withLetter,
  withSort,
  withText,
  withView,
} from './query.ts'

const read = (kind: LibraryKind, address: string) => parseLibraryQuery(kind, new URLSearchParams(address))
const plain = read('movies', '')

test.each<[LibraryKind, string, string]>([
  ['movies', '?sort=name&order=asc&view=artists', ''],
  ['music', '?view=titles', ''],
  ['music', '?view=artists&filter=requested,lossless&genre=Jazz&from=1990&sort=year', '?view=artists&filter=lossless'],
  ['series', '?sort=runtime', ''],
  ['series', '?sort=updated&order=asc', '?sort=updated&order=asc'],
  ['movies', '?filter=4k,,4k,lossless', '?filter=4k'],
  ['movies', '?from=1799&to=3001', ''],
  ['movies', '?from=&to=soon', ''],
  ['movies', '?from=1990&to=2005', '?from=1990&to=2005'],
  ['movies', '?letter=b', ''],
  ['movies', '?letter=AB', ''],
  ['movies', '?letter=B&sort=year', '?sort=year'],
  ['movies', '?letter=%23', '?letter=%23'],
  ['movies', `?lib=${'a'.repeat(65)}`, ''],
  ['movies', '?lib=a.b&q=++', ''],
  ['movies', `?q=${'a'.repeat(250)}`, `?q=${'a'.repeat(200)}`],
  [
    'movies',
    '?letter=A&genre=War,Crime%252C+true,War&q=+a+b&lib=a-1',
    '?lib=a-1&q=a+b&genre=War%2CCrime%252C+true&letter=A',
  ],
])('%s: the address %s means the same as "%s"', (kind, address, kept) => {
  // Reading and writing again leaves the shortest form, without defaults and unusable values.
  // Genres are escaped twice: `Crime%252C+true` is decoded by the address to `Crime%2C true`, is
  // split from its neighbours while the comma is still hidden, and only then becomes "Crime,
  // true".
  expect(serializeLibraryQuery(kind, read(kind, address))).toBe(kept)
})

test('the server is asked for exactly what is on, and equal listings have one key', () => {
  const query = read('movies', '?genre=Crime%252C+true&filter=hdr&from=1990&to=1999&letter=C&q=x')
  // As a string this also pins the order of the fields, on which `queryKey` depends; fields that
  // are undefined drop out.
  expect(JSON.stringify(libraryItemsQuery(query))).toBe(
    '{"view":"titles","sort":"name","order":"asc","filter":["hdr"],"genre":["Crime, true"],"year_min":1990,"year_max":1999,"letter":"C","q":"x"}',
  )
  // The library is passed to the key by itself, so naming it in the address makes no second
  // listing.
  expect(queryKey('l', read('movies', '?lib=l'))).toBe(queryKey('l', plain))
  expect(queryKey('l', query)).not.toBe(queryKey('l', plain))
})

test('every change but the letter itself starts the listing from its beginning', () => {
  // Choosing "name" below is choosing the current sort again: it turns the order round, and the
  // letter goes all the same.
  const at = withLetter(plain, 'K')
  const changed = [
    withText(at, 'x'),
    toggleFilter(at, '4k'),
    toggleGenre(at, 'War'),
    withDecade(at, 1990),
    withDecade(at, undefined),
    withSort(at, 'name'),
    withView('music', at, 'artists'),
    clearFilters(at),
  ]
  expect(changed.filter(({ letter }) => letter)).toEqual([])
  expect(at.letter).toBe('K')
})

test('a sort starts in its natural direction and turns round when chosen again', () => {
  const byYear = withSort(plain, 'year')
  expect(byYear).toMatchObject({ sort: 'year', order: 'desc' })
  // From descending to ascending and back, so two more choices end where they began.
  expect(withSort(withSort(byYear, 'year'), 'year')).toEqual(byYear)
  expect(withSort(byYear, 'name').order).toBe('asc')
})

test('artists have no genres and fewer filters', () => {
  const albums = read('music', '?filter=requested,lossless&genre=Jazz&sort=year&from=1990&q=x')
  const artists = withView('music', albums, 'artists')
  expect(artists).toMatchObject({ sort: 'name', order: 'asc', filters: ['lossless'], genres: [], text: 'x' })
  // The years outlast the visit to the artists, whereas the sort stays at name.
  expect(withView('music', artists, 'albums')).toMatchObject({ view: 'albums', sort: 'name', yearMin: 1990 })
})

test('filters are counted and cleared; library, sort and letter stay out of it', () => {
  const query = read('movies', '?lib=a&filter=4k,hdr&genre=War&from=1990&to=1999&sort=year')
  // Two filters, one genre and the years, which count once though they have two bounds.
  expect([filterCount(query), decadeOf(query)]).toEqual([4, 1990])
  const cleared = clearFilters(query)
  expect(isFiltered(cleared)).toBe(false)
  expect(serializeLibraryQuery('movies', cleared)).toBe('?lib=a&sort=year')
  expect(isFiltered(withText(plain, ' x '))).toBe(true)
  expect(decadeOf(read('movies', '?from=1990&to=2005'))).toBeUndefined()
  // 2001 and 2009 both fall to 2000; each decade stays where it first came up, unsorted.
  expect(decadesOf([2001, 1999, 1990, 2009])).toEqual([2000, 1990])
})
