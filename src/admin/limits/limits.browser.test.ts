/*
 * Renders the limits tab over canned answers and checks when the form follows the server and what
 * the previews of refusals say. `limitsOf` gives all fields one number, so a value in the page
 * tells which answer it came from.
 */
import { beforeAll, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi } from '#core/testing/api.ts'
import { AdminStore } from '../store.svelte.ts'
import { limitFields } from './fields.ts'
import LimitsTab from './LimitsTab.svelte'
import type { ServerLimits } from './records.ts'

function limitsOf(value: number, saved = false): ServerLimits {
  const values = Object.fromEntries(limitFields.map((field) => [field, value])) as ServerLimits['values']
  // The derived 6 differs from the numbers used below, so a preview that shows it can only have it
  // from here.
  return { values, defaults: values, messages: {}, saved, transcode_slots_derived: 6 }
}

const field = (name: string) => page.getByRole('textbox', { name })

beforeAll(() => i18n.ensure('admin', 'server'))

test('newer limits refill the form until it is touched', async () => {
  const answers = { 'GET /admin/limits': limitsOf(3) }
  answerApi(answers)
  const store = new AdminStore()
  // The store starts with older limits, and the read on opening replaces 2 by 3 in the untouched
  // form.
  store.limits.data = limitsOf(2)
  await render(LimitsTab, { store })
  await expect.element(field('Files per server')).toHaveValue('3')

  // One step from 3 to 4 touches the form.
  await page.getByRole('button', { name: 'More: Files per server' }).click()
  answers['GET /admin/limits'] = limitsOf(9, true)
  await store.limits.load()
  // This note comes with the second answer, so once it is visible the 9 has arrived and the 4
  // below was kept in spite of it.
  await expect.element(page.getByText('The values saved here are in force')).toBeVisible()
  await expect.element(field('Files per server')).toHaveValue('4')
})

test('a preview speaks its own language, and falls back when the text cannot be read', async () => {
  answerApi({ 'GET /admin/limits': limitsOf(2) })
  await render(LimitsTab, { store: new AdminStore() })
  await expect.element(page.getByText('У вас уже идут 2 просмотра.')).toBeVisible()
  // The brace is never closed, so the preview goes back to the built-in English text.
  await field('In English').first().fill('Only {limit')
  await expect.element(field('In English').first()).toHaveAccessibleDescription(/can't be read/)
  await expect.element(page.getByText('Your account is already playing 2 videos.')).toBeVisible()

  await field('Transcoding budget, slots').fill('0')
  await field('In English').nth(2).fill('All {limit} are taken.')
  // The typed 0 gives way to the derived 6 slots.
  await expect.element(page.getByText('All 6 are taken.')).toBeVisible()
})
