/*
 * Mounts the backups tab in a browser on canned API answers and checks what is shown and what is
 * sent. Each test goes through `open`, which loads the texts, sets up the answers, fills the
 * store's backup list and only then renders. The record of calls it returns lets a test tell
 * whether a restore has gone out.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi } from '#core/testing/api.ts'
import { AdminStore } from '../store.svelte.ts'
import BackupsTab from './BackupsTab.svelte'

const backup = { id: 'a', state: 'complete', kind: 'manual', created_at: '2030-01-01T00:00:00Z', schema_version: 1 }

async function open(items: object[]) {
  await i18n.ensure('admin', 'server')
  const sent = answerApi({ 'GET /admin/backups?limit=20': { items }, 'POST /admin/backups/a/restore': {} })
  const store = new AdminStore()
  await store.backupList.refreshBackups()
  await render(BackupsTab, { store })
  return sent
}

test('a backup in a state that only a newer server knows does not hide the others', async () => {
  // `verifying` is not among the known states, so its raw name stands in for a text. The locator
  // for Restore must match one element, so only the complete backup may offer it.
  await open([{ ...backup, id: 'b', state: 'verifying' }, backup])
  await expect.element(page.getByText('verifying')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Restore' })).toBeVisible()
})

test('a backup is restored only by the answer to a question', async () => {
  const sent = await open([backup])
  const restores = () => sent.filter(({ call }) => call.endsWith('restore'))
  await page.getByRole('button', { name: 'Restore' }).click()
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  expect(restores()).toEqual([])
  await page.getByRole('button', { name: i18n.t('admin.backups.restore.go') }).click()
  await expect.poll(restores).toHaveLength(1)
})
