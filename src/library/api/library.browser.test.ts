/*
 * Tests the library's requests and the cache of libraries against prepared answers, counting what
 * was sent to tell a cached result from a new request. The last test does the same for marks kept
 * by the social feature.
 */
import { expect, test } from 'vitest'
import { bumpScope } from '#core/app/scope.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { socialApi } from '#social/api.ts'
import { createLibraryApi, listLibraries } from './library.ts'

test('the letter places the first page only, and lists are sent as lists', async () => {
  const page = { items: [], total: 0 }
  const sent = answerApi({
    'GET /libraries/l/items?genre=Crime%2C%20true&genre=Drama&letter=K&limit=60': page,
    'GET /libraries/l/items?genre=Crime%2C%20true&genre=Drama&cursor=c&limit=60': page,
    'GET /libraries/l/items?ref=tmdb%3Afilm%3A1&limit=1': page,
  })
  // The comma belongs to the name of the genre, so genres go out as repeated parameters and not as
  // one joined value.
  const query = { genre: ['Crime, true', 'Drama'], letter: 'K' }
  await createLibraryApi().items('l', query)
  // With a cursor the letter is left out of the address.
  await createLibraryApi().items('l', query, 'c')
  await createLibraryApi().byRef('l', 'tmdb:film:1')
  expect(sent).toHaveLength(3)
})

test('the libraries are asked for once per profile, and again after a failure', async () => {
  let answer: unknown = refusal(500, 'internal')
  const sent = answerApi({ 'GET /libraries': () => answer })
  await expect(listLibraries()).rejects.toThrow()

  answer = { items: [{ id: 'a', name: '', kind: 'movies' }] }
  // Both calls share one promise, so together with the failed request only two were sent.
  const [one, two] = await Promise.all([listLibraries(), listLibraries()])
  expect(one).toBe(two)
  expect(sent).toHaveLength(2)

  // An older answer that fails late takes nothing from the newer one.
  answer = refusal(500, 'internal')
  const failing = listLibraries(true)
  answer = { items: [] }
  const fresh = listLibraries(true)
  await Promise.allSettled([failing, fresh])
  await listLibraries()
  // The two forced calls make requests three and four; the plain call after them gets the cached
  // promise.
  expect(sent).toHaveLength(4)

  // The cache is kept under the scope's key, so a new scope asks again without force.
  bumpScope()
  await listLibraries()
  expect(sent).toHaveLength(5)
})

test('a missing mark is an answer, a refusal is not', async () => {
  const sent = answerApi({
    'GET /me/favourites/a': undefined,
    'GET /me/watchlist/a': () => refusal(500, 'internal'),
    'POST /recommend': { sent: 1 },
  })
  // No answer is prepared for b, which reads as not marked.
  expect([await socialApi().favourite('a'), await socialApi().favourite('b')]).toEqual([true, false])
  await expect(socialApi().watched('a')).rejects.toThrow()
  await socialApi().recommend('a', ['p'], '')
  expect(sent.at(-1)?.body).toEqual({ item_id: 'a', to: ['p'] })
})
