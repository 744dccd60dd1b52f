/*
 * Tests the services page from plain data up to the mounted form. Health records go through
 * integrationRow and are compared with the translated text, a check result is rendered to see its
 * list of features, and the quick connect is clicked through against canned answers. The last
 * group shares an AdminStore with the component, so the tests can seed it or watch it change.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n, say } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { AdminStore } from '../store.svelte.ts'
import CheckResult from './CheckResult.svelte'
import { checkResultView } from './check-view.ts'
import { integrationRow } from './health.ts'
import type { IntegrationHealth } from './records.ts'
import ServiceQuickConnect from './ServiceQuickConnect.svelte'

/**
 * A healthy download client with distinct versions: 4 installed, 5 as the minimum, 6 recommended.
 * The numbers show which field a row took its text from. `compat` is merged into the defaults,
 * while `rest` replaces whole fields.
 */
const health = (
  compat: Partial<IntegrationHealth['compat']>,
  rest: Partial<IntegrationHealth> = {},
): IntegrationHealth => ({
  service: 'download_client',
  product: 'qbittorrent',
  mode: 'existing',
  reachable: true,
  compat: { status: 'ok', version: '4', min: '5', recommended: '6', disabled_features: [], ...compat },
  ...rest,
})

/**
 * Exact, so that a button whose name merely contains the text does not match.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

beforeEach(async () => {
  await i18n.ready()
  await i18n.ensure('admin', 'server', 'setup')
})

const seerr = (why: string) => ({ message_key: `integration.seerr.${why}`, params: { response: '' } })

// The first row carries a message key and still expects no detail, because its status is ok. The
// cast in the fourth lets a status through that the types do not know.
test.each([
  [health({ message_key: 'compat.ok' }), 'ok', 'compat.ok', undefined, undefined],
  [health({ status: 'below_min', params: { version: '1' } }), 'bad', 'compat.belowMin', '5', 'Version 4 is too old; 5'],
  [health({ status: 'known_bad' }), 'bad', 'compat.knownBad', '6', 'Version 4 has known problems'],
  [health({ status: 'other' as 'ok' }), 'warn', 'compat.unknown', undefined, 'The version could not be read'],
  [
    health({ status: 'below_min' }, { reachable: false, message_key: 'x' }),
    'bad',
    'compat.unreachable',
    undefined,
    'The last check',
  ],
  [health({ status: 'known_bad' }, seerr('refused')), 'bad', 'pill.bad', undefined, 'Seerr refused'],
  [health({}, seerr('unreachable')), 'bad', 'compat.unreachable', undefined, 'Orvan could not reach Seerr'],
])('a health record becomes its row (%#)', (record, tone, headline, needed, detail) => {
  const row = integrationRow(record)
  expect(row).toMatchObject({ tone, headline: `admin.${headline}`, needed })
  // Compares only the start of the text, as long as the expected piece. When nothing is expected,
  // the slice keeps the whole text, so an unwanted detail still fails the test.
  expect(row.detail && say(row.detail).slice(0, detail?.length)).toBe(detail)
})

test('a check names the features that are off', async () => {
  const compat = { disabled_features: ['adaptive-hls', 'trickplay'] }
  await render(CheckResult, { check: checkResultView({ ok: false, reason: 'known_bad', compat }) })
  await expect.element(page.getByRole('status')).toHaveTextContent('Features turned off: adaptive-hls, trickplay.')
})

describe('the quick connect', () => {
  const service = 'download_client'

  test('saves only what has just passed a test', async () => {
    const sent = answerApi({
      [`POST /admin/integrations/${service}/test`]: { ok: true },
      [`PUT /admin/integrations/${service}`]: {},
      'GET /admin/integrations': { items: [health({})] },
    })
    const store = new AdminStore()
    await render(ServiceQuickConnect, { store, service })
    await page.getByText('Connect', { exact: true }).click()
    await page.getByLabelText('Address').fill('http://a')
    await button('Test connection').click()
    await expect.element(button('Save')).toBeEnabled()
    // Any edit after a passed test makes that test worthless, so saving has to lock again until
    // the new values pass.
    await page.getByLabelText('Password').fill(' p')
    await expect.element(button('Save')).toBeDisabled()
    await button('Test connection').click()
    await button('Save').click()
    // The store starts without this item, so its arrival shows that the list was loaded after
    // saving.
    await expect.poll(() => store.integrations.data?.items).toHaveLength(1)
    const body = { mode: 'existing', url: 'http://a', username: '', password: ' p' }
    // Entry 0 is the first test without the password; 1 is the second test and 2 the save. Equal
    // bodies prove that what was saved is what was tested, with the leading blank of the password
    // intact.
    expect([sent[1]?.body, sent[2]?.body]).toEqual([body, body])
  })

  test('removes after asking, and tells of a failed reload from the row that follows', async () => {
    answerApi({ [`PUT /admin/integrations/${service}`]: {}, 'GET /admin/integrations': () => refusal(500, 'internal') })
    const store = new AdminStore()
    // Seeds the list directly, so the removal has a row to take away.
    store.integrations.data = { items: [health({})] }
    const { unmount } = await render(ServiceQuickConnect, { store, service, connected: true })
    await button('Stop using').click()
    await button('Remove connection').click()
    // The reload is refused, yet the row must be gone, since the removal itself succeeded.
    await expect.poll(() => store.integrations.data?.items).toEqual([])
    await unmount()
    // A fresh component with the same store: the error has to live in the store to outlast the one
    // that was unmounted.
    await render(ServiceQuickConnect, { store, service })
    await expect.element(page.getByRole('alert')).toHaveTextContent(say({ key: 'error.internal' }))
  })
})
