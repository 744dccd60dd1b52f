/*
 * Lists the screens of the lite pages, in a browser and inside an Android app. Most need only an
 * address. Others bring the server into a certain state in `at`, through the API or
 * `house.control`, before the page loads, and then press something or wait for it in `open`.
 */
import type { House } from '../visit.ts'
import type { Ask, Place } from './place.ts'

/** In a browser of today, because the inspection of a place does not run in an old one. */
const at = (path: string) => `${path}?lite=on`

const FILM = 'a-coat-for-every-weather'

const android = { kind: 'android' } as const

/** Asks for three films for the app, each of which gets as far as another stage. */
async function downloadsAt({ ask, house }: { ask: Ask; house: House }): Promise<string> {
  // Nothing here tells which device is the app just opened, so each film is asked for on all of
  // them: two devices make six downloads.
  const { items: devices } = await ask('/devices')
  const { items: films } = await ask('/libraries/films/items?limit=3&sort=name')
  house.control.setOffline({ prepare_ms: 0 })
  // Pairs films with stages by index: film 0 gets none to be held at, film 1 `preparing`, film 2
  // `failed`. The library has to answer three films, or `films[n].id` throws.
  for (const [n, state] of ([undefined, 'preparing', 'failed'] as const).entries()) {
    // Comes before the requests below, so that the server knows how to hold a film's job by the
    // time there is one.
    house.control.holdJobs({ item_id: films[n].id, state })
    for (const { id } of devices) {
      await ask('/offline/downloads', 'POST', { item_id: films[n].id, preset: 'phone', target_device_id: id })
    }
  }
  return at('/downloads')
}

export const lite: Place[] = [
  { name: 'lite-sign-in', at: at('/home'), as: null, open: (page) => page.locator('.qr svg').waitFor() },
  { name: 'lite-home', at: at('/home') },
  { name: 'lite-home-options', at: at('/home'), open: (page) => page.locator('.open-options').first().click() },
  { name: 'lite-films', at: at('/library/films') },
  {
    name: 'lite-requested',
    at: at('/library/films'),
    // The requested titles show only after the last button of the group is pressed, hence the wait
    // for one of them.
    async open(page) {
      await page.locator('[role="group"] button').last().click()
      await page.locator('.request').first().waitFor()
    },
  },
  {
    name: 'lite-search',
    at: at('/search'),
    async open(page) {
      await page.getByRole('searchbox').fill('keaton')
      await page.locator('.results .card').first().waitFor()
    },
  },
  { name: 'lite-film', at: at(`/film/${FILM}`) },
  {
    name: 'lite-series',
    // The filter has to leave at least one series, since its id makes the address.
    async at({ ask }) {
      const { items } = await ask('/libraries/series/items?limit=1&sort=name&filter=has_new')
      return at(`/series/${items[0].id}`)
    },
  },
  {
    name: 'lite-catalogue-title',
    async at({ ask }) {
      const { items } = await ask('/libraries/films/items?filter=requested')
      return at(`/discover/title/${items.find((item: { request?: object }) => item.request).catalog_ref}`)
    },
  },
  { name: 'lite-settings', at: at('/settings') },
  { name: 'lite-not-found', at: at('/nowhere') },
  { name: 'lite-gone', at: at('/film/nothing') },
  {
    name: 'lite-player',
    at: at(`/play/${FILM}`),
    async open(page) {
      // `played.length` is 0 until something has played, and undefined without a video. Both count
      // as false, so the wait goes on until the film really runs, and only then is it paused.
      await page.waitForFunction(() => document.querySelector('video')?.played.length)
      await page.keyboard.press('Pause')
    },
  },
  {
    name: 'lite-connect',
    at: at('/home'),
    as: null,
    shell: android,
    async open(page) {
      await page.locator('[type=url]').fill('http://media.example.com')
      await page.keyboard.press('Enter')
    },
  },
  { name: 'lite-no-downloads', at: at('/downloads'), shell: android },
  {
    name: 'lite-downloads',
    at: downloadsAt,
    shell: android,
    // Waits for the film that no stage holds back; the other two are not meant to get there.
    open: (page) => page.locator('[data-stage=ready]').waitFor(),
  },
  {
    name: 'lite-app-settings',
    at: at('/settings'),
    shell: { ...android, prepare: (shell) => shell.offerUpdate() },
    async open(page) {
      // A click accepts a single match, so there must be one button here before it. The next line
      // looks for a button right after another, which therefore comes with the click.
      await page.locator('.choices:nth-last-child(2) button').click()
      await page.locator('.choices:nth-last-child(2) button + button').focus()
    },
  },
  {
    name: 'lite-moved',
    shell: android,
    at({ house }) {
      house.control.set({ public_url: house.url.replace('localhost', '127.0.0.1') })
      return at('/home')
    },
    open: (page) => page.locator('.question').waitFor(),
  },
  {
    name: 'lite-banners',
    at({ house: { control } }) {
      // The first that fits a request is the one it meets.
      control.clearFaults()
      // Two different requests are hit, so neither fault takes the place of the other.
      control.addFault({ path: '/api/v1/meta', act: 'html' })
      control.addFault({ path: '/api/v1/me/home', act: 'outdated' })
      return at('/home')
    },
    // `waitFor` accepts a single match, so no more than one `.banner` may stand on the page.
    open: (page) => page.locator('.banner').waitFor(),
  },
]
