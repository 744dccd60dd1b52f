/*
 * Runs shelfContents over one small set of ready downloads and compares the names it shows, albums
 * with their track count before the single items.
 */
import { expect, test } from 'vitest'
import { downloadRecord } from '#offline/testing.ts'
import { shelfContents } from './contents.ts'

const album = { id: 'a', name: 'Low Tide' }
const ready = [
  downloadRecord({ kind: 'film', title: 'Salt' }),
  downloadRecord({ kind: 'episode', title: 'Pilot', subtitle: 'Harbour' }),
  downloadRecord({ kind: 'track', title: 'Ebb', album }),
  downloadRecord({ kind: 'track', title: 'Flow', album }),
  downloadRecord({ kind: 'track', title: 'Stray', album: { id: '', name: 'Imported' } }),
]

// The row "ebb" finds the album by one of its tracks and still counts both. The row "undefined"
// makes sure that an absent subtitle does not become text one can search for.
test.each([
  ['home', '', ['Low Tide (2)', 'Salt', 'Pilot', 'Stray']],
  ['libraryFilms', '', ['Salt']],
  ['libraryMusic', '', ['Low Tide (2)', 'Stray']],
  ['search', ' sALT ', ['Salt']],
  ['search', 'pilot harb', ['Pilot']],
  ['search', 'low tide', ['Low Tide (2)']],
  ['search', 'ebb', ['Low Tide (2)']],
  ['search', 'undefined', []],
])('%s with "%s"', (route, query, shown) => {
  const { albums, singles } = shelfContents(ready, route, query)
  const names = [
    ...albums.map(({ name, tracks }) => `${name} (${tracks.length})`),
    ...singles.map(({ title }) => title),
  ]
  expect(names).toEqual(shown)
})
