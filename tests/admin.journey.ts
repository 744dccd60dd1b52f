/*
 * Takes an administrator through storage, backups and jobs, first with a pointer and files, then
 * with nothing but a remote's keys. Locators are looked up anew at each use, so `first()` may mean
 * another row or job once the list has changed. `house.control` moves the server's work on and
 * makes an earlier proof of identity too old.
 */
import { expect } from 'vitest'
import { it } from './app.ts'
import { focusIsOn, press, pressOn, walkDownTo } from './remote.ts'

const as = 'anna@orvan.test'

it('sets a cap, and takes a backup from its making to its restore', async ({ visit, house }) => {
  const page = await visit({ as })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await page.goto('admin')
  await button('Streams').click()
  await page.getByRole('img', { name: /^Streams over 30 days/ }).waitFor()

  await button('Storage').first().click()
  const cap = page.locator('[name="image_cache-cap"]')
  await cap.fill('abc')
  await pressOn(cap)
  await page.getByRole('alert').getByText('Invalid value.').waitFor()
  // A decimal comma is accepted, and the field shows 1.5 once it is stored.
  await cap.fill('1,5')
  await pressOn(cap)
  await page.getByText('Over the cap').waitFor()
  expect(await cap.inputValue()).toBe('1.5')

  await button('Backups').click()
  const rows = page.locator('main li')
  await button('Create a backup').click()
  // Twenty backups are there from the start; the new one makes 21, and the import below 22.
  await expect.poll(() => rows.count()).toBe(21)
  house.control.advance(10)
  // Listening starts before the click, since a quick download could otherwise be missed.
  const downloading = page.waitForEvent('download')
  await rows.first().getByRole('link', { name: 'Download' }).click()
  const file = await (await downloading).path()

  const chooser = page.locator('input[type="file"]')
  // Name and type fit a backup but the content does not, so the refusal has to come from looking
  // inside.
  await chooser.setInputFiles({ name: 'notes.gz', mimeType: 'application/gzip', buffer: Buffer.from('notes') })
  await page.getByText('This file is not an Orvan backup').waitFor()

  // An upload is not sent twice, so it cannot bring up the dialog by itself.
  house.control.addFault({ path: '*/backups/import', times: 1, status: 403, code: 'step_up_required' })
  await chooser.setInputFiles(file)
  await page.getByText("Administration asks you to confirm it's you").waitFor()
  await button('Try again').click()
  // The fault was spent on the first attempt. The file has to be chosen again, as `Try again` does
  // not send it.
  await chooser.setInputFiles(file)
  await expect.poll(() => rows.count()).toBe(22)

  await rows.getByRole('button', { name: 'Restore' }).first().click()
  await rows.getByRole('button', { name: 'Restore and restart' }).click()
  await page.getByText('The server is restarting').waitFor()
  expect(await button('Import a backup').isDisabled()).toBe(true)
  house.control.advance(10)
})

it('cancels a job by remote control, and asks for a proof that has grown old', async ({ visit, house }) => {
  const page = await visit({ as, device: 'tv' })
  await page.goto('admin?tab=jobs')
  // Matches the jobs that can still be cancelled, so after one is cancelled `first()` is the next
  // job's button.
  const cancels = page.getByRole('button', { name: /^Cancel the job/ })
  const keep = page.getByRole('button', { name: 'Keep it' })
  await cancels.first().waitFor()
  await page.getByRole('button', { name: 'Jobs', exact: true }).focus()
  await press(page, 'ArrowRight')
  await focusIsOn(page.getByRole('button', { name: 'Alerts', exact: true }))
  await page.getByRole('button', { name: 'Resources' }).focus()
  await walkDownTo(cancels.first())
  await press(page, 'Enter')
  await focusIsOn(keep)
  // Escape has to close the question without cancelling, and hand the focus back to the button
  // that opened it.
  await press(page, 'Escape')
  await focusIsOn(cancels.first())

  await press(page, 'Enter')
  await focusIsOn(keep)
  await press(page, 'ArrowRight', 'Enter')
  const cancelled = page.locator('[data-job]').first()
  await cancelled.getByText('Cancelled by an administrator.').waitFor()
  // Its buttons have gone; the remote goes on from its row.
  await focusIsOn(cancelled)
  await press(page, 'ArrowDown')
  await focusIsOn(cancels.first())

  // 31 times 60 is 1860, enough for the proof given at sign-in to count as too old.
  house.control.advance(31 * 60)
  await page.reload()
  const prove = page.getByRole('button', { name: 'Use my password' })
  await prove.waitFor()
  await press(page, 'Escape')
  // Dismissing the prompt must not leave a dead end: from here Enter brings it up again.
  await focusIsOn(page.getByRole('button', { name: 'Try again' }))
  await press(page, 'Enter')
  await prove.click()
  await page.locator('input[type="password"]').fill('harbour lights')
  await press(page, 'Enter')
  await page.locator('[data-job]').first().waitFor()
  await focusIsOn(page.getByRole('button', { name: 'Jobs', exact: true }))
})
