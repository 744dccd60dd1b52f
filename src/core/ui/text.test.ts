/*
 * Checks the text helpers with plain values in and exact strings out. Many of the cases are
 * missing, zero or unknown values, where the answer is empty, undefined or the input itself.
 */
import { expect, test } from 'vitest'
import { channelLayout, initialLetter, itemPath, languageName, playPath, yearSpan } from './text.ts'

test('only items with a page of their own have a path', () => {
  const path = (kind: string) => itemPath({ kind, id: 'a/b' })
  expect(playPath('a/b')).toBe('/play/a%2Fb')
  // 'constructor' is a name that every plain object inherits, so a bare lookup in the table would
  // find a function there instead of nothing.
  expect(['film', 'collection', 'episode', 'constructor'].map(path)).toEqual([
    '/film/a%2Fb',
    '/collections/a%2Fb',
    undefined,
    undefined,
  ])
})

test('years, channels and initials are written short, and leave out what is not known', () => {
  expect([{}, { year: 1994 }, { year: 1994, end_year: 1994 }, { year: 1994, end_year: 1999 }].map(yearSpan)).toEqual([
    '',
    '1994',
    '1994',
    '1994–1999',
  ])
  expect([undefined, 0, 1, 2, 6, 8].map(channelLayout)).toEqual(['', '', '1.0', '2.0', '5.1', '7.1'])
  expect([' мира', '🦊 fox', '  '].map(initialLetter)).toEqual(['М', '🦊', ''])
})

test('a language is named in the language of the page, an unknown code by itself', () => {
  expect(languageName('de', 'ru')).toBe('немецкий')
  expect(languageName('not a code', 'en')).toBe('not a code')
  expect(languageName('und', 'en')).toBe('')
})
