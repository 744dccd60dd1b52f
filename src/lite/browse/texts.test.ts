/*
 * Compares the Russian texts of the light front end with their counterparts in the full one, found
 * by rewriting the prefix of each key.
 */
import { expect, test } from 'vitest'
import browse from '#catalogues/browse/ru.json'
import discover from '#catalogues/discover/ru.json'
import home from '#catalogues/home/ru.json'
import { texts } from './texts.ts'

test('one thing has one name in both front ends, also in Russian', () => {
  const full: Record<string, string> = { ...browse, ...discover, ...home }
  const namesakes = Object.entries(texts.ru).flatMap(([key, text]) => {
    const name = key
      .replace('litebrowse.request.', 'requests.state.')
      .replace('litebrowse.library.filter.', 'browse.chip.')
      .replace('litebrowse.', 'home.')
    // A row without the name of what was watched needs words of its own.
    return full[name] === undefined || name === 'home.row.because' ? [] : [[key, text, full[name]]]
  })
  // If a prefix changed, few or no pairs would be found, and the comparison below would pass
  // without comparing anything.
  expect(namesakes.length).toBeGreaterThan(15)
  expect(namesakes.filter(([, lite, own]) => lite !== own)).toEqual([])
})
