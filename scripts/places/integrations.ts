/*
 * Lists the administrator's screens for outside services: the list itself, a form for each name in
 * `pages`, and states of a form that take some filling in. Those with a result to show fill their
 * fields first and then call `test`, which presses the button and waits for the outcome.
 */
import type { Page } from 'playwright-core'
import type { Place } from './place.ts'

const pages = [
  'engine',
  'sonarr',
  'download_client',
  'tmdb',
  'mail',
  'google',
  'musicbrainz',
  'web_push',
  'jellyfin_webhook',
  'update_feed',
  'env',
]

/** The button that stands before its result. */
async function test(page: Page): Promise<void> {
  // The `:has(~ …)` keeps to a `div` that a polite live region follows among its siblings.
  await page.locator('main div:has(~ [aria-live=polite]) button').last().click()
  // Scrolling also waits until the outcome exists, so the place is not left before the answer.
  await page.locator('[data-outcome]').scrollIntoViewIfNeeded()
}

/**
 * `replace` changes the first underscore only, which is enough for these names: `download_client`
 * gives `edit-download-client`, while its address keeps the underscore.
 */
export const integrations: Place[] = [
  { name: 'integrations', at: '/admin/integrations' },
  ...pages.map((page) => ({ name: `edit-${page.replace('_', '-')}`, at: `/admin/integrations/${page}` })),
  {
    name: 'edit-service-failed',
    at: '/admin/integrations/sonarr',
    async open(page) {
      await page.locator('[name=io-url]').fill('http://down.lan:8989')
      await test(page)
    },
  },
  {
    name: 'edit-service-old',
    at: '/admin/integrations/sonarr',
    async open(page) {
      await page.locator('[name=io-url]').fill('http://old.lan:8989')
      await test(page)
    },
  },
  { name: 'edit-mail-smtp', at: '/admin/integrations/mail', open: (page) => page.locator('[value=smtp]').click() },
  {
    name: 'edit-mail-refused',
    at: '/admin/integrations/mail',
    async open(page) {
      await page.locator('[value=postmark]').click()
      await page.locator('[name=mail-secret]').fill('wrong')
      await test(page)
    },
  },
  { name: 'edit-mail-off', at: '/admin/integrations/mail', open: (page) => page.locator('[value=none]').click() },
  { name: 'unknown-integration', at: '/admin/integrations/nothing' },
]
