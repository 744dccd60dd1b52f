/*
 * Drives the guest page in a browser against canned answers, as one long story. The test keeps the
 * `answers` object it handed to `answerApi` and swaps entries in it between clicks, so a retry
 * meets a different answer than the first try. `sent` records the requests, and its last entry
 * shows what the form finally saved.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import Guest from './Guest.svelte'

const settings = { enabled: true, members_may_share: false, max_lifetime_days: 30, max_streams: 2, transcode_slots: 1 }
const button = (name: string) => page.getByRole('button', { name })

test('half a reading shows nothing, and edits outlast a revoke and a failed save', async () => {
  await i18n.ensure('admin')
  const answers: Parameters<typeof answerApi>[0] = {
    'GET /admin/guest/settings': settings,
    'GET /admin/guest/links': refusal(500, 'internal'),
    'DELETE /admin/guest/links/a': undefined,
    'PUT /admin/guest/settings': refusal(500, 'internal'),
  }
  const sent = answerApi(answers)
  await render(Guest)
  await expect.element(button('Try again')).toBeVisible()
  expect(button('Save settings').query()).toBeNull()

  answers['GET /admin/guest/links'] = {
    links: [{ id: 'a', creator: 'Anna', plays: 0, expires_at: '2030-01-01T00:00:00Z' }],
  }
  await button('Try again').click()
  await page.getByLabelText('Allow one guest transcode slot').click()
  await page.getByLabelText('Maximum guest streams').fill('0')
  await button('Revoke Unavailable title').click()
  await expect.element(page.getByText('No active watchable links.')).toBeVisible()
  await button('Save settings').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Could not update guest playback.')

  answers['PUT /admin/guest/settings'] = ({ body }) => body
  await button('Save settings').click()
  await expect.element(page.getByText('Settings saved.')).toBeVisible()
  // The slot went from 1 to 0 and the stream limit from 2 to 0 before the revoke and the refused
  // save, so this body proves that neither of them reset the form.
  expect(sent.at(-1)?.body).toEqual({ ...settings, max_streams: 0, transcode_slots: 0 })
})
