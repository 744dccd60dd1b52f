/*
 * Drives the integration routes as a signed-in admin against a fresh household in each test. The
 * tests cover the reasons a service test can give, the effect of settings on other routes, and the
 * list of custom providers in the overview.
 */
import { expect, test } from 'vitest'
import { openHousehold } from '../../testing.ts'

const AT = '/admin/integrations'

test('every reason of a test can be reached, and what fails is not saved', async () => {
  const ask = await (await openHousehold()).anna()
  // Each key is the first word of a host that samples.ts reacts to. Sonarr's major version is 4,
  // so `new` reports 5.0.2 and comes out as untested.
  const reasons = {
    attic: 'ok',
    silent: 'version_unknown',
    new: 'untested_version',
    old: 'below_min',
    faulty: 'known_bad',
    down: 'unreachable',
    other: 'wrong_service',
    broken: 'failed',
  }
  for (const [host, reason] of Object.entries(reasons)) {
    const { body } = await ask('POST', `${AT}/sonarr/test`, { mode: 'existing', url: `http://${host}.lan` })
    expect(body.reason).toBe(reason)
  }
  // The host `attic` works, so the refusal can come only from the key.
  const wrong = { mode: 'existing', url: 'http://attic.lan', api_key: 'wrong' }
  expect((await ask('POST', `${AT}/sonarr/test`, wrong)).body.reason).toBe('unauthorized')
  expect((await ask('PUT', `${AT}/sonarr`, wrong)).status).toBe(409)
  // Still the address from before the requests above, which shows that neither the tests nor the
  // refused put stored theirs.
  expect((await ask('GET', `${AT}/sonarr/settings`)).body.url).toBe('http://new.lan:8989')
})

test('settings act on the rest of the server', async () => {
  const { anna, control, household } = await openHousehold()
  const ask = await anna()
  await ask('PUT', `${AT}/mail`, { provider: 'none' })
  expect(household.mail.configured).toBe(false)

  await ask('PUT', `${AT}/google`, { enabled: false })
  expect((await ask('GET', '/auth/oidc/providers')).body.items).not.toContainEqual(
    expect.objectContaining({ id: 'google' }),
  )

  // Read before the key is renewed, to have something to compare with.
  const key = (await ask('GET', '/me/push/key')).body
  await ask('POST', `${AT}/web-push/regenerate`)
  expect((await ask('GET', '/me/push/key')).body).not.toEqual(key)

  expect((await ask('PUT', `${AT}/tmdb`, { api_key: '' })).body.catalogue_source).toBe('seerr')
  // Goes through the control because the put route would answer 409 for a host that is down.
  control.setService({ service: 'requests', mode: 'existing', url: 'http://down.lan' })
  expect((await ask('GET', `${AT}/overview`)).body.catalogue_source).toBe('none')
})

test('the overview follows the custom sign-in providers', async () => {
  const ask = await (await openHousehold()).anna()
  const provider = { display_name: 'Harbour', issuer_url: 'https://id.test', client_id: 'a', client_secret: 'b' }
  await ask('POST', '/admin/oidc-providers', { ...provider, id: 'harbour', enabled: false })
  // Removes the provider that is there from the start, so only the new one should remain.
  await ask('DELETE', '/admin/oidc-providers/lantern')
  const { items } = (await ask('GET', `${AT}/overview`)).body
  expect(items.filter(({ id }: { id: string }) => id.startsWith('oidc:'))).toEqual([
    { id: 'oidc:harbour', name: 'Harbour', status: 'disconnected' },
  ])
})
