/*
 * Drives the rendered providers tab against scripted API answers, and checks what is sent, shown
 * and focused. `open` lists one provider unless a test overrides an answer, and returns the record
 * of calls. The first of these is the tab's own reading of the list, so tests that check the order
 * count from the second.
 */
import { beforeAll, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { AdminStore } from '../store.svelte.ts'
import SignInProvidersTab from './SignInProvidersTab.svelte'

/**
 * The part of a provider that also goes back in an update; the expected bodies below are built
 * from it.
 */
const settings = { display_name: 'Lantern', issuer_url: 'https://id.test', client_id: 'orvan', enabled: true }
const lantern = {
  id: 'lantern',
  ...settings,
  client_secret_set: true,
  scopes: ['openid'],
  redirect_uri: 'https://back',
}
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * The answers of a test are spread last, so they replace the default list.
 */
async function open(answers: Parameters<typeof answerApi>[0]) {
  const sent = answerApi({ 'GET /admin/oidc-providers': { items: [lantern] }, ...answers })
  await render(SignInProvidersTab, { store: new AdminStore() })
  return sent
}

// Buttons and fields are found by their English words, so the catalogues must be there before the
// first render.
beforeAll(() => i18n.ensure('admin', 'server'))

test('an empty secret is sent when adding and left out when editing', async () => {
  const sent = await open({ 'POST /admin/oidc-providers': lantern, 'PUT /admin/oidc-providers/lantern': lantern })
  await button('Add a provider').click()
  // The blanks around the name must be gone in the body that is sent.
  await page.getByLabelText('Short name').fill(' club ')
  await button('Save').click()
  await expect.element(button('Add a provider')).toHaveFocus()

  await button('Edit Lantern').click()
  await page.getByLabelText('Scopes').fill('openid,email  profile')
  await button('Save').click()
  await expect.element(button('Edit Lantern')).toHaveFocus()

  // Requests without a body, such as the readings of the list, flatten to nothing here.
  expect(sent.flatMap(({ body }) => body ?? [])).toEqual([
    { id: 'club', display_name: '', issuer_url: '', client_id: '', client_secret: '', enabled: true },
    { ...settings, scopes: ['openid', 'email', 'profile'] },
  ])
})

test('a refused row action says why, ends a confirmation and reads the list again', async () => {
  const sent = await open({ 'PUT /admin/oidc-providers/lantern': refusal(409, 'oidc_provider_unavailable') })
  await button('Delete Lantern').click()
  await expect.element(button('Delete for good Lantern')).toHaveFocus()
  await button('Turn off Lantern').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent("isn't reachable")
  // `#act` resets `confirming` after a failure too, so the first question is back.
  await expect.element(button('Delete Lantern')).toBeVisible()
  // Turning off reads the latest record before it sends. A failed action does not reload the list,
  // so the last reading is the check handed to `settled`, which finds `enabled` unchanged.
  await expect
    .poll(() => sent.slice(1).map(({ call, body }) => [call, body]))
    .toEqual([
      // What somebody else has saved meanwhile stays.
      ['GET /admin/oidc-providers', undefined],
      ['PUT /admin/oidc-providers/lantern', { ...settings, enabled: false, scopes: ['openid'] }],
      ['GET /admin/oidc-providers', undefined],
    ])
})

test('a list that cannot be read again after a change does not stand there as it was', async () => {
  let answer: unknown = { items: [lantern] }
  await open({
    'GET /admin/oidc-providers': () => answer,
    'DELETE /admin/oidc-providers/lantern': () => {
      // The deletion itself succeeds; only the readings after it fail.
      answer = refusal(500, 'internal')
    },
  })
  await button('Delete Lantern').click()
  await button('Delete for good Lantern').click()
  await expect.element(page.getByRole('alert')).toBeVisible()
  // `query` looks once without waiting, which is enough because the alert is already visible.
  expect(button('Edit Lantern').query()).toBeNull()
  answer = { items: [] }
  await button('Try again').click()
  await expect.element(button('Add a provider')).toBeVisible()
})

test('a provider that was saved without an answer is listed all the same', async () => {
  const items: unknown[] = []
  // The entry is stored before the throw, as when a request arrives and its answer is lost;
  // `fetch` reports that with a `TypeError`.
  const save = () => {
    items.push(lantern)
    throw new TypeError('lost')
  }
  await open({ 'GET /admin/oidc-providers': () => ({ items }), 'POST /admin/oidc-providers': save })
  await button('Add a provider').click()
  // Must equal the id in the list, by which `#create` recognises what it has made.
  await page.getByLabelText('Short name').fill('lantern')
  await button('Save').click()
  await expect.element(button('Edit Lantern')).toBeVisible()
})

test('a double click only asks whether to delete', async () => {
  const sent = await open({})
  await button('Delete Lantern').dblClick()
  await expect.element(button('Delete for good Lantern')).toBeEnabled()
  await button('Turn off Lantern').click()
  // Index 0 is the tab's reading and 1 the one that `toggle` makes first. A deletion sent by the
  // second click would shift the PUT.
  await expect.poll(() => sent[2]?.call).toBe('PUT /admin/oidc-providers/lantern')
})

test('a provider that is turned off while its form is open stays off', async () => {
  await open({ 'PUT /admin/oidc-providers/lantern': lantern })
  await button('Edit Lantern').click()
  await button('Turn off Lantern').click()
  // The scripted list still says `enabled: true`, so the cleared box comes from `toggle` handing
  // the new state to the draft.
  await expect.element(page.getByRole('checkbox')).not.toBeChecked()
})

test('a provider that is deleted takes its open form along', async () => {
  await open({ 'DELETE /admin/oidc-providers/lantern': undefined })
  await button('Edit Lantern').click()
  // Without this wait the last check could pass before the form had ever opened.
  await expect.element(page.getByLabelText('Scopes')).toBeVisible()
  await button('Delete Lantern').click()
  await button('Delete for good Lantern').click()
  await expect.element(page.getByLabelText('Scopes')).not.toBeInTheDocument()
})

test('a provider that somebody else has deleted leaves the list with the save that finds out, and not its form', async () => {
  let items = [lantern]
  await open({ 'GET /admin/oidc-providers': () => ({ items }) })
  await button('Edit Lantern').click()
  await page.getByLabelText('Scopes').fill('mine')
  // Emptied only once the form is open, so that the save is what finds out. A failed save reads
  // the list again but never reaches `close`, which keeps the typed text.
  items = []
  await button('Save').click()
  await expect.element(button('Edit Lantern')).not.toBeInTheDocument()
  await expect.element(page.getByRole('alert')).toBeVisible()
  await expect.element(page.getByLabelText('Scopes')).toHaveValue('mine')
})
