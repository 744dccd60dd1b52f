/*
 * Checks the links and texts made for an item against the real English and Russian dictionaries,
 * with no page or server. `item` fills in a film with a slash in its id, so that each expected
 * link also shows the escaping, and the cases override just the fields they are about.
 */
import { expect, test, vi } from 'vitest'
import type { LibraryItemDetail } from '#library/records.ts'
import { lookUp } from '../dictionary.ts'
import { texts as coreTexts } from '../texts.ts'
import { durationText, itemLink, positionText, requestText, subtitleOf, type Words } from './items.ts'
import { texts } from './texts.ts'

const words: Words = {
  locale: 'en',
  t: (key) => lookUp(coreTexts, 'en', key),
  text: (key, params) => lookUp(texts, 'en', key, params),
}

const item = (some: Partial<LibraryItemDetail>): LibraryItemDetail => ({ id: 'a/1', kind: 'film', name: 'A', ...some })
const episode = { kind: 'episode', series_id: 's', series_name: 'Tide', season_number: 2, episode_number: 7 } as const

test.for([
  [{}, '/film/a%2F1'],
  [{ request: { status: 'approved' }, catalog_ref: 'tmdb:film:1' }, '/discover/title/tmdb%3Afilm%3A1'],
  [episode, '/series/s?episode=a%2F1'],
  [{ kind: 'episode' }, undefined],
  [{ kind: 'album' }, undefined],
] as const)('%o leads to %s', ([some, link]) => {
  expect(itemLink(item(some))).toBe(link)
})

// Of 3690 seconds 3590 are left, which round to 60 minutes and read "1h 0m". Three seconds in do
// not count as begun, and a watched title has no time left to tell.
test.for([
  [{ year: 2001, end_year: 2004 }, '2001–2004'],
  [{ ...episode, watch: { position_s: 100, duration_s: 3690 } }, 'Tide 2×7 · 1h 0m left'],
  [{ year: 2001, watch: { position_s: 3, duration_s: 600 } }, '2001'],
  [{ watch: { position_s: 100, duration_s: 600, watched: true } }, ''],
] as const)('%o has the subtitle "%s"', ([some, subtitle]) => {
  expect(subtitleOf(words, item(some))).toBe(subtitle)
})

test('a unit stands apart from its number in Russian', () => {
  const russian: Words = { ...words, locale: 'ru', t: (key) => lookUp(coreTexts, 'ru', key) }
  expect([2700, 3900].map((seconds) => durationText(russian, seconds))).toEqual(['45\u00a0мин', '1\u00a0ч 5\u00a0мин'])
})

test('positions and requests read as people say them', () => {
  // With the clock held at 0, the first `eta` lies exactly 90 minutes ahead, and the one at -1 has
  // just passed and is left out.
  vi.spyOn(Date, 'now').mockReturnValue(0)
  expect([754.9, 3600, 5566].map(positionText)).toEqual(['12:34', '1:00:00', '1:32:46'])
  const eta = new Date(90 * 60_000).toISOString()
  expect(requestText(words, { status: 'downloading', progress: 0.42, eta })).toBe('Downloading 42 %, ready 1h 30m')
  expect(requestText(words, { status: 'importing', eta: new Date(-1).toISOString() })).toBe('Importing')
})
