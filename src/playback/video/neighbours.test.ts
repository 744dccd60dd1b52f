/*
 * Runs findNeighbours and episodeKicker against a small series held in memory. The children
 * callback answers the id "series" with its seasons and a season's id with its episodes, so a row
 * of the table goes through the whole search for one open item, and only the codes found on either
 * side are compared.
 */
import { expect, test } from 'vitest'
import type { LibraryItem } from '#library/records.ts'
import { episodeKicker, findNeighbours } from './neighbours.ts'

/** The seasons of a series with the numbers of their episodes; season 0 are the specials. */
const seasons: Record<string, number[]> = { 0: [1, 2], 1: [2, 1, 10], 2: [], 3: [1] }

const episode = (season: string, number: number): LibraryItem => ({
  id: `${season}-${number}`,
  kind: 'episode',
  name: `Episode ${number}`,
  series_id: 'series',
  season_id: season,
  season_number: Number(season),
  episode_number: number,
})

const children = async (id: string) => {
  // Stands for a list that cannot be read; findNeighbours must turn the rejection into two missing
  // neighbours.
  if (id === 'lost') throw new Error('no network')
  const items =
    id === 'series'
      ? Object.keys(seasons).map(
          (season): LibraryItem => ({
            id: season,
            kind: 'season',
            name: '',
            season_number: Number(season),
          }),
        )
      : (seasons[id] ?? []).map((number) => episode(id, number))
  return { items }
}

// Season 1 is stored as 2, 1, 10 and season 2 is empty. So 1×10 leads to 3×01 only if episodes are
// sorted by number and an empty season is passed over.
test.each<[name: string, open: LibraryItem, previous: string | undefined, next: string | undefined]>([
  ['the first episode', episode('1', 1), undefined, '1×02'],
  ['the last episode of a season', episode('1', 10), '1×02', '3×01'],
  ['the last episode of all', episode('3', 1), '1×10', undefined],
  ['a special', episode('0', 2), '0×01', undefined],
  ['a film', { ...episode('1', 1), kind: 'film' }, undefined, undefined],
  ['an episode whose season cannot be read', { ...episode('1', 1), season_id: 'lost' }, undefined, undefined],
])('what lies around %s', async (_name, open, previous, next) => {
  const found = await findNeighbours(open, children)
  expect([found.previous?.code, found.next?.code]).toEqual([previous, next])
})

test('the line over the title leaves out what is not known', () => {
  const item = { ...episode('2', 5), series_name: 'The Lighthouse' }
  expect(episodeKicker(item)).toBe('The Lighthouse · S2 E5')
  expect(episodeKicker({ ...item, season_number: undefined })).toBe('The Lighthouse')
  // The season number alone decides whether the second part appears; a missing episode number is
  // written as 0.
  expect(episodeKicker({ ...item, series_name: '', episode_number: undefined })).toBe('S2 E0')
})
