/*
 * Checks the rules for searches kept in the address: what is read, what is written back, what
 * survives a change of type, and how years, decades and row names are derived.
 */
import { expect, test } from 'vitest'
import { discoverQueryString, parseDiscoverQuery, switchDiscoverType } from './query.ts'
import { rowKey } from './rows.ts'
import { decadeOfYear, decadesFrom, yearsOfDecade } from './years.ts'

const parse = (search: string) => parseDiscoverQuery(new URLSearchParams(search))

// In the second case everything falls away: films is the default type, the text is blank, 9.5 is
// no whole number, `1995s` is no decade, `rock` is no numeric genre and `name` is no sort.
test.each([
  [
    'sort=year&rating=7&year=1990s&genre=18&q=+a+b+&type=series',
    '?type=series&q=a+b&genre=18&year=1990s&rating=7&sort=year',
  ],
  ['type=films&q=++&rating=9.5&year=1995s&genre=rock&sort=name', ''],
  ['rating=10&year=2100&genre=1234567', ''],
  ['type=books&rating=0&year=1994', '?year=1994'],
  ['type=music&genre=hip-hop&rating=7&sort=rating', '?type=music&genre=hip-hop'],
  ['type=music&genre=x&year=1899', '?type=music'],
  [`q=++${'a'.repeat(150)}`, `?q=${'a'.repeat(100)}`],
])('of the address %s, only what is within bounds stands', (search, kept) => {
  expect(discoverQueryString(parse(search))).toBe(kept)
})

test("a category's type decides how the address is read", () => {
  // The address says films, yet `rock` passes as a music genre and the sort by rating is dropped,
  // because music does not offer it.
  const query = parseDiscoverQuery(new URLSearchParams('type=films&genre=rock&sort=rating'), 'music')
  expect(discoverQueryString(query)).toBe('?type=music&genre=rock')
})

test('another type keeps what it knows too', () => {
  const query = parse('q=sea&genre=18&year=1990s&rating=7&sort=rating')
  // The genre goes with either switch; music loses the rating and the sort by rating as well.
  expect(discoverQueryString(switchDiscoverType(query, 'music'), false)).toBe('?q=sea&year=1990s')
  expect(discoverQueryString(switchDiscoverType(query, 'series'), false)).toBe('?q=sea&year=1990s&rating=7&sort=rating')
})

test('decades reach back to the fifties, and their years not into the future', () => {
  expect([1949, 1955, 1970].map(decadesFrom)).toEqual([[], ['1950s'], ['1970s', '1960s', '1950s']])
  expect(yearsOfDecade('2020s', 2022)).toEqual(['2022', '2021', '2020'])
  // The 2040s begin after 2026, so the count falls below zero and gives an empty list; the other
  // two empty ones fail the pattern.
  expect(['1990s', '2040s', '1890s', '1994'].map((key) => yearsOfDecade(key, 2026).length)).toEqual([10, 0, 0, 0])
  expect(['1994', '2105', '1990s'].map(decadeOfYear)).toEqual(['1990s', undefined, undefined])
})

test('only the rows of the table have a text', () => {
  expect(['new_releases', 'toString'].map(rowKey)).toEqual(['discover.row.new_releases', undefined])
})
