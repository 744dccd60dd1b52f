/*
 * Changes administration settings by request and checks what follows elsewhere: at sign-in, on the
 * sign-in page, in a member's links and in the inbox. Each test opens a household of its own and
 * acts through the request functions it hands out.
 */
import { expect, test } from 'vitest'
import { openHousehold } from '../testing.ts'

test('saved limits turn people away in the administrator’s words, and 0 turns nobody away', async () => {
  const { anna, browser } = await openHousehold()
  const ask = await anna()
  const { values } = (await ask('GET', '/admin/limits')).body
  const messages = { devices_per_account: { ru: 'Хватит {limit}.' } }
  // Saves the limit, then signs in from a new browser. `ask` already acts for Anna, so with a
  // limit of 1 this browser is one too many.
  async function signInAt(devices_per_account: number) {
    await ask('PUT', '/admin/limits', { values: { ...values, devices_per_account }, messages })
    return browser()('POST', '/auth/password/login', { email: 'anna@orvan.test', password: 'harbour lights' })
  }
  // The text arrives with `{limit}` still in it; the number travels beside it in `params`.
  expect((await signInAt(1)).body).toMatchObject({
    code: 'device_limit',
    params: { limit: 1, message_ru: 'Хватит {limit}.' },
  })
  expect((await signInAt(0)).status).toBe(200)
})

test('the sign-in page offers exactly the enabled providers, and no secret comes back', async () => {
  const ask = await (await openHousehold()).anna()
  const club = { display_name: 'Club', issuer_url: 'https://club.test', client_id: 'a', enabled: true }
  await ask('POST', '/admin/oidc-providers', { id: 'club', client_secret: 'hush', ...club })
  // `lantern` is there from the start. Disabling it shows that the list leaves out what is
  // switched off.
  await ask('PUT', '/admin/oidc-providers/lantern', { ...club, enabled: false })
  const { items } = (await ask('GET', '/auth/oidc/providers')).body
  expect(items.map(({ id }: { id: string }) => id)).toEqual(['google', 'club'])
  // One pattern covers two rules: the secret sent above is not echoed, and Google is not listed
  // among these providers.
  expect(JSON.stringify((await ask('GET', '/admin/oidc-providers')).body)).not.toMatch(/hush|google/)
})

test('guest settings decide who may share, and an administrator revokes a link for its owner too', async () => {
  const { anna, daniel } = await openHousehold()
  const [admin, member] = [await anna(), await daniel()]
  const settings = (await admin('GET', '/admin/guest/settings')).body
  // Starts from the settings read at the beginning each time, so the change of one call is undone
  // by the next.
  async function shareAt(change: object) {
    await admin('PUT', '/admin/guest/settings', { ...settings, members_may_share: true, ...change })
    const wanted = { kind: 'title', ref: 'metropolis', expires_in_days: 7, watch: true }
    return (await member('POST', '/me/public-links', wanted)).body
  }
  expect((await shareAt({ enabled: false })).code).toBe('guest_off')
  // The link asks for 7 days, more than the single day allowed here.
  expect((await shareAt({ max_lifetime_days: 1 })).code).toBe('invalid')
  const { id } = await shareAt({})
  expect((await admin('GET', '/admin/guest/links')).body.links).toContainEqual(
    expect.objectContaining({ id, title: 'Metropolis' }),
  )
  // Removed by the administrator, then looked for in the member's own list.
  await admin('DELETE', `/admin/guest/links/${id}`)
  expect((await member('GET', '/me/public-links')).body.links).not.toContainEqual(expect.objectContaining({ id }))
})

test('country lookup keeps a key for its own account only, and alerts only while it is on', async () => {
  const { anna, control, household } = await openHousehold()
  const ask = await anna()
  const put = async (body: object) =>
    (await ask('PUT', '/admin/geoip', { enabled: true, provider: 'maxmind', ...body })).body
  // The key `expired` stands for one that the provider turns down, with the status passed on in
  // `params`.
  expect(await put({ account_id: '1', license_key: 'expired' })).toMatchObject({ params: { status: 401 } })
  expect(JSON.stringify(await put({ account_id: '1', license_key: 'hush' }))).not.toContain('hush')
  // Without a key in the body the saved one serves account 1 again, while account 2 is refused in
  // the next step.
  expect((await put({ account_id: '1' })).license_key_set).toBe(true)
  expect((await put({ account_id: '2' })).code).toBe('validation_failed')
  // This sign-in comes while the lookup is on and the NZ one after it is switched off, so the
  // order of these calls matters.
  control.signInFrom({ email: 'anna@orvan.test', country: 'IS' })
  // Changing the provider drops the key that was saved for the other.
  expect((await put({ provider: 'dbip', enabled: false })).license_key_set).toBe(false)
  control.signInFrom({ email: 'anna@orvan.test', country: 'NZ' })
  const [newest] = [...household.accounts.values()].map((account) => household.notifier.inboxOf(account).items[0])
  // Had the second sign-in raised an alert, the newest item would say NZ.
  expect(newest?.payload).toEqual({ country: 'IS' })
})
