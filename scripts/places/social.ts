/*
 * Describes the screens about friends, lists, sharing and guest links as plain data: an address,
 * at times an account, and at times an `open` that brings the page into the wanted state. Entries
 * without `open` show the address as it loads. The small helpers build or are such `open`
 * functions, and find things by structure and role, since visible words change with the language.
 * Every guest place sets `as` to null, as its visitor has no account.
 */
import type { Page } from 'playwright-core'
import type { Place } from './place.ts'

const MEMBER = 'daniel@orvan.test'

/** Presses a button of an account's row, counted from its end: the names differ by language. */
const onRow = (email: string, fromEnd: number) => (page: Page) =>
  page.locator('main li', { hasText: email }).getByRole('button').nth(-fromEnd).click()

const last = (page: Page, what: string) => page.locator(what).last()

const newInvite = (page: Page) => page.locator('main .primary').click()

export const social: Place[] = [
  { name: 'friends', at: '/friends' },
  { name: 'recommendations', at: '/recommendations' },
  { name: 'watchlist', at: '/watchlist' },
  { name: 'lists', at: '/lists' },
  { name: 'list', at: '/lists/list-rainy-sunday' },
  {
    name: 'list-public',
    at: '/lists/list-show-to-mum',
    open: (page) => last(page, '[data-link] button').scrollIntoViewIfNeeded(),
  },
  { name: 'list-of-a-friend', at: '/lists/list-friday-pizza-night' },
  { name: 'list-missing', at: '/lists/list-guilty-pleasures' },
  {
    name: 'title-links',
    at: '/series/saltmarsh',
    async open(page) {
      // Takes a button that follows the primary one under the same parent and announces a dialog;
      // the menu entry pressed next exists in two languages.
      await page.locator('main .primary ~ [aria-haspopup=dialog]').click()
      await page.getByRole('button', { name: /^(Share a link|Поделиться ссылкой)$/ }).click()
      await page.locator('dialog [type=checkbox]').check()
    },
  },
]

export const sharing: Place[] = [
  { name: 'people', at: '/sharing' },
  { name: 'people-in-console', at: '/admin?tab=people' },
  { name: 'invites-off', at: '/sharing', as: MEMBER },
  { name: 'email', at: '/sharing', open: onRow(MEMBER, 3) },
  { name: 'person', at: '/sharing', open: onRow('marta@orvan.test', 2) },
  {
    name: 'remove-account',
    at: '/sharing',
    async open(page) {
      // `onRow` only builds the action, so it is called a second time with the page. The 2 becomes
      // `nth(-2)`, the second button from the end of the row.
      await onRow(MEMBER, 2)(page)
      await last(page, 'dialog .danger').click()
    },
  },
  { name: 'close-access', at: '/sharing', open: onRow(MEMBER, 1) },
  { name: 'templates', at: '/sharing', open: (page) => page.locator('main .primary + button').click() },
  { name: 'invite', at: '/sharing', open: newInvite },
  {
    name: 'invite-ready',
    at: '/sharing',
    async open(page) {
      await newInvite(page)
      await page.locator('dialog [type=submit]').click()
      await page.locator('dialog [aria-expanded]').click()
      // The picture comes after the section is expanded, so the place is ready only once it is
      // visible.
      await page.locator('dialog svg[role=img]').waitFor()
    },
  },
]

const watch = (page: Page) => page.locator('main .primary').click()

export const guests: Place[] = [
  { name: 'title', at: '/p/sample-title', as: null },
  { name: 'list', at: '/p/sample-list', as: null },
  { name: 'dead', at: '/p/never-issued', as: null },
  { name: 'offer', at: '/p/sample-series', as: null },
  {
    name: 'pin-locked',
    at: '/p/sample-locked',
    as: null,
    async open(page) {
      // The same selector serves both presses: the first brings up the password field, the second
      // sends what was filled in.
      await watch(page)
      await page.locator('[type=password]').fill('246810')
      await watch(page)
      await page.getByRole('alert').waitFor()
    },
  },
  {
    name: 'player',
    at: '/p/sample-film',
    as: null,
    async open(page) {
      await watch(page)
      // No video gives undefined and a film at its start gives 0, both falsy, so this waits until
      // playback has moved past zero.
      await page.waitForFunction(() => document.querySelector('video')?.currentTime)
      await last(page, 'main select').scrollIntoViewIfNeeded()
    },
  },
]
