/*
 * Renders the updates page in a browser against canned API answers and a real `AdminStore`. `open`
 * mounts the page and waits for its first data; after that a test plays the part of a poll by
 * assigning `store.updates.data`, then looks at the page or at the request bodies that were sent.
 * The last test needs no page and calls the text functions directly.
 */
import { beforeAll, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { AdminStore } from '../store.svelte.ts'
import type { ServiceUpdate, UpdateRun, UpdateSettings, UpdatesStatus } from './records.ts'
import { historyLines, runStatusLine } from './texts.ts'
import Updates from './Updates.svelte'

const row: ServiceUpdate = {
  service: 'sonarr',
  mode: 'notify',
  current: '4.0',
  target: '4.1',
  compatible: true,
  breaking: false,
  can_apply: true,
  can_rollback: false,
}
const settings: UpdateSettings = {
  channel: 'stable',
  modes: { 'orvan-updater': 'auto' },
  window: { start: '03:00', end: '06:00' },
}
const status: UpdatesStatus = {
  updater: { configured: true, reachable: true, feed_configured: true, image_pins_disabled: false },
  services: [row],
  history: [],
  matrix: { orvan: '1', services: [] },
  settings,
  time_zone: 'UTC',
}
/**
 * `draining` can still be cancelled, and `orvan` gives the run a main service. The tests below
 * change one of these at a time.
 */
const run: UpdateRun = {
  id: 'a',
  kind: 'apply',
  trigger: 'auto',
  target: '2',
  services: ['orvan'],
  steps: [],
  state: 'draining',
  admin_asked: true,
  proceed: false,
  cleanup_blocked: false,
  updated_at: '2030-01-01T00:00:00Z',
}
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * `answers` is spread last, so a test may also replace the first GET. `bodies` skips requests
 * without a body, which leaves the GETs out of the comparisons.
 */
async function open(first: UpdatesStatus, answers: Parameters<typeof answerApi>[0] = {}) {
  const sent = answerApi({ 'GET /admin/updates': first, ...answers })
  const store = new AdminStore()
  await render(Updates, { store })
  await expect.element(page.getByRole('heading', { name: 'Services' })).toBeVisible()
  return { store, bodies: () => sent.flatMap(({ body }) => body ?? []) }
}

// Elements are found by their displayed wording, so the texts must be loaded before the first
// render.
beforeAll(() => i18n.ensure('admin', 'server'))

test('the sheet sends the version that it showed, and a refusal is told', async () => {
  const { store, bodies } = await open(status, { 'POST /admin/updates/apply': refusal(409, 'update_not_planned') })
  await button('Update to 4.1').click()
  // The plan moves to 4.2 while the sheet is open. The request must still carry 4.1, the version
  // the user agreed to, so that the server can refuse it.
  store.updates.data = { ...status, services: [{ ...row, target: '4.2' }] }
  await button('Update now').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('That is not the update planned now.')
  expect(bodies()).toEqual([{ service: 'sonarr', version: '4.1' }])
})

// Once `proceed` is set there is nothing left to hurry. `rolling_back` is past cancelling, and for
// `orvan-updater` alone `runMainService` finds no service to address.
test.each<[Partial<UpdateRun>, string[]]>([
  [{}, ['Apply now', 'Cancel update']],
  [{ proceed: true }, ['Cancel update']],
  [{ state: 'rolling_back' }, []],
  [{ services: ['orvan-updater'] }, []],
])('a run with %o offers %o', async (change, offered) => {
  await open({ ...status, current_run: { ...run, ...change } })
  await expect.element(page.getByRole('heading', { name: 'Running now' })).toBeVisible()
  // `query` does not wait, so the heading above must have appeared first; otherwise an empty
  // result would prove nothing.
  expect(['Apply now', 'Cancel update'].filter((name) => button(name).query())).toEqual(offered)
  await expect.element(button('Update to 4.1')).toBeDisabled()
})

test('a run that ends while the page is open leaves its outcome there', async () => {
  const second = refusal(409, 'update_running')
  const { store } = await open({ ...status, current_run: run }, { 'POST /admin/updates/apply': second })
  await expect.element(page.getByRole('heading', { name: 'Running now' })).toBeVisible()
  // Called on the store because the page's own button is disabled during a run.
  await store.applyUpdate('sonarr', '4.1')
  await expect.element(page.getByText('An update is already running.')).toBeVisible()
  const ended: UpdateRun = { ...run, state: 'rolled_back', reason: 'It did not answer.' }
  // The first entry keeps the id of the run that was open; the older one differs only in its id.
  // The alert locator must match a single element, so a second outcome would fail the test.
  store.updates.data = { ...status, history: [ended, { ...ended, id: 'older' }] }
  const outcome = page.getByRole('alert')
  await expect.element(outcome).toHaveTextContent('Rolled back to the previous version')
  await expect.element(outcome).toHaveTextContent('Reason: It did not answer.')

  store.updates.data = { ...status, current_run: { ...run, id: 'next' } }
  await expect.element(page.getByRole('heading', { name: 'Running now' })).toBeVisible()
  expect(page.getByText('An update is already running.').query()).toBeNull()
})

test('edited settings outlast a poll, keep the modes that are not shown, and show what was refused', async () => {
  const fields = [{ field: '/drain_minutes', code: 'invalid' }]
  const refused = Response.json({ code: 'validation_failed', message_key: '', request_id: '', fields }, { status: 422 })
  const { store, bodies } = await open(status, { 'PUT /admin/updates/settings': refused })
  const start = page.getByLabelText('Starts at')
  // Stands in for a poll that brings a new start time; the rest of the settings stays the same.
  const pollStart = (start: string) => {
    store.updates.data = { ...status, settings: { ...settings, window: { start, end: '06:00' } } }
  }
  pollStart('04:00')
  await expect.element(start).toHaveValue('04:00')
  await button('Automatic').click()
  pollStart('05:00')
  // Only the mode was edited, so the untouched start still follows the poll.
  await expect.element(start).toHaveValue('05:00')
  await button('Save settings').click()
  await expect.element(page.getByRole('group', { name: 'Maintenance window' })).toHaveTextContent('Invalid value.')
  await expect.element(page.getByLabelText('Minutes')).toHaveAttribute('aria-invalid', 'true')
  // `orvan-updater` has no control on the page, yet its stored mode must be sent back along with
  // the edited one.
  const modes = { 'orvan-updater': 'auto', sonarr: 'auto' }
  // The window was not touched here, so it goes back as it is stored by now.
  expect(bodies()).toEqual([{ channel: 'stable', modes, window: settings.window, drain_minutes: 30 }])

  // The end is 06:00 as well, and a window whose start equals its end cannot be saved.
  await start.fill('06:00')
  await expect.element(button('Save settings')).toBeDisabled()
})

test('a download is told by how far it got, and a named cause stands in for the reason', () => {
  const download = { cause: 'registry_unavailable', attempt: 1, limit: 3, retrying: false } as const
  const failed = { ...run, reason: 'timeout', download }
  // No next try and none in progress, so the status falls back to the plain reason.
  expect(runStatusLine(failed)).toBe('timeout')
  expect(runStatusLine({ ...failed, download: { ...download, retrying: true } })).toContain('attempt 2 of 3')
  // `slice(1)` drops the line of service names. `timeout` must not appear, because the cause is a
  // named one.
  expect(historyLines(failed).slice(1)).toEqual([
    'Gave up downloading the update: the registry did not answer.',
    'The updater can try again in the next maintenance window.',
  ])
  expect(historyLines({ ...failed, download: { ...download, cause: 'download_failed' } }).at(-1)).toBe(
    'Reason: timeout',
  )
})
