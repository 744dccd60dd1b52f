/*
 * Moves a running film between two pages of one account and checks both ends after each step. The
 * helpers read the video element itself, so a test sees path, pause and position as they are, not
 * as the controls show them. A refused move must leave both players where they were.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { it } from './app.ts'

const as = 'olga@orvan.test'
const film = 'a-coat-for-every-weather'

interface Playing {
  path: string
  paused: boolean
  position: number
}

/** What the page's player shows; nothing without one. */
const playing = (page: Page): Promise<Playing | undefined> =>
  page.evaluate(() => {
    const video = document.querySelector<HTMLVideoElement>('#player-host video')
    // Below 2 the video has no frame to show yet, which counts as having no player.
    if (!video || video.readyState < 2) return
    return { path: location.pathname, paused: video.paused, position: video.currentTime }
  })

/**
 * Waits until the film with this id runs under the base path, then reads once more, because the
 * poll hands no value back.
 */
async function plays(page: Page, id: string): Promise<Playing> {
  const here = () => playing(page)
  await expect.poll(here, { timeout: 30_000 }).toMatchObject({ path: `/media/play/${id}`, paused: false })
  return (await here()) as Playing
}

/**
 * Opens the choice of devices by the page's own event, so no control of the player has to be
 * visible.
 */
async function sendTo(page: Page): Promise<void> {
  await page.evaluate(() => dispatchEvent(new Event('orvan:handoff')))
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Continue on/ })
    .click()
}

it('moves a film to another device and back, or leaves both as they were', async ({ visit }) => {
  const tv = await visit({ as })
  await tv.goto('home')
  await tv.locator('html[data-hub="open"]').waitFor({ state: 'attached' })
  await tv.keyboard.press('Tab')

  const phone = await visit({ as, device: 'phone' })
  await phone.goto('home')
  const started = Date.now()
  await phone.goto(`play/${film}?t=600`)
  await plays(phone, film)
  const badge = (page: Page) => page.locator('.player').getByText('Private', { exact: true })
  // The controls stay while it is paused.
  await phone.keyboard.press('k')
  await phone.getByRole('button', { name: 'Watch privately' }).click()
  await badge(phone).waitFor()
  await phone.keyboard.press('k')
  await plays(phone, film)

  await sendTo(phone)
  const there = await plays(tv, film)
  await badge(tv).waitFor({ state: 'attached' })
  expect(there.position).toBeGreaterThanOrEqual(600)
  // The film cannot have run longer than the clock since `started`: if 20 seconds have passed, the
  // position lies from 600 to below 620.
  expect(there.position).toBeLessThan(600 + (Date.now() - started) / 1000)
  await expect.poll(() => new URL(phone.url()).pathname).toBe('/media/home')

  await phone.getByRole('button', { name: 'Here', exact: true }).click()
  expect((await plays(phone, film)).position).toBeGreaterThanOrEqual(there.position)
  await badge(phone).waitFor({ state: 'attached' })
  // Taking the film back has to end the player on the other side, or both would go on.
  await expect.poll(() => playing(tv)).toBeUndefined()

  const other = 'three-suitcases'
  await tv.goto(`play/${other}`)
  await plays(tv, other)
  await sendTo(phone)
  await tv.getByRole('dialog').getByRole('button', { name: 'Not now' }).click()
  await phone.getByText(/declined it$/).waitFor()
  // The sender keeps its film, but paused, while the device that declined plays on.
  await expect.poll(() => playing(phone)).toMatchObject({ path: `/media/play/${film}`, paused: true })
  expect(await playing(tv)).toMatchObject({ path: `/media/play/${other}`, paused: false })
})
