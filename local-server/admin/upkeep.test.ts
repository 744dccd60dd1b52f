/*
 * These tests drive the admin side of a local household server: cleanup, library exclusions and
 * prepared or grouped versions. Each test gets a new household and signs in as Anna, and the
 * helpers send their requests through that session. Time passes only where a test advances the
 * server's clock, and what was scheduled, copied or scanned is then read back over the same
 * routes. Helpers look up `anna` when they are called, so they go on working after a new sign-in
 * replaces it.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import type { CleanupAction, CleanupCandidate, CleanupScheduleEntry } from '#admin/cleanup/records.ts'
import { cleanupViews } from '#admin/cleanup/views.ts'
import type { VersionsOverview } from '#admin/versions/records.ts'
import { type Ask, openHousehold } from '../testing.ts'

/**
 * Both are assigned again before each test, so no deletion, rule or clock change carries over to
 * the next one.
 */
let house: Awaited<ReturnType<typeof openHousehold>>
let anna: Ask

/**
 * Selects a profile as well as signing in, since the tests act as a person with a profile chosen.
 * It has to run after `house` is set.
 */
async function signIn() {
  anna = await house.anna()
  const profiles: { id: string; name: string }[] = (await anna('GET', '/profiles')).body.items
  await anna('POST', `/profiles/${profiles.find(({ name }) => name === 'Anna')?.id}/select`, {})
}

beforeEach(async () => {
  house = await openHousehold()
  await signIn()
})

/**
 * The clock takes seconds, so 2 days are 172,800. Moving it ages sessions too, which is why a new
 * sign-in follows before the next request.
 */
async function passDays(days: number) {
  house.household.advance(days * 86_400)
  await signIn()
}

const read = async (path: string) => (await anna('GET', path)).body
const exists = async (id: string) => (await anna('GET', `/items/${id}`)).status === 200
const scheduled = async (): Promise<CleanupScheduleEntry[]> => (await read('/admin/cleanup/schedule')).items
/**
 * Takes the first entry, so it relies on the history listing the newest action first.
 */
const latest = async (): Promise<CleanupAction> => (await read('/admin/cleanup/history')).items[0]
const view = async (id: string): Promise<CleanupCandidate[]> => (await read(`/admin/cleanup/views/${id}`)).items
/**
 * The override lets a protected title be scheduled too; the tests here are about days and parts,
 * not protection.
 */
const schedule = (item: object, days: number) =>
  anna('POST', '/admin/cleanup/schedule', { items: [item], override: true, days })
/**
 * `more` is spread last, so a test can replace a single default, such as `{ dry_run: true }` or `{
 * confirm: false }`, and keep the rest of a valid request.
 */
const apply = (item: object, more = {}) =>
  anna('POST', '/admin/cleanup/apply', {
    items: [item],
    override: true,
    action: 'delete',
    confirm: true,
    dry_run: false,
    ...more,
  })

describe('cleanup', () => {
  test('every view has unprotected titles, and counts more than it lists', async () => {
    for (const { id } of cleanupViews) {
      const titles = await view(id)
      // The id is the message of the assertion, so a failure in the loop tells which view was
      // empty.
      expect(titles.length, id).toBeGreaterThan(0)
      expect(titles.filter((title) => title.protected)).toEqual([])
    }
    // The list stops at 50 titles, so its length can't show that protected ones were added. The
    // comparison of `total_count` with and without them does.
    const all = await read('/admin/cleanup/views/never_watched?include_protected=true')
    expect(all.items).toHaveLength(50)
    expect(all.total_count).toBeGreaterThan((await read('/admin/cleanup/views/never_watched')).total_count)
  })

  test('each scheduled part of a series goes on its own day, and nothing else', async () => {
    // Two requests for one series with different days have to end up in a single schedule entry,
    // with each part keeping its own day.
    await schedule({ item_id: 'tiny-planets', leaves: ['tiny-planets-s2e05'] }, 1)
    await schedule({ item_id: 'tiny-planets', seasons: [1] }, 3)
    expect((await scheduled()).filter(({ item_id }) => item_id === 'tiny-planets')).toHaveLength(1)
    const left = () => Promise.all(['s2e05', 's1e01', 's2e01'].map((episode) => exists(`tiny-planets-${episode}`)))
    // Day 2 is past the episode's one day but before the season's three. The second step reaches
    // day 4, when season 1 is gone too, while s2e01, which was never scheduled, remains.
    await passDays(2)
    expect(await left()).toEqual([false, true, true])
    await passDays(2)
    expect(await left()).toEqual([false, false, true])
    // The season itself has to go with its episodes, not stay behind as an empty child.
    expect((await read('/items/tiny-planets/children')).items).not.toContainEqual(
      expect.objectContaining({ season_number: 1 }),
    )
    expect(await latest()).toMatchObject({ trigger: 'schedule', state: 'done' })
  })

  test('a season that is deleted at once is no longer leaving', async () => {
    await schedule({ item_id: 'tiny-planets', seasons: [1] }, 1)
    await schedule({ item_id: 'tiny-planets', seasons: [2] }, 3)
    // Only season 1 is deleted now, so the entry has to survive with season 2 instead of being
    // dropped as a whole.
    await apply({ item_id: 'tiny-planets', seasons: [1] })
    expect((await scheduled()).find(({ item_id }) => item_id === 'tiny-planets')?.seasons).toEqual([2])
  })

  test('keeping a title calls off its deletion and protects it', async () => {
    // The cast to a one-element tuple tells the compiler that a first title exists; an empty view
    // would fail here.
    const [{ item_id }] = (await view('never_watched')) as [CleanupCandidate]
    await schedule({ item_id }, 1)
    await anna('PUT', `/admin/cleanup/keep/${item_id}`)
    // One day more than the deletion was set for, so the title would be gone if keeping it had not
    // called that off.
    await passDays(2)
    expect(await exists(item_id)).toBe(true)
    // Without the override the protection itself answers, and the count is 1 for the one item
    // sent.
    expect((await apply({ item_id }, { override: false })).body).toMatchObject({
      code: 'cleanup_protected',
      params: { count: 1 },
    })
  })

  test('a rule schedules only the finished seasons of unprotected series', async () => {
    // Read before the clock moves, so the schedule is compared with what was finished before the
    // rule ran.
    const unprotected = await view('seasons_finished')
    await passDays(6)
    // Entries without a `rule_id` were not made by a rule and would spoil the comparison.
    const byRule = (await scheduled()).filter(({ rule_id }) => rule_id)
    // Turning both sides into objects keyed by item makes the order of the entries irrelevant, yet
    // an extra or absent series still fails.
    expect(Object.fromEntries(byRule.map(({ item_id, seasons }) => [item_id, seasons]))).toEqual(
      Object.fromEntries(unprotected.map((each) => [each.item_id, each.finished_seasons?.toSorted()])),
    )
  })

  test('a dry run changes nothing, a failed step stops the deletion, and a retry finishes it', async () => {
    const item = { item_id: 'metropolis' }
    expect((await apply(item, { dry_run: true })).body.steps).toContainEqual({ ...item, step: 'arr', state: 'planned' })
    // Looks up the newest action on each call. The first call follows a dry run and must be
    // refused; the second must find the failed deletion.
    const retry = async () => anna('POST', `/admin/cleanup/actions/${(await latest()).id}/retry`)
    expect((await retry()).body.code).toBe('cleanup_not_retriable')

    // The fault has to be set before the deletion starts. It stops the first run only, so the
    // retry gets through.
    house.control.failCleanupStep('arr')
    await apply(item)
    expect(await latest()).toMatchObject({ state: 'failed' })
    expect(await exists('metropolis')).toBe(true)
    const { state, freed_bytes, expected_bytes } = (await retry()).body
    expect([state, freed_bytes]).toEqual(['done', expected_bytes])
    expect(await exists('metropolis')).toBe(false)
  })

  test('a replaced title stays, smaller by what was freed', async () => {
    const size = async () => (await read('/items/metropolis')).file.size_bytes
    const before = await size()
    await apply({ item_id: 'metropolis' }, { action: 'replace', quality_profile_id: 3 })
    // A precision of -1 allows a difference of less than 5 bytes, which leaves room for rounding.
    expect(before - (await size())).toBeCloseTo((await latest()).freed_bytes ?? 0, -1)
    expect(await size()).toBeLessThan(before)
  })

  test('what is not confirmed, or names no season, or no sound day, is refused', async () => {
    const item = { item_id: 'tiny-planets' }
    // One request for each reason: no confirmation, an empty list of seasons, and day counts of 0
    // and 366.
    const answers = await Promise.all([
      apply(item, { confirm: false }),
      apply({ ...item, seasons: [] }),
      schedule(item, 0),
      schedule(item, 366),
    ])
    expect(answers.map(({ status }) => status)).toEqual([422, 422, 422, 422])
  })
})

test('an exclusion hides titles until it is taken back', async () => {
  // A save replaces all patterns, so saving `/media/series` also brings Metropolis back.
  const save = (patterns: string[], mount_mappings: string[] = []) =>
    anna('PUT', '/admin/library-exclusions', { patterns, mount_mappings })
  expect((await save([], ['/downloads'])).status).toBe(422)
  // The pattern has an opening parenthesis without a closing one, so it must be read as a glob and
  // not as a regular expression.
  await save(['Metropolis (19*'])
  expect([await exists('metropolis'), await exists('nosferatu')]).toEqual([false, true])
  await save(['/media/series'])
  expect([await exists('metropolis'), await exists('tiny-planets-s1e01')]).toEqual([true, false])
  await save([])
  // The episode comes back at once, which shows that an exclusion hides titles without deleting
  // them.
  expect(await exists('tiny-planets-s1e01')).toBe(true)
})

describe('versions', () => {
  const overview = (): Promise<VersionsOverview> => read('/admin/versions')

  test('a copy is made with the clock, cannot go while it plays, and frees its space', async () => {
    const item_id = 'tiny-planets-s1e01'
    // Copies that exist from the start already take space, so the new one is measured as a
    // difference.
    const before = (await overview()).used_bytes
    const device = { video_codecs: ['h264'], audio_codecs: ['aac'], containers: ['mp4'] }
    const play = async () => (await anna('POST', `/playback/${item_id}/start`, { device })).body
    await anna('POST', '/admin/versions/prepare', { item_id })
    // A job waits 5 seconds and runs for 60, so 70 seconds take it through both states in one
    // step.
    house.household.advance(70)
    const { jobs, used_bytes } = await overview()
    const job = jobs.find((each) => each.item_id === item_id)
    expect(job).toMatchObject({ state: 'done', size_bytes: used_bytes - before })

    const { versions, session_id } = await play()
    expect(versions).toContainEqual(expect.objectContaining({ origin: 'prepared' }))
    const remove = async () => (await anna('DELETE', `/admin/versions/jobs/${job?.job_id}`)).status
    // The session from `play` is still open, and a finished copy can't be removed while its title
    // is being streamed.
    expect(await remove()).toBe(409)
    await anna('POST', `/playback/${item_id}/stop`, { session_id })
    expect(await remove()).toBe(204)
    expect((await overview()).used_bytes).toBe(before)
    expect((await play()).versions ?? []).not.toContainEqual(expect.objectContaining({ origin: 'prepared' }))
  })

  test('a rule shows once its scan has ended, and a pattern that leaves the library is refused', async () => {
    const rule = { id: 'c'.repeat(32), library_id: 'films', action: 'versions_of_main', label: 'Pocket', position: 2 }
    const put = async (pattern: string) => (await anna('PUT', '/admin/versions/rules', { ...rule, pattern })).status
    const labels = async () => (await overview()).groups?.map(({ label }) => label)
    expect(await put('../**')).toBe(400)
    expect(await labels()).not.toContain('Pocket')
    await put('*/Portable/**')
    // A scan takes 2 seconds, and the rule only takes effect when it has ended.
    house.household.advance(2)
    expect(await labels()).toContain('Pocket')
  })
})
