/*
 * Checks that a well-formed key ends up in the embed address and that five malformed ones give
 * undefined.
 */
import { expect, test } from 'vitest'
import { trailerEmbedUrl } from './trailer.ts'

test('only a video’s key gets into the address of the player', () => {
  expect(trailerEmbedUrl('dQw4_9-gXcQ')).toMatch(/^https:\/\/[^/]+\/embed\/dQw4_9-gXcQ\?autoplay=1&rel=0$/)
  // Too short, one over the limit of 20, a path, a query and a trailing line break.
  for (const key of ['abc', 'a'.repeat(21), 'abcdef/../x', 'abcdef?x', 'abcdef\n'])
    expect(trailerEmbedUrl(key)).toBeUndefined()
})
