/*
 * Takes one visitor who is not signed in through the set-up of a server, as a chain of places that
 * each carry the earlier ones in `after`. The first place unconfigures the server and keeps the
 * token it gets back under the server's origin. Later steps receive only a page, so they find the
 * token by the origin of that page. The order of the list is the order of the walk: moving a step
 * changes what the ones behind it find.
 */
import type { Page } from 'playwright-core'
import type { Place } from './place.ts'

const ADMIN = { email: 'owner@orvan.test', password: 'a new house' }

/** Of each server that is being set up, by its address. */
const tokens = new Map<string, string>()

const next = (page: Page) => page.locator('#setup-form [type=submit]').click()

const isThere = (page: Page, field: string) => page.locator(`[name="${field}"]`).isVisible()

async function fill(page: Page, fields: Record<string, string>) {
  for (const [name, value] of Object.entries(fields)) await page.locator(`[name="${name}"]`).fill(value)
}

/** One stranger walks them all, so each place finds what the ones before it left. */
const step = (name: string, at: string, open?: Place['open']): Place => ({
  name: `setup-${name}`,
  at,
  as: null,
  ...(open && { open }),
})

/** Saves the step, and goes back to look at it. */
const saveAndReturn = (path: string) => async (page: Page) => {
  await next(page)
  // Going back before the form has moved on would leave this step instead of returning to it.
  await page.waitForURL((url) => !url.pathname.endsWith(path))
  await page.goBack()
}

const steps: Place[] = [
  {
    name: 'setup-token',
    as: null,
    at({ house }) {
      tokens.set(new URL(house.url).origin, house.control.unconfigure())
      return '/setup'
    },
  },
  step('token-refused', '/setup', async (page) => {
    await fill(page, { 'setup-token': 'of yesterday' })
    await next(page)
    await page.getByRole('alert').waitFor()
  }),
  step('admin', '/setup', async (page) => {
    // The look does not wait: where no token field is shown, the step ends at once and leaves the
    // page as it is.
    if (!(await isThere(page, 'setup-token'))) return
    await fill(page, { 'setup-token': tokens.get(new URL(page.url()).origin) ?? '' })
    await next(page)
    await page.locator('[name=display-name]').waitFor()
  }),
  step('admin-refused', '/setup/admin', next),
  step('services', '/setup/admin', async (page) => {
    const { email, password } = ADMIN
    if (await isThere(page, 'display-name')) {
      await fill(page, { 'display-name': 'Maria', email, 'new-password': password, 'confirm-password': password })
      await next(page)
    }
    // Counted from zero, so this is the second section. The locator is resolved anew at each use,
    // so `last()` below means the last button after the card has opened.
    const card = page.locator('#setup-form section').nth(1)
    await card.getByRole('button').nth(1).click()
    await fill(page, { 'transcoder-url': 'http://new.lan:7666' })
    await card.getByRole('button').last().click()
    await card.locator('[data-outcome]').waitFor()
    await saveAndReturn('services')(page)
  }),
  step('libraries', '/setup/libraries', saveAndReturn('libraries')),
  step('storage', '/setup/storage', saveAndReturn('storage')),
  step('hardware', '/setup/hardware', async (page) => {
    await page.locator('[value=nvenc]').click()
    await next(page)
    await page.locator('[data-outcome]').waitFor()
  }),
  step('email', '/setup/email', (page) => page.locator('[value=smtp]').click()),
  step('google', '/setup/google_oauth'),
  step('tmdb', '/setup/tmdb'),
  step('summary', '/setup/summary'),
  step('done', '/setup/summary', async (page) => {
    await next(page)
    await page.locator('ul[aria-busy=false]').waitFor()
  }),
]

/**
 * The third place, `setup-admin`, gets the first two, and the first gets an empty list. The
 * entries are the plain steps, without an `after` of their own.
 */
export const setup = steps.map((place, at) => ({ ...place, after: steps.slice(0, at) }))
