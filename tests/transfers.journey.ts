/*
 * Checks that a download reaches the device despite interruptions, plays without a network, and
 * stays within reach while the server is silent. Both tests first shape the server through
 * `house.control`, then order the film through the API and let an open page fetch it. Only when
 * the transfer is complete do they cut the connection or hold back the answers.
 */
import { expect } from 'vitest'
import { it } from './app.ts'

const FILM = 'a-cure-for-echoes'
/**
 * 16,777,216 bytes: the step in which progress is counted here and from which a transfer resumes.
 */
const PART = 2 ** 24

it('a film sent to this device arrives through a cut line, a reload and an expired address, and plays offline', async ({
  house: { control },
  visit,
}) => {
  control.setOffline({ prepare_ms: 0, file_bytes: 2.5 * PART })
  // The file has 2.5 parts, so a line that ends at 0.6 breaks after 1.5 of them. Only the whole
  // part counts as held, which is the `PART` expected below.
  control.setDownloadLine({ ends_at: 0.6 })
  const page = await visit({ as: 'anna@orvan.test' })
  await page.request.put('api/v1/me/hints', { data: { enabled: false } })
  await page.request.post('api/v1/offline/downloads', { data: { item_id: FILM, preset: 'phone' } })
  // Listening starts before the page opens, as the worker may appear while it loads.
  const transferred = page.waitForEvent('worker')
  await page.goto(`film/${FILM}`)
  const held = () => control.heldDownloads().find(({ item_id }) => item_id === FILM)
  await expect.poll(held, { timeout: 30_000 }).toMatchObject({ bytes_done: PART })
  expect((await transferred).url()).toContain('transfer-worker')

  control.expireDownloadUrls(410)
  control.setDownloadLine({})
  await page.reload()
  await page.getByText('Downloaded').waitFor()
  // The last request starts at byte 16,777,216, so the part already held was not fetched again.
  expect(control.downloadLog().at(-1)?.range).toBe(`bytes=${PART}-`)

  // The worker keeps the application; the subtitles and markers come last of the download.
  await page.evaluate(() => navigator.serviceWorker.ready)
  await expect.poll(() => control.playbackLog().at(-1)?.kind).toBe('stop')
  await page.waitForLoadState('networkidle')
  await page.context().setOffline(true)
  await page.goto(`play/${FILM}?t=100`)
  await page.waitForFunction(() => {
    const video = document.querySelector('video')
    // A blob address means that the video comes from the device. Playback starts at 100, so
    // passing 101 shows that it runs and was not merely positioned.
    return video?.src.startsWith('blob:') && video.currentTime > 101
  })
  await page.keyboard.press('k')
  await page.getByText('A Cure for Echoes').first().waitFor()

  await page.context().setOffline(false)
  const position = async () => (await (await page.request.get(`api/v1/items/${FILM}`)).json()).watch?.position_s ?? 0
  // The film was watched offline, so the position reaches the server only some time after the
  // network is back.
  await expect.poll(position, { timeout: 30_000 }).toBeGreaterThan(100)
})

it('the downloads are shown after the first deadline that a silent server lets pass, and a late answer opens the rest', async ({
  house: { control },
  visit,
}) => {
  control.setOffline({ prepare_ms: 0, file_bytes: 0 })
  const page = await visit({ as: 'daniel@orvan.test' })
  await page.request.put('api/v1/me/hints', { data: { enabled: false } })
  await page.request.post('api/v1/offline/downloads', { data: { item_id: FILM, preset: 'phone' } })
  await page.goto('trip')
  await page.locator('li[data-state=ready]').waitFor({ timeout: 30_000 })

  let answer = () => {}
  const answered = new Promise<void>((resolve) => {
    answer = resolve
  })
  // Requests are held rather than refused, so the page sees a server that says nothing until
  // `answer` is called.
  await page.route('**/api/v1/**', (route) => answered.then(() => route.continue()))
  // The clock stands still, so no second deadline can pass.
  await page.clock.install()
  await page.clock.pauseAt(Date.now() + 1000)
  await page.goto('home')
  await page.clock.runFor(5000)
  const shelf = page.getByTestId('offline-shelf')
  await shelf.getByText('A Cure for Echoes').waitFor()

  answer()
  await page.clock.resume()
  await page.getByRole('button', { name: 'Profile menu: Daniel' }).waitFor()
  await expect.poll(() => shelf.count()).toBe(0)
})
