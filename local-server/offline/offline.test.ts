/*
 * Runs the offline routes against an opened household, as a signed-in member with a profile
 * selected. Each test opens a household of its own and sets the limits, rights and watched marks
 * it needs. Time moves by the household's clock or by dates written into the operations, not by
 * waiting.
 */
import { expect, test } from 'vitest'
import { type Ask, openHousehold } from '../testing.ts'

const SERIES = 'atlas-of-the-deep'
const FILM = 'a-cure-for-echoes'
const rule = { keep: '2', preset: 'phone', wifi_only: false, delete_watched: true }

async function signedIn() {
  const house = await openHousehold()
  const ask = await house.daniel()
  await ask('POST', `/profiles/${(await ask('GET', '/profiles')).body.items[0].id}/select`, {})
  return { ...house, ask }
}

const held = async (ask: Ask, query = ''): Promise<{ item_id: string; job: { state: string } }[]> =>
  (await ask('GET', `/offline/downloads${query}`)).body.items

const sync = async (ask: Ask, ops: object[], inventory?: string[]) =>
  (await ask('POST', '/offline/sync', { sent_at: new Date().toISOString(), ops, inventory })).body

test('a job is queued, prepared and ready, and belongs to one device', async () => {
  const { ask, household, control } = await signedIn()
  control.setOffline({ prepare_ms: 300_000 })
  const states = []
  await ask('POST', '/offline/downloads', { item_id: FILM, preset: 'phone' })
  // The steps add up to 0, 150 and 300 seconds of a 300-second job. Progress is 1 - 1.5 * left /
  // 300, so it is -0.5 (queued), then 0.25 (preparing), and with nothing left the job is ready.
  // Asking again each time must not restart it.
  for (const seconds of [0, 150, 150]) {
    household.advance(seconds)
    await ask('POST', '/offline/downloads', { item_id: FILM, preset: 'phone' })
    states.push((await held(ask)).map(({ job }) => job.state))
  }
  expect(states).toEqual([['queued'], ['preparing'], ['ready']])

  const phone = household.accountByEmail('daniel@orvan.test')?.devices.find(({ kind }) => kind === 'phone')
  expect(await held(ask, `?target_device_id=${phone?.id}`)).toMatchObject([{ item_id: 'nosferatu' }])
  expect((await ask('GET', `/offline/rules?target_device_id=${phone?.id}`)).body.items).toHaveLength(1)
  expect((await ask('GET', '/offline/downloads?target_device_id=nobodys')).status).toBe(404)
})

test('refuses without the right, above the limit and above the free space', async () => {
  const { ask, household, control } = await signedIn()
  const { presets } = (await ask('POST', '/offline/presets', { item_id: FILM, free_bytes: 1 })).body
  expect(presets.map(({ offered }: { offered: boolean }) => offered)).not.toContain(true)

  control.setOffline({ limit: 1 })
  await ask('DELETE', `/items/${SERIES}/watched`)
  // The rule wants two episodes and the limit leaves room for one at most, so it is blocked. What
  // it queued still waits and uses up the limit, which is why the film is refused next.
  expect((await ask('PUT', `/offline/rules/${SERIES}`, rule)).body.rule.blocked).toBe(true)
  expect((await ask('POST', '/offline/downloads', { item_id: FILM, preset: 'phone' })).status).toBe(422)

  Object.assign(household.accountByEmail('daniel@orvan.test')?.share ?? {}, { may_download: false })
  expect((await ask('GET', '/offline/downloads')).status).toBe(403)
})

test('a rule moves on with what was watched, and the sync tells what has to go', async () => {
  const { ask } = await signedIn()
  await ask('DELETE', `/items/${SERIES}/watched`)
  await ask('PUT', `/offline/rules/${SERIES}`, rule)
  const [first, second, third] = [1, 2, 3].map((n) => `${SERIES}-s1e0${n}`) as [string, string, string]
  await sync(ask, [{ id: 'a', kind: 'watched', item_id: first, at: new Date().toISOString() }])
  // The first episode is watched and was queued by the rule, so it goes; the second is already
  // held, and the third is queued to make two again.
  expect((await ask('POST', '/offline/rules/evaluate', {})).body).toEqual({ queued: 1, removed: 1 })
  expect((await held(ask)).map(({ item_id }) => item_id)).toEqual([second, third])
  expect((await sync(ask, [], [first, second])).removed).toEqual([first])
})

test('an operation counts once, and never over a newer one', async () => {
  const { ask } = await signedIn()
  const op = (id: string, position_s: number, ago: number) => ({
    id,
    kind: 'progress',
    item_id: FILM,
    position_s,
    duration_s: 5000,
    at: new Date(Date.now() - ago).toISOString(),
  })
  await sync(ask, [op('a', 700, 60_000)])
  // Operation b happened a minute before the stored a, so 100 loses to 700. The second a is newer
  // but repeats a known id, so its 900 is ignored too.
  const { results } = await sync(ask, [op('b', 100, 120_000), op('a', 900, 0)])
  expect(results).toEqual(['b', 'a'].map((id) => ({ id, state: { item_id: FILM, watched: false, position_s: 700 } })))
})
