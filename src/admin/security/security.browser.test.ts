/*
 * Drives the country lookup settings in a real browser against canned API answers, then tests the
 * polling class behind them without any UI. Each test passes an answers object to answerApi and
 * most change it halfway, so one mounted form meets a refusal first and a success next. The
 * requests collected in `sent` prove what was submitted, while the page shows what the form kept.
 */
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import GeoIP from './GeoIP.svelte'
import { CountryLookup } from './lookup.svelte.ts'
import type { GeoipSettings } from './records.ts'

/**
 * The saved state that most answers build on: account 42 with a key the server holds but never
 * returns.
 */
const stored: GeoipSettings = { enabled: true, provider: 'maxmind', account_id: '42', license_key_set: true }

beforeAll(() => i18n.ensure('admin', 'server'))

test('another account needs its own key, and neither a refusal nor the switch takes away what was typed', async () => {
  const answers: Parameters<typeof answerApi>[0] = {
    'GET /admin/geoip': stored,
    'PUT /admin/geoip': refusal(422, 'maxmind_key_refused', { status: 401 }),
  }
  const sent = answerApi(answers)
  await render(GeoIP)
  const [account, key] = [
    page.getByLabelText('MaxMind account ID', { exact: true }),
    page.getByLabelText('MaxMind license key'),
  ]
  // The saved key belongs to account 42, so the field may stay empty until the account changes to
  // 43.
  await expect.element(key).not.toBeRequired()
  await account.fill('43')
  await expect.element(key).toBeRequired()
  await key.fill('secret')
  await page.getByRole('button', { name: 'Check and replace license key' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('MaxMind returned 401.')

  // Replacing the entry changes the answer of the mounted form's next PUT, with no second render.
  answers['PUT /admin/geoip'] = { ...stored, enabled: false }
  await page.getByRole('switch').click()
  await expect.element(page.getByText('Country lookup settings saved.')).toBeVisible()
  // The saved account is still 42, so finding 43 here proves that the switch's answer did not
  // overwrite the form.
  await expect.element(account).toHaveValue('43')
  await expect.element(key).toBeDisabled()
  // Requests without a body, such as the GET, drop out here. The switch sends the saved account 42
  // without a key, not the unsaved 43.
  expect(sent.flatMap(({ body }) => body ?? [])).toEqual([
    { enabled: true, provider: 'maxmind', account_id: '43', license_key: 'secret' },
    { enabled: false, provider: 'maxmind', account_id: '42' },
  ])
})

test('a key that was typed and then not sent is never called accepted, and a refused removal leaves it there', async () => {
  const answers: Parameters<typeof answerApi>[0] = {
    'GET /admin/geoip': stored,
    'PUT /admin/geoip': refusal(500, 'internal'),
  }
  const sent = answerApi(answers)
  await render(GeoIP)
  const key = page.getByLabelText('MaxMind license key')
  await key.fill('secret')
  const remove = page.getByRole('button', { name: 'Remove key and use DB-IP Lite' })
  await remove.click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Could not apply the change')
  await expect.element(key).toHaveValue('secret')

  answers['PUT /admin/geoip'] = { enabled: true, provider: 'dbip', license_key_set: false }
  await remove.click()
  await expect.element(page.getByText('Country lookup settings saved.')).toBeVisible()
  await expect.element(page.getByRole('radio', { name: 'DB-IP Lite' })).toBeChecked()
  // The typed key is still in the field, yet the removal must not send it.
  expect(sent.at(-1)?.body).toEqual({ enabled: true, provider: 'dbip' })
})

test('a lookup that only a newer server knows leaves the alerts within reach', async () => {
  // The provider is one that the form has no choice for; the switch has to work all the same.
  answerApi({ 'GET /admin/geoip': { ...stored, provider: 'newer' } })
  await render(GeoIP)
  await expect.element(page.getByRole('switch')).toBeEnabled()
})

test('a poll that a change has overtaken is dropped, and nothing polls while alerts are off', async () => {
  // Only the interval functions are faked, so promises and other timers still run in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const answers = { 'GET /admin/geoip': (): unknown => stored, 'PUT /admin/geoip': { ...stored, enabled: false } }
  answerApi(answers)
  const lookup = new CountryLookup()
  // start returns its own stop function, which ends the polling when the test is over.
  onTestFinished(lookup.start())
  await expect.poll(() => lookup.reading.value).toEqual(stored)

  let answerPoll = (_: GeoipSettings) => {}
  const late = new Promise((resolve) => (answerPoll = resolve))
  answers['GET /admin/geoip'] = () => late
  // The spy comes after the first reading, so it counts polls alone.
  const load = vi.spyOn(lookup.reading, 'load')
  vi.advanceTimersByTime(10_000)
  answers['GET /admin/geoip'] = () => stored
  await lookup.switchAlerts(stored)
  answerPoll(stored)
  // Waits until the overtaken poll has finished. Without this the check below could pass before
  // the late answer, which says enabled, had a chance to do harm.
  await load.mock.results[0]?.value
  expect(lookup.reading.value?.enabled).toBe(false)
  // Another full period passes with alerts off, and the count must stay at the one poll from
  // before.
  vi.advanceTimersByTime(10_000)
  expect(load).toHaveBeenCalledOnce()
})
