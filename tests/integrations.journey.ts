/*
 * Edits a connection on the admin pages, first with the mouse and keyboard, then with a remote.
 * The journey reads the log beside the form after its steps, and finally the list, to see that
 * both follow what was done.
 */
import { expect } from 'vitest'
import { it } from './app.ts'
import { focusIsOn, press, walkDownTo } from './remote.ts'

it('reveals, tests and replaces a connection, with the log and the list following', async ({ visit }) => {
  const page = await visit({ as: 'anna@orvan.test' })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const logged = page.locator('tr[data-action]')
  await page.goto('admin/integrations')
  await page.getByRole('link', { name: 'Edit: Sonarr' }).click()

  await button('Show older').click()
  // Older entries are loaded first so that the next step has a visible effect: revealing the
  // credential adds an entry and brings the log back to its shorter form of 10 rows.
  await expect.poll(() => logged.count()).toBe(12)
  await button('Reveal saved credential').click()
  await page.getByText('sample-sonarr-key').waitFor()
  await expect.poll(() => logged.count()).toBe(10)

  await page.getByLabel('Address').fill('http://attic.lan:8989')
  await button('Replace').click()
  // The keys go to whatever holds the focus, so this also proves that Replace puts the focus into
  // the new field.
  await page.keyboard.type('wrong')
  await button('Test connection').click()
  await page.getByText('The key was not accepted').waitFor()
  await page.locator('[name=io-secret]').fill('right')
  await button('Test connection').click()
  await button('Save').click()
  await logged.first().getByText('Saved the settings · I have my own').waitFor()

  await page.getByRole('link', { name: 'All connections' }).click()
  // The row must show the new address along with the version, which ties the list to the saved
  // settings.
  await page.locator('[data-integration=sonarr][data-tone=ok]').getByText('attic.lan:8989, version 4.6.1').waitFor()
})

it('takes the remote into an editor and back to its row', async ({ visit }) => {
  const page = await visit({ device: 'tv', as: 'anna@orvan.test' })
  const row = page.getByRole('link', { name: 'Edit: Sonarr' })
  await page.goto('admin/integrations')
  await row.focus()
  await press(page, 'Enter')
  await focusIsOn(page.getByRole('link', { name: 'All connections' }))
  await walkDownTo(page.getByRole('button', { name: 'Test connection' }))
  await press(page, 'Escape')
  // Escape leaves the editor, and the focus must return to the link it was opened from, not to the
  // top of the list.
  await focusIsOn(row)
})
