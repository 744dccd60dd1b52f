/*
 * Visits shared links without an account, on a phone and on a television. The first journey has an
 * account create a link through the API, uses it as a stranger and then withdraws it during
 * playback. The second works with sample links and checks that a remote can reach and leave the
 * player.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { it } from './app.ts'
import { focusIsOn, press } from './remote.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/**
 * The current playing time in seconds; it waits for a video element to exist.
 */
const position = (page: Page) => page.locator('video').evaluate((video: HTMLVideoElement) => video.currentTime)

it('a stranger watches with a PIN and saves the file, until the link is revoked', async ({ visit }) => {
  const anna = await visit({ as: 'anna@orvan.test' })
  const terms = { watch: true, max_devices: 1, pin: '135790', save_as_file: true }
  const data = { kind: 'title', ref: 'saltmarsh', expires_in_days: 1, ...terms }
  const link = await (await anna.request.post('api/v1/me/public-links', { data })).json()

  const guest = await visit({ device: 'phone' })
  const ofAccounts: string[] = []
  // Notes each request to the accounts' API, which a guest's page must not touch; the list has to
  // be empty after watching.
  guest.on('request', (request) => request.url().includes('/api/') && ofAccounts.push(request.url()))
  await guest.goto(`p/${link.token}`)
  // Index 1 is the second entry, which is why the file name must begin with "Saltmarsh 1x2".
  await guest.getByLabel('Episode').selectOption({ index: 1 })
  await button(guest, 'Save as file').click()
  await guest.getByLabel('Viewing PIN').fill('135790')
  // Unlocking leads straight to the download, so the wait has to be running before the button is
  // pressed.
  const [download] = await Promise.all([guest.waitForEvent('download'), button(guest, 'Unlock').click()])
  expect(download.suggestedFilename()).toMatch(/^Saltmarsh 1x2 /)
  await download.cancel()

  // The link's only place is this browser's, also on its next visit.
  await guest.reload()
  await button(guest, 'Watch').click()
  await expect.poll(() => position(guest)).toBeGreaterThan(0)
  expect(ofAccounts).toEqual([])

  await anna.request.delete(`api/v1/me/public-links/${link.id}`)
  // Jumps to one minute before the end so that the player needs a part of the film it is unlikely
  // to hold, and meets the refusal soon.
  await guest.locator('video').evaluate((video: HTMLVideoElement) => {
    video.currentTime = video.duration - 60
  })
  await guest.getByRole('heading', { name: 'This link no longer works' }).waitFor()
  expect(await guest.getByText('works until').count()).toBe(0)
  await guest.reload()
  await guest.getByRole('heading', { name: 'This link no longer works' }).waitFor()
})

it('a remote starts, steers and closes a guest’s film, and walks through a list', async ({ visit }) => {
  const tv = await visit({ device: 'tv' })
  await tv.goto('p/sample-film')
  await focusIsOn(button(tv, 'Watch'))
  await press(tv, 'Enter')
  await focusIsOn(tv.locator('video'))
  await expect.poll(() => position(tv)).toBeGreaterThan(0)
  // Enter pauses first, so a position past 20 comes from the two steps to the right and not from
  // the film running on.
  await press(tv, 'Enter', 'ArrowRight', 'ArrowRight')
  await expect.poll(() => position(tv)).toBeGreaterThan(20)
  expect(await tv.locator('video').evaluate((video: HTMLVideoElement) => video.paused)).toBe(true)
  await press(tv, 'ArrowDown')
  await focusIsOn(tv.getByRole('combobox').first())

  // Closing the player must also tell the server that playback has ended, so the request is
  // awaited together with the key press.
  await Promise.all([tv.waitForRequest(/\/stop$/), press(tv, 'Escape')])
  await focusIsOn(button(tv, 'Watch'))

  await tv.goto('p/sample-list')
  await focusIsOn(tv.getByRole('link', { name: 'Open Orvan' }))
  await press(tv, 'ArrowDown')
  await tv.locator('li:focus').waitFor()
})
