/*
 * Plays albums and compares what the music bar says with the audio elements that really sound. The
 * queue belongs to the profile, so a change on one page is checked on another, and a test may find
 * music left by the one before. Trailers and films share the sound with the music, and a lost
 * network holds it up; in both cases the state of the elements is what counts.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { it } from './app.ts'

const as = 'olga@orvan.test'

const audio = (page: Page) =>
  page.evaluate(() => {
    // Paused elements are left out, so the result has one entry for each that sounds: http: for a
    // track streamed from the server, blob: for one held in memory, and an empty list for silence.
    // Two entries would mean two tracks at once.
    const sounding = [...document.querySelectorAll<HTMLAudioElement>('#music-host audio')].filter(
      (each) => !each.paused,
    )
    return sounding.map(({ src }) => new URL(src).protocol)
  })

it('plays an album track by track, and shows its queue on every device of the profile at once', async ({ visit }) => {
  const page = await visit({ as })
  await page.goto('album/arrivals')
  await page.getByRole('button', { name: 'Play', exact: true }).click()
  const bar = page.getByRole('region', { name: 'Music player' })
  await bar.getByRole('button', { name: 'Pause' }).waitFor()
  expect(await audio(page)).toEqual(['http:'])

  // The next track is in memory before this one ends; until then its element holds a moment of silence.
  await page.waitForFunction(() =>
    [...document.querySelectorAll<HTMLAudioElement>('#music-host audio[src^="blob:"]')].some(
      ({ duration }) => duration > 1,
    ),
  )
  await page.evaluate(() => {
    // Jumps to one second before the end, so the change of track happens by itself. Elements that
    // are paused are left alone, as they may hold the next track.
    for (const each of document.querySelectorAll<HTMLAudioElement>('#music-host audio')) {
      if (!each.paused) each.currentTime = each.duration - 1
    }
  })
  await bar.getByText('You Were the Weather', { exact: true }).waitFor()
  // Polled, because both elements may sound for a moment during the change.
  await expect.poll(() => audio(page)).toEqual(['blob:'])

  const phone = await visit({ as, device: 'phone' })
  await phone.goto('now-playing')
  await phone.getByRole('heading', { name: 'You Were the Weather' }).waitFor()
  await phone.getByRole('button', { name: 'Open the queue' }).click()
  await phone.getByRole('button', { name: 'Remove Lowlands from the queue' }).click()
  await bar.getByRole('link').click()
  // The phone removed a track and the other page shows the shorter queue; the shuffle then goes
  // the opposite way.
  await page.getByText('8 tracks').waitFor()
  await page.getByRole('button', { name: 'Shuffle' }).click()
  await phone.getByText('Shuffle is on').waitFor()
  // What plays is not disturbed by any of it.
  expect(await audio(page)).toEqual(['blob:'])
})

it('offers to go on with the music until its bar is closed', async ({ visit }) => {
  const page = await visit({ as: 'anna@orvan.test' })
  await page.goto('album/black-nave')
  await page.getByRole('button', { name: 'Play', exact: true }).click()
  const bar = page.getByRole('region', { name: 'Music player' })
  await bar.getByRole('button', { name: 'Pause' }).waitFor()
  await page.goto('home')
  // After a new page load the bar offers Play and does not start by itself.
  await bar.getByRole('button', { name: 'Play', exact: true }).waitFor()
  await bar.getByRole('button', { name: 'Close music player' }).click()
  await bar.waitFor({ state: 'detached' })
  await page.goto('library/music')
  await page.getByRole('link', { name: 'Resume music' }).click()
  await page.getByRole('heading', { name: 'Umbrella Days' }).waitFor()
  expect(await bar.count()).toBe(0)
})

it('waits while a trailer plays, as a film in the mini player does', async ({ visit }) => {
  const page = await visit({ as: 'anna@orvan.test' })
  await page.goto('album/arrivals')
  await page.getByRole('button', { name: 'Play', exact: true }).click()
  const bar = page.getByRole('region', { name: 'Music player' })
  await bar.getByRole('button', { name: 'Pause' }).waitFor()
  await page.goto('film/a-cure-for-echoes')
  await bar.getByRole('button', { name: 'Play', exact: true }).click()
  // Where the track comes from does not matter here, so the length is compared and not the
  // protocol.
  await expect.poll(() => audio(page)).toHaveLength(1)
  const trailer = page.getByRole('button', { name: 'Play A Cure for Echoes', exact: true })
  await trailer.click()
  await expect.poll(() => audio(page)).toEqual([])

  await page.getByRole('link', { name: 'Play', exact: true }).click()
  // Without a video this is Number(undefined), or NaN, which is not above 0, so the wait goes on.
  await page.waitForFunction(() => Number(document.querySelector('video')?.currentTime) > 0)
  await page.getByRole('button', { name: 'Minimise the player' }).click()
  const film = page.getByRole('region', { name: 'Mini player' })
  await film.getByRole('button', { name: 'Pause' }).waitFor()
  await trailer.click()
  await film.getByRole('button', { name: 'Play', exact: true }).waitFor()
})

it('goes on when the network returns, however often Next was pressed without it', async ({ visit }) => {
  const page = await visit({ as: 'anna@orvan.test' })
  await page.goto('album/arrivals')
  // The bar may offer to go on with the music of the test before.
  await page.getByRole('main').getByRole('button', { name: 'Play', exact: true }).click()
  const bar = page.getByRole('region', { name: 'Music player' })
  await bar.getByRole('button', { name: 'Pause' }).waitFor()
  // Cuts off the whole browser context, so at most what is in memory can still play.
  await page.context().setOffline(true)
  // The first of them may be in memory already.
  for (let presses = 0; presses < 3; presses++) await bar.getByRole('button', { name: 'Next' }).click()
  await bar.getByText('No network').waitFor()
  await page.context().setOffline(false)
  await bar.getByRole('button', { name: 'Pause' }).waitFor()
  // One sounding element: the presses made without a network must not each start a track of their
  // own once it returns.
  await expect.poll(() => audio(page)).toHaveLength(1)
})
