/*
 * Tests requests end to end through the routes of a household opened for each test. Requests are
 * held from the start, so none moves on by timer and the states change just when a test approves,
 * declines or lets a title arrive. Anna can decide on requests, while Daniel needs approval and
 * has a quota, which lets the tests cover both sides. The tests lean on the household's sample
 * titles, profiles and requests.
 */
import { expect, test } from 'vitest'
import type { CatalogueTitle } from '#discover/records.ts'
import type { LibraryItemsPage } from '#library/records.ts'
import { type Ask, openHousehold } from '../testing.ts'

async function open() {
  const house = await openHousehold()
  // Selects a profile for the signed-in account and hands back the same caller, now acting as that
  // profile.
  const choose = async (ask: Ask, index: number) => {
    const { body } = await ask('GET', '/profiles')
    await ask('POST', `/profiles/${body.items[index].id}/select`, {})
    return ask
  }
  const anna = await choose(await house.anna(), 0)
  /** What the hub tells a page of an account. */
  const listen = (email: string) => {
    const heard: { type: string; data?: object }[] = []
    const account = house.household.accountByEmail(email)
    // The account must have signed in before this, since the listener joins its first session.
    // Daniel signs in only when a test calls daniel().
    const session = account && house.household.sessions.of(account.id)[0]
    if (!session) throw new Error('not signed in')
    // Stands in for a socket: each text the hub sends is parsed and kept in order.
    house.household.hub.join(session, { send: (text) => heard.push(JSON.parse(text)), close: () => {} })
    return heard
  }
  house.control.holdRequests(true)
  return { house, anna, listen, daniel: async () => choose(await house.daniel(), 0) }
}

/**
 * Looks a title up by its catalogue reference, which works both while it is requested and after it
 * has arrived under an id of its own.
 */
const byRef = async (ask: Ask, library: string, ref: string): Promise<LibraryItemsPage> =>
  (await ask('GET', `/libraries/${library}/items?ref=${encodeURIComponent(ref)}&limit=1`)).body

test('a requested title stands among the films, arrives, and the pages are told', async () => {
  const { house, anna, listen } = await open()
  const heard = listen('anna@orvan.test')
  const { body } = await anna('GET', '/discover/find?kind=film&q=from')
  // Takes a card that is neither owned nor asked for; otherwise the request would be refused as a
  // conflict.
  const { ref, name } = body.items.find((card: CatalogueTitle) => !card.in_library && !card.request)
  const made = await anna('POST', '/requests', { ref, uhd: false })
  // Anna's request needs no approval, and because requests are held it is still "approved" when
  // looked at.
  expect(made.body).toMatchObject({ ref, state: 'approved', can_cancel: true })
  expect((await anna('POST', '/requests', { ref, uhd: false })).body.code).toBe('already_requested')

  const [waiting] = (await byRef(anna, 'films', ref)).items
  expect(waiting).toMatchObject({ name, catalog_ref: ref, request: { status: 'approved' } })
  const requested = await anna('GET', '/libraries/films/items?filter=requested&limit=60')
  expect(requested.body.requested_count).toBe(requested.body.total)

  house.control.arrive(ref)
  const [arrived] = (await byRef(anna, 'films', ref)).items
  expect(arrived).toMatchObject({ name, kind: 'film' })
  // Once arrived, the title is an ordinary library item that no longer carries a request.
  expect(arrived?.request).toBeUndefined()
  expect((await anna('GET', `/items/${arrived?.id}`)).status).toBe(200)
  // The arrived title still counts under the requested filter, so the total stays the same.
  expect((await anna('GET', '/libraries/films/items?filter=requested&limit=60')).body.total).toBe(requested.body.total)
  expect(heard.map(({ type }) => type)).toEqual(
    expect.arrayContaining(['request.update', 'library.requests_changed', 'library.index_changed']),
  )
  // The update of the request comes last, after the library has changed, so a page that reacts to
  // it finds the title there.
  expect(heard.at(-1)?.data).toMatchObject({ ref, state: 'available' })
})

test('an available title stays among the requested ones until it is indexed', async () => {
  const { house, anna } = await open()
  // Relies on the first of Anna's sample requests being an unfinished film, as arrive passes over
  // requests that have ended.
  const { ref } = (await anna('GET', '/requests?scope=mine')).body.items[0]
  house.control.holdIndexing(true)
  house.control.arrive(ref)
  expect((await byRef(anna, 'films', ref)).items[0]?.request?.status).toBe('available')
  house.control.holdIndexing(false)
  // One item without a request shows that the title is now in the library and not listed twice.
  expect((await byRef(anna, 'films', ref)).items.map(({ request }) => request)).toEqual([undefined])
})

test('a missing season is requested and joins its series', async () => {
  const { house, anna } = await open()
  const title = async (): Promise<CatalogueTitle> => (await anna('GET', '/discover/library/harbour-watch')).body
  const { ref, missing_seasons } = await title()
  // Seasons 3 and 4 are missing; asking for 3 alone must leave 4 missing after the arrival.
  expect(missing_seasons).toEqual([3, 4])
  await anna('POST', '/requests', { ref, uhd: false, seasons: [3] })
  expect((await title()).season_requests).toMatchObject({ 3: { status: 'approved' } })
  house.control.arrive(ref)
  expect((await title()).missing_seasons).toEqual([4])
  expect((await anna('GET', '/items/harbour-watch-s3/children')).body.items).toHaveLength(6)
})

test('a member waits for approval, has a quota, and children may not ask', async () => {
  const { house, anna, daniel } = await open()
  const ask = await daniel()
  const free = async () => {
    const { body } = await ask('GET', '/discover/find?kind=film&q=from')
    return body.items.filter((card: CatalogueTitle) => !card.in_library && !card.request)
  }
  const [first, second] = await free()
  const { body } = await ask('POST', '/requests', { ref: first.ref, uhd: false })
  expect(body).toMatchObject({ state: 'requested', can_decide: false })
  // Someone who may not decide gets 404, the same answer as for an id that does not exist.
  expect((await ask('POST', `/requests/${body.id}/approve`)).status).toBe(404)
  // A blank reason is refused before the request is touched, so the next decline still finds it
  // pending.
  expect((await anna('POST', `/requests/${body.id}/decline`, { reason: ' ' })).status).toBe(422)
  expect((await anna('POST', `/requests/${body.id}/decline`, { reason: 'Too loud' })).body.state).toBe('declined')
  expect((await anna('POST', `/requests/${body.id}/approve`)).body.code).toBe('request_not_pending')

  // Asking again is allowed, and the title still stands in the library once.
  await ask('POST', '/requests', { ref: first.ref, uhd: false })
  const listed = (await ask('GET', '/libraries/films/items?filter=requested&limit=60')).body.items
  expect(listed.filter((item: { catalog_ref?: string }) => item.catalog_ref === first.ref)).toHaveLength(1)

  const { films } = (await ask('GET', '/requests/access')).body
  const [account] = [house.household.accountByEmail('daniel@orvan.test')]
  // Sets the limit to what is already used, so the very next request is one too many. At least two
  // count by now, as the declined one still does.
  if (account?.share) account.share.requests.films.quota_per_month = films.quota.used
  expect((await ask('POST', '/requests', { ref: second.ref, uhd: false })).body).toMatchObject({
    code: 'request_quota_exceeded',
    params: { limit: films.quota.used },
  })

  const profiles = (await ask('GET', '/profiles')).body.items
  const child = profiles.find(({ kids }: { kids: boolean }) => kids)
  await ask('POST', `/profiles/${child.id}/select`, {})
  const seen = (await ask('GET', '/discover/find?kind=film')).body.items
  // The card may already be requested: the check for children comes before those for duplicates
  // and quota.
  const wish = seen.find((card: CatalogueTitle) => !card.in_library)
  expect((await ask('POST', '/requests', { ref: wish.ref, uhd: false })).body.code).toBe('kids_cannot_request')
})

test('the next page of approvals skips nothing when this one has been decided', async () => {
  const { anna } = await open()
  const waiting = async (more = '') => (await anna('GET', `/requests?scope=all&state=requested${more}`)).body
  const [first, ...rest] = (await waiting()).items
  const { next_cursor } = await waiting('&limit=1')
  // Approving takes the first request out of the filtered list, although the cursor was made while
  // it stood there. The next page must still begin right after it.
  await anna('POST', `/requests/${first.id}/approve`)
  expect((await waiting(`&cursor=${next_cursor}`)).items).toEqual(rest)
})
