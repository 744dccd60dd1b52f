/*
 * Drives the notifications through the household's HTTP interface: who is told, what is counted,
 * which channels apply and how pages continue. Each test opens a household of its own, so marks,
 * dismissals and preferences don't leak from one to the next.
 */
import { expect, test } from 'vitest'
import type { NotificationRecord } from '#notifications/records.ts'
import { refOf } from '../discover/catalogue.ts'
import { sampleTitles } from '../library/library.ts'
import { type Ask, openHousehold } from '../testing.ts'

const listOf = async (ask: Ask): Promise<NotificationRecord[]> => (await ask('GET', '/me/notifications')).body.items
/**
 * The list is newest first, so the first entry is the latest delivery.
 */
const newest = async (ask: Ask) => (await listOf(ask))[0]

test('a request tells those who decide, and their decision tells who asked', async () => {
  const house = await openHousehold()
  const [anna, olga] = [await house.anna(), await house.signedIn('olga@orvan.test', 'пароль12')]
  const wanted = sampleTitles().elsewhere.findLast(({ item, age }) => item.kind === 'film' && age < 16)
  const { body } = await olga('POST', '/requests', { ref: wanted && refOf(wanted) })
  const title = wanted?.item.name
  // Also shows that this account starts without samples; the exact one-entry list after the
  // decline relies on that.
  expect(await listOf(olga)).toEqual([])
  expect(await newest(anna)).toMatchObject({
    kind: 'request.pending',
    payload: { requester: { name: 'Ольга' }, title },
  })

  await anna('POST', `/requests/${body.id}/decline`, { reason: 'Too long' })
  expect(await listOf(olga)).toMatchObject([{ kind: 'request.declined', payload: { title, reason: 'Too long' } }])
})

test("marks count over all pages, and nobody touches another account's", async () => {
  const house = await openHousehold()
  const [anna, olga] = [await house.anna(), await house.signedIn('olga@orvan.test', 'пароль12')]
  // 60 is more than the default page of 50. The 59 expected below can therefore only come from a
  // count over the whole inbox, and it shows that the two refused calls changed nothing.
  house.control.addNotifications({ email: 'olga@orvan.test', kind: 'request.failed', count: 60 })
  const id = (await newest(olga))?.id
  expect((await anna('DELETE', `/me/notifications/${id}`)).status).toBe(404)
  expect((await anna('POST', '/me/notifications/read', { ids: [id] })).status).toBe(404)
  expect((await olga('POST', '/me/notifications/read', { ids: [id] })).body).toEqual({ unread_count: 59 })
})

test('the chosen channels are obeyed, a child chooses none, and the link below a mail stops only its account’s', async () => {
  const house = await openHousehold()
  const [anna, daniel] = [await house.anna(), await house.daniel()]
  const kind = 'signin.new_country'
  // Two separate calls on purpose: the second names only `email`, and `in_app` has to stay false
  // from the first.
  for (const ask of [anna, daniel]) {
    await ask('PUT', '/me/notifications/prefs', { kinds: [{ kind, in_app: false }] })
    await ask('PUT', '/me/notifications/prefs', { kinds: [{ kind, email: 'immediate' }] })
  }
  const before = await listOf(anna)
  house.household.notify('admins', kind, { country: 'PT' })
  // The list stays the same while a mail still goes out, as the two channels are decided
  // independently. Its token is used next.
  expect(await listOf(anna)).toEqual(before)

  const { token } = house.lastMail('anna@orvan.test') ?? {}
  await house.browser()('POST', '/notifications/unsubscribe', { token })
  // Relies on this kind being the first row of the preferences.
  const rowOf = async (ask: Ask) => (await ask('GET', '/me/notifications/prefs')).body.kinds[0]
  expect(await rowOf(anna)).toMatchObject({ kind, in_app: false, email: 'off' })
  expect(await rowOf(daniel)).toMatchObject({ kind, email: 'immediate' })

  const { items } = (await daniel('GET', '/profiles')).body
  const child = items.find(({ kids }: { kids: boolean }) => kids)
  await daniel('POST', `/profiles/${child.id}/select`, {})
  // With a child's profile selected the same account may no longer change its channels.
  expect((await daniel('PUT', '/me/notifications/prefs', { kinds: [{ kind, email: 'off' }] })).status).toBe(403)
})

test('a time zone that nobody knows and a kind that is for others are refused', async () => {
  const daniel = await (await openHousehold()).daniel()
  // The time zone fails on its own value. The kind exists, but its row is for administrators and
  // so is not among those this account can change.
  for (const body of [{ timezone: 'Mars/Olympus' }, { kinds: [{ kind: 'alert.firing', push: false }] }]) {
    expect((await daniel('PUT', '/me/notifications/prefs', body)).status).toBe(422)
  }
})

test('the next page skips nothing when the last entries of this one were dismissed', async () => {
  const anna = await (await openHousehold()).anna()
  const all = await listOf(anna)
  const { items, next_cursor } = (await anna('GET', '/me/notifications?limit=2')).body
  // Both entries of the first page go, including the one where the cursor was taken; the next page
  // must still begin with the third.
  for (const { id } of items) await anna('DELETE', `/me/notifications/${id}`)
  expect((await anna('GET', `/me/notifications?cursor=${next_cursor}`)).body.items).toEqual(all.slice(2))
  expect(await listOf(anna)).toEqual(all.slice(2))
})
