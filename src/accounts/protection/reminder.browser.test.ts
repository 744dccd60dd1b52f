/*
 * Checks the weekly clock of `reminder.ts` on its own and then the banner that
 * `mountProtectionReminder` puts into `main`. A banner test stubs the security answer, chooses the
 * viewer, mounts, and moves the router or the hints to see when the banner comes and goes.
 * Showings are remembered in module memory for as long as the page lives, so the tests use
 * different account ids.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { router } from '#core/app/router.svelte.ts'
import type { Account } from '#core/app/session.svelte.ts'
import { hints } from '#core/hints/hints.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, type Sent } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { watchAs } from '#core/testing/viewer.ts'
import { markReminderShown, reminderDue } from './reminder.ts'
import { mountProtectionReminder } from './reminder-watch.svelte.ts'

const WEEK = 604_800_000
const text = page.getByText('Add a passkey or turn on e-mail sign-in codes')
const account = (id: string, role = 'admin') => ({ id, session_id: id, role }) as Account
const readings = (sent: Sent[]) => sent.filter(({ call }) => call === 'GET /me/security').length

/**
 * Holds the stop of the latest mount only, and does nothing as long as no test has mounted.
 */
let stop = () => {}

beforeEach(() => {
  document.body.innerHTML = '<main id="main"><p>Screen</p></main>'
  router.go('/home')
})
afterEach(() => stop())

test('the clock runs a week per account, also where nothing can be stored', () => {
  expect(reminderDue('x', 5)).toBe(true)
  markReminderShown('x', WEEK)
  // Last shown at one week: a millisecond before two weeks it still rests, at exactly two weeks a
  // full week has passed, and a time before the showing counts as due because the clock must have
  // been wrong.
  expect([2 * WEEK - 1, 2 * WEEK, WEEK - 1].map((now) => reminderDue('x', now))).toEqual([false, true, true])
  expect(reminderDue('y', WEEK)).toBe(true)

  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  // Storing throws here, so only the `shown` map can know of this showing one millisecond later.
  markReminderShown('z', WEEK)
  expect(reminderDue('z', WEEK + 1)).toBe(false)
  localStorage.removeItem('orvan.protection.reminder.z')
  localStorage.setItem = Storage.prototype.setItem
})

test('an unprotected administrator sees it once, and only on screens that take it', async () => {
  const sent = answerApi({ 'GET /me/security': { signin_code: false, proofs: ['password'] } })
  watchAs(account('one'))
  router.go('/settings/account')
  stop = mountProtectionReminder()
  await expect.element(text).not.toBeInTheDocument()
  expect(sent).toEqual([])

  router.go('/home')
  await expect.element(text).toBeVisible()
  expect(document.querySelector('main')?.lastElementChild?.textContent).toBe('Screen')
  router.go('/friends')
  await expect.element(text).toBeVisible()

  router.go('/library/films')
  await expect.element(text).not.toBeInTheDocument()
  // Back on Home the account is no longer due, so the effect returns before it loads the banner
  // and no second reading goes out.
  router.go('/home')
  watchAs(account('member', 'member'))
  watchAs(account('one'))
  await expect.element(text).not.toBeInTheDocument()
  expect(readings(sent)).toBe(1)
})

test('it moves nothing: it lies over Home, and waits for the next screen where it comes late', async () => {
  answerApi({ 'GET /me/security': { signin_code: false, proofs: ['password'] } })
  const top = () => page.getByText('Screen').element().getBoundingClientRect().top
  const before = top()
  watchAs(account('four'))
  stop = mountProtectionReminder()
  await expect.element(text).toBeVisible()
  expect(top()).toBe(before)

  const screen = page.getByText('Screen').element()
  // The loop assigns each value to `screen.role` itself, so the banner must hide for an alert and
  // for a status in turn. `ariaBusy` is set before the role goes, and is then tested alone.
  for (screen.role of ['alert', 'status']) await expect.element(text).not.toBeVisible()
  screen.ariaBusy = 'true'
  screen.role = null
  await expect.element(text).not.toBeVisible()
  screen.ariaBusy = null
  await expect.element(text).toBeVisible()
  // `afterEach` knows only the latest stop, so this one must run before the variable is
  // overwritten.
  stop()

  const known = deferred<void>()
  const asked = vi.spyOn(hints, 'ensure').mockReturnValue(known.promise)
  router.go('/friends')
  watchAs(account('five'))
  stop = mountProtectionReminder()
  await expect.poll(() => asked.mock.calls.length).toBe(1)
  await i18n.ensure('account')
  known.resolve()
  await new Promise(requestAnimationFrame)
  expect(text.query()).toBeNull()

  router.go('/lists')
  await expect.element(text).toBeVisible()
  expect(top()).toBeGreaterThan(before)
})

test('it waits for the tip that would lie on it, and then keeps the next one away', async () => {
  const sent = answerApi({ 'GET /me/security': { signin_code: false, proofs: ['password'] } })
  watchAs(account('three'))
  hints.claim('bell')
  stop = mountProtectionReminder()
  await expect.poll(() => readings(sent)).toBe(1)
  await expect.element(text).not.toBeInTheDocument()
  // Waiting behind the tip has not started the clock; only a showing does.
  expect(reminderDue('three')).toBe(true)

  hints.release('bell')
  await expect.element(text).toBeVisible()
  expect(hints.claim('apps')).toBe(false)
  await page.getByRole('button').click()
  await expect.element(text).not.toBeInTheDocument()
  expect(hints.claim('apps')).toBe(true)
  hints.release('apps')
})

test('a protected account is left alone, and its clock too', async () => {
  // One passkey is enough to count as protected, even with sign-in codes off.
  const sent = answerApi({ 'GET /me/security': { signin_code: false, proofs: ['passkey'] } })
  watchAs(account('two'))
  stop = mountProtectionReminder()
  await expect.poll(() => readings(sent)).toBe(1)
  await expect.element(text).not.toBeInTheDocument()
  expect(reminderDue('two')).toBe(true)
})
