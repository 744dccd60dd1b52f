/*
 * Tests the health section, alone and within the resources page, against canned answers. `open`
 * puts the integrations and the health report straight into a fresh store, so a test starts with
 * both loaded and names only the answers that matter to it. The tests then click or change the
 * store, and look at the page, the focus or the recorded requests.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import Resources from '../resources/Resources.svelte'
import type { IntegrationHealth } from '../services/records.ts'
import { AdminStore } from '../store.svelte.ts'
import HealthSection from './HealthSection.svelte'

const silent: IntegrationHealth = {
  service: 'transcoder',
  product: 'rendvik',
  mode: 'existing',
  reachable: true,
  compat: { status: 'unknown', disabled_features: [] },
  admin_version_state: 'needed',
}
/**
 * The same service after version 1.2 was confirmed: the state moves from `needed` to `active`, and
 * the row offers a change instead of the open field.
 */
const confirmed: IntegrationHealth = { ...silent, admin_version: '1.2', admin_version_state: 'active' }

const field = page.getByLabelText('Installed version')
const button = (name: string) => page.getByRole('button', { name })
const VERSION = 'PUT /admin/integrations/transcoder/version'

async function open(item: IntegrationHealth, answers: Parameters<typeof answerApi>[0] = {}, view = HealthSection) {
  await i18n.ensure('admin', 'server')
  const sent = answerApi(answers)
  const store = new AdminStore()
  store.integrations.data = { items: [item] }
  // The section waits for what it may have to warn of.
  store.health.data = { queue: { pending: 0, failed_24h: 0 }, recent_errors: [] }
  await render(view, { store })
  return { store, sent }
}

test.each([
  [true, 1, 0],
  [false, 0, 1],
])('a service that needs its version, reachable: %s', async (reachable, forms, headlines) => {
  await open({ ...silent, reachable })
  await expect.element(page.getByText('Version unknown — confirm the installed version.')).toBeVisible()
  expect(field.elements()).toHaveLength(forms)
  // Counts the row's own `strong` plus the headline of an unreachable service: 1 when reachable, 2
  // when not.
  expect(document.querySelectorAll('[data-service="transcoder"] strong')).toHaveLength(1 + headlines)
})

test('a version is confirmed as typed, whatever a poll brings meanwhile, and the focus stays in the row', async () => {
  const { store, sent } = await open(silent, { [VERSION]: confirmed })
  // Blanks alone must send nothing: the list of requests at the end holds a single entry, that of
  // the second click.
  await field.fill('  ')
  await button('Confirm version').click()
  await field.fill(' 1.2 ')
  // Plays the poll: the row's data is replaced by an equal copy while ` 1.2 ` is typed, and the
  // body checked below shows that the text survived and was trimmed.
  store.integrations.data = { items: [{ ...silent }] }
  await button('Confirm version').click()
  await expect.element(button('Change version')).toHaveFocus()
  expect(sent.filter(({ call }) => call === VERSION).map(({ body }) => body)).toEqual([{ version: '1.2' }])
})

test('a confirmation that comes too late says so and shows the service as it is now', async () => {
  // The 409 makes `recheckIntegration` reload the list, and the reload brings the service with
  // version 1.2 already confirmed. Hence the row offers a change while the alert still tells of
  // the conflict.
  await open(silent, { [VERSION]: refusal(409, 'conflict'), 'GET /admin/integrations': { items: [confirmed] } })
  await field.fill('1.3')
  await button('Confirm version').click()
  await expect.element(button('Change version')).toBeVisible()
  await expect.element(page.getByRole('alert')).toHaveTextContent(i18n.t('error.conflict'))
})

test('what is known stays on show when a poll fails', async () => {
  const { store } = await open(confirmed, { 'GET /admin/integrations': refusal(500, 'internal') })
  await store.integrations.reload()
  expect(store.integrations.error).toBeDefined()
  await expect.element(button('Change version')).toBeVisible()
  expect(page.getByRole('alert').query()).toBeNull()
})

test('one slow answer keeps back neither the services nor what stands below them', async () => {
  // A promise that never settles keeps this one request pending for the whole test.
  await open(confirmed, { 'GET /me/security': () => new Promise(() => {}) }, Resources)
  await expect.element(button('Change version')).toBeInTheDocument()
  await expect.element(page.getByRole('heading', { name: i18n.t('admin.load.title') })).toBeInTheDocument()
  expect(document.querySelector('#adm-health [aria-busy]')).not.toBeNull()
})

test('what stands below a part that is still awaited waits for its place', async () => {
  const { store } = await open(confirmed, { 'GET /me/security': refusal(500, 'internal') }, Resources)
  const opacity = (id: string) => getComputedStyle(document.getElementById(id) as HTMLElement).opacity
  // The refused security request must not hold this back: a failure settles the wait just as an
  // answer does.
  await expect.poll(() => store.healthKnown).toBe(true)
  // Parts that wait are in the document at opacity 0, which is why the test reads the computed
  // style instead of looking for the elements.
  expect([opacity('adm-storage'), opacity('adm-libs')]).toEqual(['1', '0'])
  // With `usage` filled, the visible edge moves down to `adm-load`, while `adm-hist` below it
  // stays at 0.
  store.usage.data = { locations: [], libraries: [] }
  await expect.poll(() => opacity('adm-load')).toBe('1')
  expect(opacity('adm-hist')).toBe('0')
})
