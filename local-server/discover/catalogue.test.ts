/*
 * Checks the discover routes as a signed-in person sees them: browsing by year, genre and studio,
 * the loss of the catalogue's source, and the people behind the titles. Several tests look for
 * cases that the sample data must contain, so a change to its word tables can make them fail.
 */
import { expect, test } from 'vitest'
import type { CatalogueCard, PersonCredit } from '#discover/records.ts'
import { words } from '../library/titles/tables.ts'
import { openHousehold } from '../testing.ts'

/**
 * Selects the first profile and hands back the house as well, for the test that disconnects the
 * source.
 */
async function open() {
  const house = await openHousehold()
  const anna = await house.anna()
  await anna('POST', `/profiles/${(await anna('GET', '/profiles')).body.items[0].id}/select`, {})
  return { house, get: (path: string) => anna('GET', path) }
}

test('a year without titles is an empty page; an unknown genre or studio is none', async () => {
  const { get } = await open()
  const browse = (axis: string, key: string) => get(`/discover/browse?axis=${axis}&kind=series&key=${key}&sort=popular`)
  // A well-formed year is valid even when nothing came out in it, so it answers with a page and
  // its label.
  expect((await browse('year', '1951')).body).toEqual({ items: [], label: '1951', kinds: ['film', 'series'] })
  for (const axis of ['year', 'genre', 'studio']) expect((await browse(axis, '999')).status).toBe(404)
  expect((await get('/discover/studio/tmdb:studio:Nobody')).status).toBe(404)
  const { genres } = (await get('/discover/genres')).body
  // At least one genre has to be offered for films alone.
  expect(genres).toContainEqual(expect.objectContaining({ kinds: ['film'] }))
})

test('without a source there are no films and series, but music goes on', async () => {
  const { house, get } = await open()
  const { items } = (await get('/discover/find?kind=film')).body
  // Film refs end in digits only, so the library's own ids must not show through.
  expect(items.filter(({ ref }: CatalogueCard) => !/^tmdb:film:\d+$/.test(ref))).toEqual([])
  house.control.connectCatalogue(false)
  expect((await get('/discover?kind=film')).body.available).toBe(false)
  // Searching is refused outright, while the start page still answers and says that the source
  // isn't available.
  expect((await get('/discover/find?kind=film')).status).toBe(404)
  expect((await get('/discover/music/find?genre=metal')).body.total).toBeGreaterThan(0)
})

test('among the people are a long life story, one that has ended, and two roles in one title', async () => {
  const { get } = await open()
  // A person's ref ends in the plain name, so the refs can be built from the word tables.
  const people = await Promise.all(
    [...words('women'), ...words('men')].map(async (name) => (await get(`/discover/person/tmdb:person:${name}`)).body),
  )
  // Fewer different titles than credits means that one title appears twice.
  const twice = (credits: PersonCredit[] = []) => new Set(credits.map(({ title }) => title.ref)).size < credits.length
  expect(people.some(({ biography }) => biography?.length > 300)).toBe(true)
  expect(people.some(({ deathday }) => deathday)).toBe(true)
  expect(people.some(({ credits }) => twice(credits))).toBe(true)
})
