/*
 * Checks that catalogue keys are picked out of a text by their beginning, not by dots alone.
 */
import { expect, test } from 'vitest'
import { rawKeys } from './inspect.ts'

test('a key is told from names with dots, also where nobody has written its text', () => {
  const text = 'By browse.sort.size: browse.title, Night.Train.1951.mkv at media.example.com, 2.5 GB, home'
  expect(rawKeys(text)).toEqual(['browse.sort.size', 'browse.title'])
})
