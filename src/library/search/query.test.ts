/*
 * Checks which spellings count as one search and which address a query or hit leads to.
 */
import { expect, test } from 'vitest'
import { hitPath, normalizeQuery, searchPath } from './query.ts'

// Accents split off under NFD and go; ł does not split and needs the letter table. Apostrophes
// vanish, whereas a hyphen becomes a space.
test.each([
  [['Amélie', 'amelie', 'AMÉLIE!'], 'amelie'],
  [["rock'n'roll", 'rock’n’roll'], 'rocknroll'],
  [['Spider-Man', '  spider   man '], 'spider man'],
  [['Łódź'], 'lodz'],
  [['Straße'], 'strasse'],
  [['Ёлки'], 'елки'],
])('%j is one search', (texts, normal) => {
  expect(texts.map(normalizeQuery)).toEqual(texts.map(() => normal))
})

test('a hit leads to its own page, an episode to its series and a track to its album', () => {
  expect([searchPath('  '), searchPath('a & b ')]).toEqual(['/search', '/search?q=a+%26+b+'])
  const item = { id: 'x', name: 'X' }
  expect([
    hitPath({ ...item, kind: 'episode', series_id: 's' }),
    hitPath({ ...item, kind: 'track', album_id: 'a' }),
    hitPath({ ...item, kind: 'film' }),
  ]).toEqual(['/series/s', '/album/a', '/film/x'])
})
