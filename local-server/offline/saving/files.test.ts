/*
 * Drives file downloads through the request handlers of a test household: preparation and expiry,
 * the two refusals, what a child may do, and the audit. `signedIn` comes first in each test and
 * gives the two members' request functions plus `start`, which orders a film as it is unless told
 * otherwise. Time and failures are steered by `household.advance` and `control`, not by waiting.
 */
import { expect, test } from 'vitest'
import { openHousehold } from '../../testing.ts'

const FILM = 'a-cure-for-echoes'

async function signedIn() {
  const house = await openHousehold()
  const [daniel, anna] = [await house.daniel(), await house.anna()]
  await daniel('POST', `/profiles/${(await daniel('GET', '/profiles')).body.items[0].id}/select`, {})
  const start = (more: object = {}) => daniel('POST', '/downloads/files', { item_id: FILM, kind: 'original', ...more })
  return { ...house, daniel, anna, start }
}

test('a format is prepared first, announced, and belongs to one account until it expires', async () => {
  const { daniel, anna, start, household, control } = await signedIn()
  control.setFileDownloads({ prepare_ms: 300_000 })
  const { id, state, entries } = (await start({ kind: 'preset', preset: 'tablet' })).body
  expect([state, entries[0].url]).toEqual(['preparing', undefined])
  // 300 seconds cover the 300_000 ms of preparation. `announce` needs `now()` only to reach
  // `ready_at`, not to pass it.
  household.advance(300)
  const read = async () => (await daniel('GET', `/downloads/files/${id}`)).body
  expect(await read()).toMatchObject({ state: 'ready', entries: [{ url: expect.any(String) }] })
  expect((await daniel('GET', '/me/notifications')).body.items[0].payload).toEqual({ download_id: id })
  // Another account gets the same 404 as for an unknown id, so the answer does not tell that the
  // download exists.
  expect((await anna('GET', `/downloads/files/${id}`)).status).toBe(404)

  control.failFile({ id, error: 'source' })
  expect(await read()).toMatchObject({ state: 'failed', entries: [{ error: 'source' }] })
  control.expireFileDownload(id)
  expect((await read()).state).toBe('expired')
})

test('the switch of the server and the right of a member both refuse', async () => {
  const { anna, start, household } = await signedIn()
  await anna('PUT', '/admin/file-downloads/settings', { enabled: false })
  expect([(await start()).status, (await anna('GET', '/meta')).body.features]).toEqual([403, []])
  await anna('PUT', '/admin/file-downloads/settings', { enabled: true })
  expect((await start()).status).toBe(200)
  const account = household.accountByEmail('daniel@orvan.test')
  // The right is taken from the account while the server's switch stays on, so this 403 comes from
  // the member's side of the check.
  if (account?.share) account.share = { ...account.share, may_download_file: false }
  expect((await start()).status).toBe(403)
})

test('a child follows what it saves itself, and neither sees nor removes what the grown-ups have', async () => {
  const { daniel, start } = await signedIn()
  const { id } = (await start({ item_id: FILM })).body
  const { items } = (await daniel('GET', '/profiles')).body
  const child = items.find(({ name }: { name: string }) => name === 'Mia')
  await daniel('POST', `/profiles/${child.id}/select`, {})
  const own = (await start({ item_id: 'a-dog-called-tuesday' })).body.id
  const status = async (method: string, path = '') => (await daniel(method, `/downloads/files${path}`)).status
  expect([await status('GET', `/${own}`), await status('GET', `/${id}`)]).toEqual([200, 404])
  // Both stop at `adultsOnly`, before any lookup, hence 403 here and not the 404 of a single read.
  expect([await status('GET'), await status('DELETE', `/${id}`)]).toEqual([403, 403])
})

test('the audit pages and filters, also what its owner has removed', async () => {
  const { daniel, anna, start } = await signedIn()
  const { id, created_at } = (await start()).body
  await daniel('DELETE', `/downloads/files/${id}`)
  const search = async (query: string) => (await anna('GET', `/admin/file-downloads?${query}`)).body
  // The seed asks for 34 + 7 + 3 downloads, enough to leave a second page after 40.
  expect((await search('limit=40')).next_cursor).toBeDefined()
  expect((await search(`since=${created_at}&title=CURE&kind=original`)).items).toMatchObject([{ id }])
  // A span that starts and ends at the moment of the download is empty, although `since` alone
  // finds it.
  expect((await search(`since=${created_at}&until=${created_at}`)).items).toEqual([])
  expect((await search(`since=${created_at}&account_id=somebody`)).items).toEqual([])
})
