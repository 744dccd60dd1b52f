/*
 * Runs the setup requests from a server put back to its unconfigured state, through sign-up, the
 * required steps and completion. The browser that creates the administrator carries on without the
 * token, which is why later calls leave it out.
 */
import { expect, test } from 'vitest'
import { serviceIds } from '#admin/services/tables.ts'
import { openHousehold } from '../../testing.ts'

const admin = { email: 'a@orvan.test', password: 'long enough', display_name: 'A', locale: 'en' }

/**
 * `ask` is a fresh browser, so no session from the household can stand in for the token.
 */
async function unconfigured() {
  const house = await openHousehold()
  const token = { 'X-Setup-Token': house.control.unconfigure() }
  return { ...house, token, ask: house.browser() }
}

test('only the newest token or the administrator may set the server up', async () => {
  const { ask, browser, control, token } = await unconfigured()
  expect((await ask('GET', '/setup', undefined, token)).body.services).toHaveLength(8)
  const renewed = { 'X-Setup-Token': control.renewSetupToken() }
  const stale = await ask('GET', '/setup', undefined, token)
  // An outdated token still gets an answer, but without the services; writing with it is refused.
  expect([stale.status, stale.body.services]).toEqual([200, undefined])
  expect((await ask('POST', '/setup/admin', admin, token)).status).toBe(401)

  await ask('POST', '/setup/admin', admin, renewed)
  expect((await ask('POST', '/setup/admin', admin)).body.code).toBe('admin_exists')
  expect((await browser()('GET', '/setup/hardware')).status).toBe(401)
})

test('it completes once the required steps are saved, and the administration finds them', async () => {
  const { ask, browser, household, token } = await unconfigured()
  await ask('POST', '/setup/admin', admin, token)
  expect((await ask('POST', '/setup/complete')).body.params).toEqual({ steps: 'services, storage' })

  for (const service of serviceIds) await ask('PUT', `/setup/services/${service}`, { mode: 'bundled' })
  await ask('PUT', '/setup/services/radarr', { mode: 'existing', url: 'http://a.lan', api_key: 'very secret' })
  // Saving again without `api_key` must keep the stored key, which the reveal at the end proves.
  await ask('PUT', '/setup/services/radarr', { mode: 'existing', url: 'http://down.lan' })
  await ask('PUT', '/setup/storage', { locations: [], retention: { offline_unused_days: 0 } })
  expect(JSON.stringify((await ask('GET', '/setup')).body)).not.toContain('very secret')
  await ask('POST', '/setup/complete')

  // With eight services the last settles after 7 × 400 + 1500 = 4300 ms, so ten seconds leave none
  // starting.
  household.advance(10)
  const { startup } = (await browser()('GET', '/setup')).body
  expect(startup.filter(({ state }: { state: string }) => state !== 'ready')).toMatchObject([
    { service: 'radarr', state: 'failed' },
  ])
  // Completion ends the token's use, even though it was the newest.
  expect((await ask('GET', '/setup/hardware', undefined, token)).body.code).toBe('setup_completed')
  expect((await ask('POST', '/admin/integrations/radarr/reveal')).body.credential).toBe('very secret')
})
