/*
 * Takes an orvan update through the administration's requests while moving the household's clock
 * by hand. `startUpdate` shortens the drain limit and applies the update; each test then sets its
 * conditions before the clock moves, so the run is still planned at that point.
 */
import { expect, test } from 'vitest'
import { openHousehold } from '../../testing.ts'

const device = { video_codecs: ['h264'], audio_codecs: ['aac'], containers: ['mp4'] }

async function startUpdate() {
  const server = await openHousehold()
  const ask = await server.anna()
  await ask('PUT', '/admin/updates/settings', {
    ...(await ask('GET', '/admin/updates')).body.settings,
    drain_minutes: 5,
  })
  // Gives the error code alone, so `undefined` means the action was accepted. All actions share
  // one body.
  const act = async (action: string) =>
    (await ask('POST', `/admin/updates/${action}`, { service: 'orvan', version: '1.0.0' })).body.code
  async function after(seconds: number) {
    server.household.advance(seconds)
    return (await ask('GET', '/admin/updates')).body
  }
  await act('apply')
  return { ...server, ask, act, after }
}

test('an update waits for what plays, asks after the limit, and leaves a backup and a new version', async () => {
  const { ask, act, after } = await startUpdate()
  await ask('POST', `/profiles/${(await ask('GET', '/profiles')).body.items[0].id}/select`, {})
  // A playing stream is what holds the run in draining.
  expect((await ask('POST', '/playback/metropolis/start', { device })).status).toBe(200)
  // No time has passed, so the run has not reached draining and cannot be told to proceed.
  expect([await act('apply'), await act('proceed')]).toEqual(['update_running', 'update_not_draining'])
  expect((await after(60)).current_run).toMatchObject({ state: 'draining', admin_asked: false })
  expect((await ask('GET', '/meta')).body.updating).toBe(true)
  // 360 seconds in all, past the five minutes set above.
  expect((await after(300)).current_run.admin_asked).toBe(true)

  await act('proceed')
  // Three seconds cover at least one two-second step, enough to leave draining.
  await after(3)
  expect(await act('cancel')).toBe('update_not_cancelable')
  expect((await after(60)).history[0]).toMatchObject({ state: 'done', services: ['orvan', 'rendvik'] })
  expect((await ask('GET', '/meta')).body).toMatchObject({ version: '1.0.0', updating: false })
  // The backup carries the old version because it is taken before anything is installed.
  expect((await ask('GET', '/admin/backups')).body.items[0]).toMatchObject({
    kind: 'pre_update',
    orvan_version: '0.1.0',
  })
})

test.each([
  [{ download: 'not_found' }, { state: 'failed', download: { attempt: 3, retrying: false } }],
  [{ unhealthy: true }, { state: 'rolled_back' }],
] as const)('with %o the version stays', async (mishap, ending) => {
  const { control, household, after } = await startUpdate()
  // Set after applying, which works because the runner reads mishaps at each step.
  control.failUpdates(mishap)
  expect((await after(60)).history[0]).toMatchObject(ending)
  // `updating` must be reset on a bad ending too, or the server would go on reporting an update.
  expect(household.settings).toMatchObject({ version: '0.1.0', updating: false })
})
