/*
 * Renders the storage settings in a real browser against canned API answers. The first test
 * changes those answers between steps, so one route fails at first, then gives '/old', then
 * '/polled', while the page must keep what was typed. The second holds one route open for ever to
 * show that the folders do not wait for it.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { AdminStore } from '../store.svelte.ts'
import StorageSettings from './StorageSettings.svelte'

const location = (path: string) => ({ kind: 'offline', path, used_bytes: 0, status: 'ok' })
const settings = (path: string) => ({ locations: [location(path)], retention: { offline_unused_days: 30 } })

test('a typed folder outlasts a poll, and neither a second try nor a save loses the focus', async () => {
  await i18n.ensure('admin')
  const answers: Parameters<typeof answerApi>[0] = {
    'GET /admin/storage': refusal(500, 'internal'),
    'PUT /admin/storage/locations/offline': location('/typed'),
  }
  const sent = answerApi(answers)
  const store = new AdminStore()
  await store.overview.reload()
  const { container } = await render(StorageSettings, { store })
  // Removing the focused element moves the focus to the body, outside the container. A disabled
  // control may still count as the active element, hence the second condition.
  const focusIsKept = () => container.contains(document.activeElement) && !document.activeElement?.matches(':disabled')

  answers['GET /admin/storage'] = settings('/old')
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByLabelText('Folder')).toHaveValue('/old')
  await expect.poll(focusIsKept).toBe(true)

  await page.getByLabelText('Folder').fill('/typed')
  answers['GET /admin/storage'] = settings('/polled')
  // This poll brings '/polled' while the field holds '/typed'; the body checked below shows which
  // one wins.
  await store.overview.load()
  // Another administrator has capped it since.
  answers['GET /admin/storage'] = {
    ...settings('/polled'),
    locations: [{ ...location('/polled'), cap_bytes: 2 ** 30 }],
  }
  await page.getByRole('button', { name: 'Save' }).first().click()
  await expect.element(page.getByText('Saved.')).toBeVisible()
  // The cap of 1 GiB was never in an answer that the page had loaded before the press, so the save
  // must have read the settings again.
  expect(sent.at(-1)?.body).toEqual({ path: '/typed', cap_bytes: 2 ** 30 })
  await expect.poll(focusIsKept).toBe(true)
})

test('the folders are there while the space that versions take is still being counted', async () => {
  await i18n.ensure('admin')
  answerApi({ 'GET /admin/storage': settings('/old'), 'GET /admin/versions': () => new Promise(() => {}) })
  const store = new AdminStore()
  await store.overview.reload()
  await render(StorageSettings, { store })
  await expect.element(page.getByLabelText('Folder')).toHaveValue('/old')
  expect(page.getByText('Loading…').query()).not.toBeNull()
})
