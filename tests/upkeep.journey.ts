/*
 * Drives the cleanup page as one signed-in user: a removal is scheduled and its day passes, a
 * deletion is done with remote keys alone, and Back returns from a title to its list. Locators are
 * looked up afresh at each use, so one made before a navigation also serves after it.
 */
import { expect } from 'vitest'
import { it } from './app.ts'
import { focusIsOn, press, walkDownTo } from './remote.ts'

const as = 'anna@orvan.test'

it('a scheduled title shows on home, and is gone when its day has come', async ({ house, visit }) => {
  const page = await visit({ as })
  await page.goto('admin/cleanup')
  const row = page.getByRole('region', { name: 'Library cleanup' }).getByRole('listitem').first()
  // Taken before scheduling, because it identifies the title later: in another region, on another
  // page and, by its last segment, in the API.
  const address = (await row.getByRole('link').getAttribute('href')) ?? ''
  await row.getByRole('checkbox').check()
  await page.getByRole('button', { name: 'Schedule', exact: true }).click()
  await page.getByRole('textbox', { name: 'Leaves in (days)' }).fill('1')
  await page.getByRole('dialog').getByRole('button', { name: 'Schedule' }).click()
  const leaving = page.getByRole('region', { name: 'Leaving soon' }).locator(`a[href="${address}"]`)
  await leaving.waitFor()

  await page.goto('home')
  await leaving.waitFor()
  // 86 460 seconds: a minute past the one day entered in the dialog.
  await house.control.advance(86_400 + 60)
  expect((await page.request.get(`api/v1/items/${address.split('/').at(-1)}`)).status()).toBe(404)
})

it('a remote is enough to try a deletion and to carry it out', async ({ visit }) => {
  const page = await visit({ as, device: 'tv' })
  await page.goto('admin/cleanup')
  await page.getByRole('checkbox').first().focus()
  await press(page, 'Enter')
  await page.getByRole('button', { name: 'Delete now' }).focus()
  await press(page, 'Enter')

  const sheet = page.getByRole('dialog')
  await focusIsOn(sheet.getByRole('list', { name: 'Selection' }))
  await walkDownTo(sheet.getByRole('checkbox'))
  await press(page, 'Enter', 'ArrowDown', 'Enter')
  await sheet.getByText('Nothing was changed.').waitFor()
  // The trial has to leave the sheet open with the focus here, since the next keys start from this
  // button: one step right, then Enter, begins the deletion.
  await focusIsOn(sheet.getByRole('button', { name: 'Dry run' }))
  await press(page, 'ArrowRight', 'Enter')

  await page.getByText('Cleanup of 1 title started.').waitFor()
  await focusIsOn(page.getByRole('button', { name: 'Watched by everyone' }))
})

it('Back leads from a title to its row, in the view that listed it', async ({ visit }) => {
  const page = await visit({ as, device: 'tv' })
  await page.goto('admin/cleanup')
  const view = page.getByRole('button', { name: 'Low rating' })
  await view.focus()
  await press(page, 'Enter')
  const list = page.getByRole('region', { name: 'Library cleanup' })
  // Without this wait the tenth row could still belong to the view before.
  await list.locator('[aria-busy="false"]').waitFor()
  const title = list.getByRole('listitem').nth(9).getByRole('link')
  const name = await title.innerText()
  await title.focus()
  await press(page, 'Enter')
  await page.getByRole('link', { name: 'Play' }).first().waitFor()

  await press(page, 'Escape')
  await focusIsOn(list.getByRole('link', { name, exact: true }))
  expect(await view.getAttribute('aria-pressed')).toBe('true')
})
