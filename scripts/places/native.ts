/*
 * Lists the screens that belong to the app around the pages: its first start, its settings with an
 * update on offer, and the banner about the server's address. Places made by `firstStart` begin as
 * a stranger at `/` and mostly type an address through `check`. The others tell the server or the
 * shell something first and wait for what comes of it.
 */
import type { Page } from 'playwright-core'
import type { Place } from './place.ts'

/**
 * Handed from `at` to `open`, which gets the page alone. `goTo` calls them in that order, and
 * `connect-found` reads it inside a function, so not while the list is being built.
 */
let server = ''

async function check(page: Page, address: string) {
  await page.locator('[type=url]').fill(address)
  await page.keyboard.press('Enter')
  // Any child of the live region will do, so this serves a refused address as well as a found one.
  await page.locator('[aria-live] > *').waitFor()
}

const firstStart = (name: string, open?: Place['open']): Place => ({
  name: `shell-${name}`,
  as: null,
  shell: { kind: 'android' },
  at({ house }) {
    server = house.url
    return '/'
  },
  open,
})

const banner = (page: Page) => page.locator('[data-kind=address]').waitFor()

export const shells: Place[] = [
  firstStart('connect'),
  firstStart('connect-wrong', (page) => check(page, 'http://media.example.com')),
  firstStart('connect-found', (page) => check(page, server)),
  firstStart('standalone', async (page) => {
    await page.locator('section button').click()
    await page.locator('nav').first().waitFor()
  }),
  {
    name: 'shell-settings',
    at: '/settings',
    shell: { kind: 'macos', prepare: (shell) => shell.offerUpdate() },
    open: (page) => page.locator('section:has(.status[aria-live])').scrollIntoViewIfNeeded(),
  },
  {
    name: 'shell-moved',
    shell: { kind: 'android' },
    at({ house }) {
      house.control.set({ public_url: house.url.replace('localhost', '127.0.0.1') })
      return '/home'
    },
    open: banner,
  },
  {
    name: 'shell-foreign',
    shell: { kind: 'macos' },
    at({ house }) {
      house.control.set({ instance_id: 'another' })
      return '/home'
    },
    open: banner,
  },
]
