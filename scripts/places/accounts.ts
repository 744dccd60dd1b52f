/*
 * Lists the screens around signing in, invitations, profiles and the account, each as an address,
 * an account to visit it as, and the steps that bring the page to the wanted state. Where `at` is
 * a function, it first prepares the server and then answers the address; `open` works on the
 * loaded page and mostly ends by waiting for an element that proves the state. Entries can build
 * on one another through the server: `reset-password` reads the mail that `forgot-sent` asks for.
 */
import type { Page } from 'playwright-core'
import type { House } from '../visit.ts'
import type { Ask, Place } from './place.ts'

/**
 * Has several profiles: entries below press Катя and Mia by name, so both must exist in this
 * account.
 */
const FAMILY = 'daniel@orvan.test'

/**
 * Makes an `open` step. The patterns cover English and Russian labels, and must match a single
 * button, as Playwright refuses to click when several fit.
 */
const press = (name: RegExp) => (page: Page) => page.getByRole('button', { name }).click()

/** A TV offers a code first, and the form behind a button. */
async function toForm(page: Page) {
  const email = page.locator('[name=email]')
  // `isVisible` answers at once without waiting, so one of the two has to be there before it is
  // asked.
  await email.or(page.locator('main svg[role=img]')).first().waitFor()
  if (!(await email.isVisible())) await page.locator('main button').last().click()
}

/**
 * Returns right after the press on submit; callers wait for the outcome they expect, be it an
 * alert, a code field or a pause.
 */
async function signIn(page: Page, email: string, password: string) {
  await toForm(page)
  await page.locator('[name=email]').fill(email)
  await page.locator('[name=password]').fill(password)
  await page.locator('main [type=submit]').click()
}

/** Wrong passwords pause an address, whether or not it has an account. */
async function paused(page: Page) {
  const data = { email: 'paused@orvan.test', password: 'wrong' }
  // Goes on until the server answers 429, so the number of tries allowed is not repeated here. If
  // the address is still paused from an earlier visit, one request is enough.
  for (let status = 0; status !== 429; ) {
    status = (await page.request.post('api/v1/auth/password/login', { data })).status()
  }
  // The requests above went past the form; this one makes the page itself meet the refusal.
  await signIn(page, data.email, data.password)
  await page.locator('main h1 ~ .primary').waitFor()
}

/** The link of the newest mail to an address. */
const mailed = (house: House, to: string) => house.control.mails(to)[0]?.path ?? '/'

/** A device that waits to be let in. */
const waiting = async ({ ask }: { ask: Ask }) => {
  const { user_code } = await ask('/auth/device/start', 'POST', { device_kind: 'tv' })
  return `/link?code=${user_code}`
}

/**
 * Types nothing, as the code came with the address. The radio only has to be attached, since a
 * styled one may never count as visible.
 */
async function review(page: Page) {
  await page.locator('main [type=submit]').click()
  await page.locator('main [type=radio]').first().waitFor({ state: 'attached' })
}

export const accounts: Place[] = [
  { name: 'sign-in', at: '/signin', as: null },
  { name: 'sign-in-form', at: '/signin', as: null, open: toForm },
  {
    name: 'sign-in-wrong',
    at: '/signin',
    as: null,
    async open(page) {
      await signIn(page, 'anna@orvan.test', 'wrong')
      await page.getByRole('alert').waitFor()
    },
  },
  {
    name: 'sign-in-code',
    at: '/signin',
    as: null,
    async open(page) {
      // The password is accepted here, and the visit stops at the second step, before a code is
      // given.
      await signIn(page, 'tom@orvan.test', 'slow train')
      await page.locator('[name=code]').waitFor()
    },
  },
  { name: 'sign-in-paused', at: '/signin', as: null, open: paused },
  {
    name: 'sign-in-mailed',
    at: '/signin',
    as: null,
    async open(page) {
      await paused(page)
      await page.locator('main .primary').click()
      await page.locator('[name=code]').waitFor()
    },
  },
  { name: 'invite-dead', at: '/invite', as: null },
  { name: 'invite', at: '/invite?token=welcome-anyone', as: null },
  { name: 'invite-address', at: '/invite?token=welcome-proven', as: null },
  {
    name: 'invite-proof',
    at: '/invite?token=welcome-proven',
    as: null,
    async open(page) {
      const [email, code] = [page.locator('[name=email]'), page.locator('[name=code]')]
      // Either field may come up, depending on earlier visits, so wait for both before choosing.
      await email.or(code).waitFor()
      // The browser's tab remembers where the code was sent.
      if (await code.isVisible()) return
      await email.fill('sasha@orvan.test')
      await page.locator('main [type=submit]').click()
      await code.waitFor()
    },
  },
  { name: 'email-link', at: '/email-change/confirm', as: null },
  { name: 'email-report', at: '/email-change/report?token=any', as: null },
  { name: 'forgot', at: '/forgot-password', as: null },
  {
    name: 'forgot-sent',
    at: '/forgot-password',
    as: null,
    async open(page) {
      await page.locator('[name=email]').fill('igor@orvan.test')
      await page.locator('main [type=submit]').click()
      // The form leaving the page is the sign that the request was answered.
      await page.locator('[name=email]').waitFor({ state: 'detached' })
    },
  },
  { name: 'reset', at: '/reset-password', as: null },
  {
    name: 'reset-password',
    // A function, because the link exists only once the mail is sent; without a mail the address
    // is just `/`.
    at: ({ house }) => mailed(house, 'igor@orvan.test'),
    as: null,
    open: (page) => page.locator('[name=new-password]').waitFor(),
  },
  { name: 'verify', at: '/verify-email', as: null },
  { name: 'link', at: '/link' },
  { name: 'link-review', at: waiting, as: FAMILY, open: review },
  { name: 'who', at: '/who' },
  { name: 'who-family', at: '/who', as: FAMILY },
  { name: 'who-pin', at: '/who', as: FAMILY, open: press(/Катя/) },
  { name: 'profile-new', at: '/who', as: FAMILY, open: press(/^(Add profile|Добавить профиль)$/) },
  {
    name: 'profile-menu',
    at: '/settings',
    as: FAMILY,
    async open(page) {
      await page.locator('button[aria-haspopup=dialog]').first().click()
      await page.getByRole('dialog').waitFor()
    },
  },
  { name: 'settings', at: '/settings' },
  { name: 'profile-editor', at: '/settings', as: FAMILY, open: press(/(Edit|Изменить) .?Mia/) },
  { name: 'apps', at: '/apps' },
  { name: 'account', at: '/settings/account' },
  {
    name: 'account-forms',
    at: '/settings/account',
    as: FAMILY,
    async open(page) {
      await press(/^(Change e-mail|Сменить почту)$/)(page)
      await press(/^(Change the password|Сменить пароль)$/)(page)
      await press(/^(Delete my account|Удалить мою учётную запись)$/)(page)
      // Turns mailed codes on, which only a code from the mail confirms.
      await press(/^(Turn on|Включить) /)(page)
      await page.locator('[autocomplete=one-time-code]').waitFor()
    },
  },
  { name: 'sessions', at: '/settings/sessions', as: FAMILY },
  {
    name: 'step-up',
    at(server) {
      // By then the sign-in is too old to let a device in.
      server.house.control.advance(3600)
      // Asked for after the clock has moved, so that the code is fresh and only the sign-in is
      // old.
      return waiting(server)
    },
    as: FAMILY,
    async open(page) {
      await review(page)
      // One press further than `link-review`: letting the device in now brings up a dialog first.
      await page.locator('main .primary').click()
      await page.getByRole('dialog').waitFor()
    },
  },
]
