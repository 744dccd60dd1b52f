/*
 * Checks what people share with each other through the API: marks, recommendations, lists, what
 * friends watch and public links. `anna` and `daniel` are signed in once and use one household in
 * nearly all tests, so what a test leaves behind is still there for the next. Expectations
 * therefore look at items that the test made or cleared itself, or compare before and after. The
 * last test opens its own household, so choosing a kids profile there does not touch the shared
 * sign-in.
 */
import { beforeAll, expect, test } from 'vitest'
import { type Ask, openHousehold } from '../testing.ts'

let anna: Ask
let daniel: Ask
beforeAll(async () => {
  const house = await openHousehold()
  const choose = async (ask: Ask) => {
    await ask('POST', `/profiles/${(await ask('GET', '/profiles')).body.items[0].id}/select`, {})
    return ask
  }
  anna = await choose(await house.anna())
  daniel = await choose(await house.daniel())
})

test.each(['watchlist', 'favourites'])('a mark on the %s is there until it is taken away', async (list) => {
  const path = `/me/${list}/metropolis`
  // Clears a mark that the sample data may hold, so that the first GET below surely finds none.
  await anna('DELETE', path)
  const answers = []
  // The requests must run one after another, since each status depends on the one before: absent,
  // set, present, removed, absent again.
  for (const method of ['GET', 'PUT', 'GET', 'DELETE', 'GET']) answers.push((await anna(method, path)).status)
  expect(answers).toEqual([404, 204, 204, 204, 404])
  expect((await anna('PUT', `/me/${list}/no-such-title`)).status).toBe(404)
})

test('recommendations arrive, come in pages, and can be dismissed', async () => {
  const { profiles } = (await anna('GET', '/me/recommend/recipients')).body
  const to = profiles
    .filter(({ name }: { name: string }) => name === 'Daniel')
    .map((each: { profile_id: string }) => each.profile_id)
  // Sent in turn, so that the note with the highest number is the newest. `sent: 1` also confirms
  // that the filter by name found exactly one profile.
  for (let i = 0; i < 30; i++) {
    expect((await anna('POST', '/recommend', { item_id: 'metropolis', to, note: `No. ${i}` })).body).toEqual({
      sent: 1,
    })
  }
  const first = (await daniel('GET', '/me/recommendations?limit=30')).body
  expect(first.items).toHaveLength(30)
  expect(first.items[0]).toMatchObject({ note: 'No. 29', from: { name: 'Anna' }, item: { id: 'metropolis' } })
  // The 30 just sent fill the first page, newest first, so what follows was there before this
  // test. The missing cursor marks the last page.
  const rest = (await daniel('GET', `/me/recommendations?limit=30&cursor=${first.next_cursor}`)).body
  expect(rest.items.length).toBeGreaterThan(0)
  expect(rest.next_cursor).toBeUndefined()
  await daniel('DELETE', `/me/recommendations/${first.items[0].id}`)
  // With `No. 29` dismissed, the one sent just before it moves to the top.
  expect((await daniel('GET', '/me/recommendations?limit=30')).body.items[0].note).toBe('No. 28')
  expect((await anna('POST', '/recommend', { item_id: 'metropolis', to, note: 'x'.repeat(281) })).status).toBe(422)
})

test('a list keeps its order, and friends see it only when it is shared', async () => {
  const { id } = (await anna('POST', '/me/lists', { title: ' Night shift ', visibility: 'private' })).body
  // Added one by one, because parallel requests could arrive in any order.
  for (const item of ['metropolis', 'nosferatu', 'the-general']) await anna('PUT', `/lists/${id}/items/${item}`)
  await anna('PUT', `/lists/${id}/order`, { item_ids: ['the-general', 'metropolis', 'nosferatu'] })
  // Taking out the middle of the three must leave the other two in the order just set,
  // `the-general` before `nosferatu`.
  await anna('DELETE', `/lists/${id}/items/metropolis`)
  const { list, items } = (await anna('GET', `/lists/${id}`)).body
  expect(list).toMatchObject({ title: 'Night shift', item_count: 2 })
  expect(items.map(({ item }: { item: { id: string } }) => item.id)).toEqual(['the-general', 'nosferatu'])

  // A private list answers a friend as if it did not exist. Once shared it can be read, but
  // changing it still gives 404.
  expect((await daniel('GET', `/lists/${id}`)).status).toBe(404)
  await anna('PATCH', `/lists/${id}`, { visibility: 'users' })
  expect((await daniel('GET', `/lists/${id}`)).body.list.owner).toEqual({ name: 'Anna' })
  expect((await daniel('PATCH', `/lists/${id}`, { title: 'Mine' })).status).toBe(404)
  // The title is trimmed, as ` Night shift ` showed, so a single space leaves nothing to name the
  // list by.
  expect((await anna('POST', '/me/lists', { title: ' ', visibility: 'private' })).status).toBe(422)
})

test('what is watched privately is not shown to friends', async () => {
  const watching = async () =>
    (await anna('GET', '/me/friends?limit=50')).body.watching.map(
      ({ friend }: { friend: { name: string } }) => friend.name,
    )
  // Looking before the change as well proves that marking the title private is what takes the
  // friend off the list.
  expect(await watching()).toContain('Daniel')
  await daniel('PUT', '/me/private/nosferatu')
  expect(await watching()).not.toContain('Daniel')
})

test('a public link is its owner’s until it is revoked, and only administrators let guests watch', async () => {
  const wanted = { kind: 'title', ref: 'metropolis', expires_in_days: 7 }
  const { body: link } = await daniel('POST', '/me/public-links', wanted)
  expect(link).toMatchObject({ kind: 'title', ref: 'metropolis' })
  expect((await daniel('POST', '/me/public-links', { ...wanted, watch: true })).body.code).toBe('guest_admin_only')
  expect((await anna('POST', '/me/public-links', { ...wanted, watch: true, pin: '1234' })).status).toBe(422)
  // Being an administrator does not help here: the link of somebody else is not found.
  expect((await anna('DELETE', `/me/public-links/${link.id}`)).status).toBe(404)
  await daniel('DELETE', `/me/public-links/${link.id}`)
  expect((await daniel('GET', '/me/public-links')).body.links).toEqual([])
})

test('a list and its link move together, and nobody links the list of another', async () => {
  const { id } = (await anna('POST', '/me/lists', { title: 'Linked', visibility: 'private' })).body
  const wanted = { kind: 'list', ref: id, expires_in_days: 7 }
  // A deleted list has no `list` in its answer, so the visibility becomes undefined instead of
  // throwing. Links are counted by `ref`, so those to other things do not matter.
  const state = async () => [
    (await anna('GET', `/lists/${id}`)).body.list?.visibility,
    (await anna('GET', '/me/public-links')).body.links.filter(({ ref }: { ref: string }) => ref === id).length,
  ]
  expect((await daniel('POST', '/me/public-links', wanted)).status).toBe(404)

  const { body: link } = await anna('POST', '/me/public-links', wanted)
  // Making the link turns the private list public, and removing the link makes it private again.
  expect(await state()).toEqual(['public', 1])
  await anna('DELETE', `/me/public-links/${link.id}`)
  expect(await state()).toEqual(['private', 0])
  await anna('POST', '/me/public-links', wanted)
  await anna('PATCH', `/lists/${id}`, { visibility: 'users' })
  // It works from the other side too: setting another visibility removes the link, and so does
  // deleting the list further down.
  expect(await state()).toEqual(['users', 0])
  await anna('POST', '/me/public-links', wanted)
  await anna('DELETE', `/lists/${id}`)
  expect(await state()).toEqual([undefined, 0])
})

test('a kids profile makes no link', async () => {
  const child = await (await openHousehold()).daniel()
  const { id } = (await child('GET', '/profiles')).body.items.find(({ kids }: { kids: boolean }) => kids)
  await child('POST', `/profiles/${id}/select`, {})
  // Taken from the watchlist of the chosen profile itself, so that the refusal is about the kind
  // of profile and not about a title it cannot find.
  const ref = (await child('GET', '/me/watchlist?limit=1')).body.items[0].item.id
  const { body } = await child('POST', '/me/public-links', { kind: 'title', ref, expires_in_days: 7 })
  expect(body.code).toBe('kids_restricted')
})
