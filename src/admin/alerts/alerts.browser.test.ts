/*
 * Renders the alerts views against canned answers. The first test takes the rules from a failed
 * read through a retry to a refused save, and the second checks how Russian writes the values of
 * alerts.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { AdminStore } from '../store.svelte.ts'
import Alerts from './Alerts.svelte'
import AlertsPanel from './AlertsPanel.svelte'

const rules = {
  cpu_pct: 90,
  gpu_pct: 90,
  sustained_minutes: 10,
  clear_margin_pct: 5,
  free_space_pct: 10,
  free_space_bytes: 0,
  failed_jobs: 3,
}

test('rules that could not be read say so beside a summary that could, and a refused field keeps its text', async () => {
  await i18n.ensure('admin', 'server', 'notifications')
  // The server names its own field in bytes, which `pointerOf` matches to the field typed in GiB.
  const fields = [{ field: '/free_space_bytes', code: 'invalid' }]
  // Kept in a variable because the test swaps one answer later, between the failed read and the
  // retry.
  const answers: Parameters<typeof answerApi>[0] = {
    'GET /admin/alerts': { firing: [], history: [] },
    'GET /admin/alerts/rules': refusal(500, 'internal'),
    'PUT /admin/alerts/rules': Response.json(
      { code: 'validation_failed', message_key: '', request_id: '', fields },
      { status: 422 },
    ),
  }
  answerApi(answers)
  await render(Alerts, { store: new AdminStore() })
  await expect.element(page.getByText('Nothing is firing.')).toBeVisible()
  // Looked up inside the region, so that it is the rules' own button and not one of the summary.
  const retry = page.getByRole('region', { name: 'Rules' }).getByRole('button', { name: 'Try again' })
  await expect.element(retry).toBeVisible()

  answers['GET /admin/alerts/rules'] = { rules, defaults: rules, saved: false }
  await retry.click()
  const amount = page.getByLabelText('Free space, amount')
  const save = page.getByRole('button', { name: 'Save rules' })
  // No number can be read from this, so `ruleProblem` finds it invalid; '2.5' passes, and the
  // refusal that follows is the server's.
  await amount.fill('lots')
  await expect.element(save).toBeDisabled()
  await amount.fill('2.5')
  await save.click()
  await expect.element(amount).toHaveAccessibleDescription('Invalid value.')
  await expect.element(amount).toHaveValue('2.5')
})

test('a load is written as the language does, and a count still chooses its plural', async () => {
  await i18n.setPreference('ru')
  // Registered before anything can fail, so that later tests get English back in any case.
  onTestFinished(() => i18n.setPreference('en'))
  await i18n.ensure('admin', 'notifications')
  const started_at = new Date().toISOString()
  const alerts = [
    { id: 'load', kind: 'cpu_saturated', state: 'resolved', value: 31.46, threshold: 90, started_at },
    { id: 'jobs', kind: 'jobs_failing', state: 'firing', value: 4, threshold: 3, started_at },
  ] as const
  await render(AlertsPanel, { title: '', empty: '', alerts: [...alerts] })
  // 31.46 is rounded to one digit and written with a comma.
  await expect.element(page.getByText('(31,5 %)')).toBeVisible()
  // In Russian, 4 takes another plural form than 1 or 5, so the number itself must reach the
  // choice of the text.
  await expect.element(page.getByText('не выполнены 4 задачи')).toBeVisible()
})
