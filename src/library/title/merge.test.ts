/*
 * Checks how mergeTitle builds the data of a page from a library item and a catalogue title,
 * either of which may be absent. The cases cover which source wins, the units and limits, and the
 * joining of the two casts.
 */
import { describe, expect, test } from 'vitest'
import type { CatalogueTitle } from '#discover/records.ts'
import type { LibraryItemDetail } from '../records.ts'
import { mergeTitle } from './merge.ts'

const film: LibraryItemDetail = { id: 'a', kind: 'film', name: 'Salt' }
const title: CatalogueTitle = { ref: 'tmdb:film:1', kind: 'film', name: 'Salt of the Sea' }
const photo = (ref: string) => ({ ref })

describe('a title on its page', () => {
  test('is told by the library where it knows, else by the catalogue', () => {
    // The empty genre list counts as not known, so the five of the catalogue are used and cut to
    // four.
    const own = { year: 2019, overview: 'Ours', score: 7, age_rating: 16, genres: [], backdrop: photo('wide') }
    const known = { year: 2020, overview: 'Theirs', tagline: 'Dry', age_label: 'R', genres: ['A', 'B', 'C', 'D', 'E'] }
    expect(mergeTitle({ ...film, ...own }, { ...title, ...known })).toMatchObject({
      name: 'Salt',
      years: '2019',
      overview: 'Ours',
      tagline: 'Dry',
      age: '16+',
      genres: 'A, B, C, D',
      art: { ref: 'wide' },
      catalogueArt: false,
    })
    expect(mergeTitle(undefined, { ...title, ...known, poster: photo('p') })).toMatchObject({
      age: 'R',
      art: { ref: 'p' },
      catalogueArt: true,
    })
    // Without a catalogue title there is no ref, and the limit falls to three genres.
    expect(mergeTitle({ ...film, age_rating: 'TV-MA', genres: ['A', 'B', 'C', 'D'] })).toMatchObject({
      age: 'TV-MA',
      genres: 'A, B, C',
    })
  })

  test('has a run time or seasons, never both', () => {
    // Zero minutes means unknown, and a season count is dropped because the item is a film.
    expect(mergeTitle(film, { ...title, runtime_minutes: 0, season_count: 2 })).toMatchObject({
      runtime: undefined,
      seasons: undefined,
    })
    // The catalogue counts in minutes and the page in seconds: 95 × 60 = 5700.
    expect(mergeTitle(undefined, { ...title, runtime_minutes: 95 }).runtime).toBe(5700)
    const series = { ...film, kind: 'series', runtime_s: 60, season_count: 2, year: 2019, end_year: 2021 } as const
    expect(mergeTitle(series)).toMatchObject({ runtime: undefined, seasons: 2, years: '2019–2021' })
  })

  test("lists the catalogue's people first, with what only the library has of them", () => {
    const own = [
      { name: 'Ana', role: 'Host', photo: photo('ana') },
      { name: 'Ben', role: 'Guest' },
    ]
    // Cid stands twice in the catalogue and stays twice, since only the library's people are
    // checked for names already listed. Ana takes her page from the catalogue, her role and photo
    // from the library.
    const known = [{ name: 'Cid', person: 'p:c', photo: photo('cid') }, { name: 'Ana', person: 'p:a' }, { name: 'Cid' }]
    expect(mergeTitle({ ...film, cast: own }, { ...title, cast: known }).cast).toMatchObject([
      { name: 'Cid', ref: 'p:c', photo: { ref: 'cid' }, discover: true },
      { name: 'Ana', ref: 'p:a', role: 'Host', photo: { ref: 'ana' }, discover: false },
      { name: 'Cid' },
      { name: 'Ben', role: 'Guest' },
    ])
  })
})
