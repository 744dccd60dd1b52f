/*
 * Journeys through the player: minimising, reloading, changing devices, moving on to the next
 * episode and steering with a remote. Most start from `viewer`, which turns the tips off so that
 * none covers the controls, and then follow the `video` element itself, since its clock and its
 * `paused` tell more than the buttons do. Positions far into the film show that a jump has worked,
 * as plain playing would not reach them within a test.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { House, Visitor } from '../scripts/visit.ts'
import { it } from './app.ts'
import { focusIsOn, press } from './remote.ts'

const FILM = 'a-cure-for-echoes'

/** Somebody who has seen all the tips. */
async function viewer(visit: (visitor?: Visitor) => Promise<Page>, visitor: Visitor = {}): Promise<Page> {
  // What a test passes comes last in the spread, so it can replace the account too.
  const page = await visit({ as: 'anna@orvan.test', ...visitor })
  // Sent before a page of the app is opened, so the first one already knows that no tips are
  // wanted.
  await page.request.put('api/v1/me/hints', { data: { enabled: false } })
  return page
}

/**
 * The function runs in the page and cannot see `seconds`, so the value is handed over as an
 * argument. A `readyState` above 2 means that there is data to go on with, not just the current
 * frame.
 */
const playsPast = (page: Page, seconds: number) =>
  page.waitForFunction((wanted) => {
    const video = document.querySelector('video')
    return video && !video.paused && video.readyState > 2 && video.currentTime > wanted
  }, seconds)

const isPaused = (page: Page) => page.locator('video').evaluate((video) => (video as HTMLVideoElement).paused)

const timeOf = (page: Page) => page.locator('video').evaluate((video) => (video as HTMLVideoElement).currentTime)

/**
 * The log holds earlier stops too, so the latest one is taken.
 */
const lastStop = (house: House) => house.control.playbackLog().findLast(({ kind }) => kind === 'stop')

it('a film goes on while one browses, and after a reload', async ({ house, visit }) => {
  const page = await viewer(visit)
  await page.goto(`film/${FILM}`)
  await page.getByRole('link', { name: 'Play', exact: true }).click()
  await playsPast(page, 1)
  // The controls stay while the film is paused, and while the keyboard is on one of them.
  await page.keyboard.press('k')
  // A click on the slider lands in its middle, which is about 3500 s into this film.
  await page.getByRole('slider', { name: 'Position' }).click()
  const minimise = page.getByRole('button', { name: 'Minimise the player' })
  await minimise.press('k')
  // Nobody waits 1000 seconds here: only the jump to the middle can bring the film past this.
  await playsPast(page, 1000)

  await minimise.click()
  await page.getByRole('region', { name: 'Mini player' }).waitFor()
  await page.getByRole('link', { name: 'Series' }).first().click()
  await page.waitForURL('**/library/series')
  await playsPast(page, 1000)

  // The bar that offers a reload goes as soon as the server answers, so this page loses it for good.
  await page.evaluate(() => {
    window.fetch = () => Promise.reject(new TypeError('Failed to fetch'))
  })
  await page.getByRole('link', { name: 'Films' }).first().click()
  const reload = page.getByRole('status').getByRole('button', { name: 'Reload' })
  await Promise.all([page.waitForEvent('load'), reload.click()])
  await page.getByRole('region', { name: 'Mini player' }).waitFor()
  await playsPast(page, 1000)
  // Closed where it came back, it would have nothing to tell.
  await playsPast(page, (await page.evaluate(() => document.querySelector('video')?.currentTime ?? 0)) + 2)

  await page.getByRole('button', { name: 'Close the player' }).click()
  // A precision of -3 allows a difference of up to 500, so a stop between 3000 and 4000 passes.
  // That leaves room for the seconds played since the click.
  await expect.poll(() => lastStop(house)?.body).toMatchObject({ position_s: expect.closeTo(3500, -3) })
  await expect.poll(() => page.locator('video').count()).toBe(0)
})

it('the controls of a film that plays hide from the eye, not from a screen reader', async ({ visit }) => {
  const page = await viewer(visit, { device: 'phone' })
  await page.goto(`play/${FILM}`)
  await playsPast(page, 0)
  // Only now are the controls hidden from the eye; checked earlier, the tree would prove nothing.
  await page.locator('.player.idle').waitFor()
  const devtools = await page.context().newCDPSession(page)
  const { nodes } = await devtools.send('Accessibility.getFullAXTree')
  // Ignored nodes are those that a screen reader does not get to hear of.
  const names = nodes.filter(({ ignored }) => !ignored).map(({ name }) => name?.value)
  expect(names).toEqual(expect.arrayContaining(['Pause', 'Position', 'Audio and subtitles']))
  // A real click would move the pointer and bring the controls back first, while a screen reader
  // presses the button as it is.
  await page.getByRole('button', { name: 'Pause' }).dispatchEvent('click')
  await expect.poll(() => isPaused(page)).toBe(true)
})

it('the browser’s own reload neither winds a film back nor starts it or makes it public', async ({ visit }) => {
  const page = await viewer(visit)
  // Awaited from before the first page, which is what starts the worker.
  const started = page.context().waitForEvent('serviceworker')
  await page.goto(`play/${FILM}?t=0`)
  await playsPast(page, 0)
  await page.keyboard.press('k')
  await page.getByRole('button', { name: 'Watch privately' }).click()
  await page.getByRole('slider', { name: 'Position' }).click()
  await page.waitForFunction(() => Number(document.querySelector('video')?.currentTime) > 1000)
  // What a page sends as it goes is lost when it has to wait for the worker.
  const worker = await started
  // Until the worker controls the page, requests pass it by in any case, and the check would hold
  // for the wrong reason.
  await page.waitForFunction(() => navigator.serviceWorker.controller)
  // The list stays in the worker and grows there; the handle lets the test read it after the
  // requests.
  const heard = await worker.evaluateHandle(() => {
    const paths: string[] = []
    addEventListener('fetch', (event) =>
      paths.push(new URL((event as Event & { request: Request }).request.url).pathname),
    )
    return paths
  })
  await page.evaluate(() => Promise.all(['api/v1/meta', 'manifest.webmanifest'].map((path) => fetch(`/media/${path}`))))
  const calls = (await heard.jsonValue()).filter((path) => !path.startsWith('/media/m/'))
  // Both were fetched, but the worker heard only of the manifest: calls to the API go straight to
  // the network. The pieces of the film are filtered out above, since they may come at any time.
  expect(calls).toEqual(['/media/manifest.webmanifest'])

  await page.reload()
  await expect.poll(() => timeOf(page)).toBeGreaterThan(1000)
  expect(await isPaused(page)).toBe(true)
  const { watch } = await (await page.request.get(`api/v1/items/${FILM}`)).json()
  // The server has to know the place as well, within 500 s of 3500, so the reload has not written
  // the start over it.
  expect(watch.position_s).toBeCloseTo(3500, -3)
  await page.locator('.player').getByText('Private', { exact: true }).waitFor()
})

it('a film in the mini player waits while another screen takes the whole page', async ({ visit }) => {
  const page = await viewer(visit)
  await page.goto(`play/${FILM}?t=100`)
  await playsPast(page, 100)
  await page.keyboard.press('k')
  await page.getByRole('button', { name: 'Minimise the player' }).click()
  const mini = page.getByRole('region', { name: 'Mini player' })
  await mini.getByRole('button', { name: 'Play', exact: true }).click()
  await playsPast(page, 100)
  await page.getByRole('button', { name: /^Profile menu/ }).click()
  await page.getByRole('button', { name: 'Switch profile' }).click()
  await page.waitForURL('**/who')
  // The page for choosing a profile has no room for the mini player, so the film must not be heard
  // from behind it.
  await expect.poll(() => isPaused(page)).toBe(true)
  await page.goBack()
  // A button named `Play` means that the film is still paused: coming back does not start it.
  await mini.getByRole('button', { name: 'Play', exact: true }).waitFor()
})

it('a film goes on where another device has come to, also in the tab that played it before', async ({ visit }) => {
  const page = await viewer(visit)
  await page.goto(`play/${FILM}?t=100`)
  await playsPast(page, 100)
  await page.goto('home')
  const other = await viewer(visit)
  await other.goto(`play/${FILM}?t=3000`)
  // To open a film is not to watch it.
  await playsPast(other, 3002)
  await other.keyboard.press('k')
  await other.getByRole('button', { name: 'Close the player' }).click()
  await other.waitForURL('**/home')
  await page.goto(`film/${FILM}`)
  // The other device stopped just after 3002 s, which is 50:02, so any minute from 50 to 59 fits.
  await page.getByRole('link', { name: /^Continue from 5\d:/ }).click()
  await playsPast(page, 100)
  // The wait above would also hold at the old place near 100 s; this tells the two apart.
  expect(await timeOf(page)).toBeGreaterThan(3000)
})

it('an episode leads to the next one', async ({ house, visit }) => {
  const page = await viewer(visit)
  const [first, second] = ['atlas-of-the-deep-s1e01', 'atlas-of-the-deep-s1e02']
  // Made short enough to watch: skipping the intro leads to 30, the credits start at 31, and the 9
  // s left until 40 fit the single digit awaited below.
  const markers = [
    { kind: 'intro' as const, start_s: 0, end_s: 30 },
    { kind: 'credits' as const, start_s: 31, end_s: 40 },
  ]
  house.control.changeTitle({ item_id: first, seconds: 40, markers })
  await page.goto(`play/${first}?t=0`)
  await playsPast(page, 0)
  // All three start together, as the countdown could come and go while the test waited for one
  // after the other.
  await Promise.all([
    playsPast(page, 30),
    page.getByText(/^Next episode in \d s$/).waitFor(),
    page.getByRole('button', { name: 'Skip intro' }).click(),
  ])
  await page.waitForURL(`**/play/${second}`)
  await playsPast(page, 0)
  await expect.poll(() => page.title()).toContain('S1E2')
})

it('a remote reaches the tips that lie over a film', async ({ visit }) => {
  // The others here want no tips.
  const page = await visit({ as: 'olga@orvan.test', device: 'tv' })
  // The page asks for the tips while it loads, so the wait has to be there before it is opened.
  await Promise.all([page.waitForResponse('**/me/hints'), page.goto(`play/${FILM}`)])
  await playsPast(page, 0)
  for (const [tip, control] of [
    ['dual_subtitles', 'Audio and subtitles'],
    ['fold_player', 'Minimise the player'],
    ['skip_30', 'Forward 10 seconds'],
  ] as const) {
    const bubble = page.locator(`[data-hint=${tip}]`)
    // It brings the controls back, and with them the tip.
    await press(page, 'ArrowDown')
    await bubble.waitFor()
    await page.getByRole('button', { name: control }).focus()
    // The tip for minimising lies below its button and the others above theirs, so the arrow
    // differs.
    await press(page, tip === 'fold_player' ? 'ArrowDown' : 'ArrowUp')
    await focusIsOn(bubble.getByRole('button'))
    await press(page, 'Enter')
    // One tip has to be gone before the next can be expected.
    await bubble.waitFor({ state: 'detached' })
  }
})

it('a remote steers the player', async ({ house, visit }) => {
  const page = await viewer(visit, { device: 'tv' })
  // The film starts at 100, and the two presses below bring it past 120, into an intro that begins
  // at 118.
  house.control.changeTitle({ item_id: FILM, markers: [{ kind: 'intro', start_s: 118, end_s: 200 }] })
  await page.goto(`play/${FILM}?t=100`)
  // The controls take the focus with them when they go, so its way is noted as it moves.
  const way = await page.evaluateHandle(() => {
    const names: (string | null)[] = []
    addEventListener('focusin', ({ target }) => names.push((target as Element).getAttribute('aria-label')))
    return names
  })
  const lastReached = () => way.evaluate((names) => names.at(-1))
  await playsPast(page, 100)
  await page.locator('.player.idle').waitFor()
  // Without controls the arrows seek, and go on seeking once these are there, and an intro that can be skipped.
  await press(page, 'ArrowRight', 'ArrowRight')
  await playsPast(page, 120)
  await page.getByRole('button', { name: 'Skip intro' }).waitFor()
  expect(await lastReached()).toBe('Position')
  // There OK pauses, and plays on.
  await press(page, 'Enter')
  await expect.poll(() => isPaused(page)).toBe(true)
  await press(page, 'Enter')
  await expect.poll(() => isPaused(page)).toBe(false)

  await page.locator('.player.idle').waitFor()
  await press(page, 'ArrowUp', 'Enter')
  // The name was noted when the focus arrived, before Enter paused the film and the focus was on
  // `Play`.
  expect(await lastReached()).toBe('Pause')
  const play = page.getByRole('button', { name: 'Play', exact: true })
  await focusIsOn(play)
  // A pause by the remote's own key brings the controls back to be used, too.
  await press(page, 'Enter')
  await page.locator('.player.idle').waitFor()
  await press(page, 'MediaPlayPause')
  await focusIsOn(play)
  await press(page, 'Escape')
  await page.waitForURL('**/home')
  // Back leaves the player but not the film: the video is still in the page, and still paused.
  expect(await isPaused(page)).toBe(true)
})
