/*
 * Lists the screens of the player for films and music, and those where one account uses two
 * devices. Most film places start at a given second and go through `pause`, so that the picture
 * and the controls hold still. Music places build on `playAlbum` and `openMusic`. For two devices,
 * `at` sets up the other one with `elsewhere` before the visitor's own page loads.
 */
import type { Page } from 'playwright-core'
import type { House } from '../visit.ts'
import type { Place } from './place.ts'

/** Signed in on two devices. */
const OLGA = 'olga@orvan.test'
/** Several versions, three sounds, and subtitles of each kind. */
const FILM = 'applause-for-the-fire-brigade'
const EPISODE = 'atlas-of-the-deep-s1e01'
/** The server has no room for it. */
const BUSY = 'a-dog-called-tuesday'
/** Its songs have words. */
const ALBUM = '/album/black-nave'

/**
 * An empty `played` has length 0, which counts as false, so this waits for actual playback and not
 * just for a video element.
 */
const plays = (page: Page) => page.waitForFunction(() => document.querySelector('video')?.played.length)

/** Its controls stay while it is paused. A film that was paused at the place before comes back so. */
async function pause(page: Page): Promise<void> {
  const paused = page.locator('[data-status=paused]')
  // Whichever comes first ends the wait: the film runs, or it has come back paused and would never
  // start by itself.
  await Promise.race([plays(page), paused.waitFor()])
  // The key is pressed only if the film is not paused already; the wait below then holds in both
  // cases.
  if (!(await paused.isVisible())) await page.keyboard.press('k')
  await paused.waitFor()
}

/**
 * Builds an `open` for a control that is pressed with the film paused, as the controls might
 * otherwise be gone by then.
 */
const onPaused = (control: string) => async (page: Page) => {
  await pause(page)
  await page.locator(control).click()
}

/** Her other device, which plays or waits for something to play. */
async function elsewhere(house: House, path: string): Promise<void> {
  // This page comes straight from the house, so it is not the one that `goTo` uses for the same
  // account. It is left open, since the places need the device to stay there.
  const page = await house.visit({ as: OLGA })
  await page.goto(path)
  // Being in the document is enough here, so the wait does not ask whether the element can be
  // seen.
  await page.locator('html[data-hub="open"]').waitFor({ state: 'attached' })
  if (path.startsWith('play/')) await plays(page)
}

async function playAlbum(page: Page): Promise<void> {
  await page.locator('main .primary').first().click()
  await page.locator('.playing a').waitFor()
}

async function openMusic(page: Page): Promise<void> {
  await playAlbum(page)
  await page.locator('.playing a').click()
  // The player counts as open when its first toggle shows; `now-playing-lyrics` presses that very
  // one.
  await page.locator('.player [aria-pressed]').first().waitFor()
}

export const playback: Place[] = [
  {
    name: 'subtitles',
    at: '/settings/subtitles',
    async open(page) {
      await page.getByRole('switch').click()
      await page.getByRole('tab').last().click()
    },
  },
  { name: 'player', lively: true, at: `/play/${FILM}?t=600`, open: pause },
  { name: 'player-quality', lively: true, at: `/play/${FILM}?t=600`, open: onPaused('.tools button >> nth=0') },
  { name: 'player-tracks', lively: true, at: `/play/${FILM}?t=600`, open: onPaused('[data-hint-anchor=tracks]') },
  {
    name: 'player-next',
    lively: true,
    // The title is made 1000 s long with credits from 500 s, and the address starts it at 400 s.
    // That leaves 100 s to the credits, which the ten key presses in `open` have to cover, at 10 s
    // or more each.
    at({ house }) {
      house.control.changeTitle({
        item_id: EPISODE,
        seconds: 1000,
        markers: [{ kind: 'credits', start_s: 500, end_s: 1000 }],
      })
      return `/play/${EPISODE}?t=400`
    },
    async open(page) {
      // Paused before the credits, it does not count down while one looks.
      await pause(page)
      for (let skips = 0; skips < 10; skips++) await page.keyboard.press('l')
      await page.locator('.next').waitFor()
    },
  },
  {
    name: 'player-error',
    lively: true,
    at({ house }) {
      // The fault names the start of this one title, so the other films of the list play as
      // before.
      house.control.addFault({ path: `/api/v1/playback/${BUSY}/start`, status: 503, code: 'server_busy' })
      return `/play/${BUSY}`
    },
    open: (page) => page.locator('[role=alert]').waitFor(),
  },
  { name: 'player-mini', lively: true, at: `/play/${FILM}?t=600`, open: onPaused('[data-hint-anchor=fold]') },
  {
    name: 'now-playing',
    at: ALBUM,
    async open(page) {
      await openMusic(page)
      // `count` answers at once, while a click would wait for a button that some layouts lack.
      // That is sound here because `openMusic` has already waited for the player.
      const queue = page.locator('header [aria-haspopup=dialog]')
      if (await queue.count()) await queue.click()
    },
  },
  {
    name: 'now-playing-lyrics',
    at: ALBUM,
    async open(page) {
      await openMusic(page)
      await page.locator('.player [aria-pressed]').first().click()
      // The words come after the toggle is pressed, so the first line is awaited.
      await page.locator('.art li').first().waitFor()
    },
  },
  {
    name: 'handoff',
    as: OLGA,
    async at({ house }) {
      await elsewhere(house, 'home')
      return ALBUM
    },
    async open(page) {
      await playAlbum(page)
      // Sets the handoff off by its event on `window`, with the album already playing, and then
      // waits for the other device to be offered in the dialog.
      await page.evaluate(() => dispatchEvent(new Event('orvan:handoff')))
      await page.locator('dialog .rows button').waitFor()
    },
  },
  {
    name: 'remote',
    as: OLGA,
    async at({ house }) {
      // The other device is playing before this page loads, and `open` waits for the section that
      // shows it.
      await elsewhere(house, `play/${FILM}?t=600`)
      return '/library/films'
    },
    open: (page) => page.locator('#devices-root section').waitFor(),
  },
]
