/*
 * Opens the real profile menu over the page and checks its entries, where they lead and how
 * signing out proceeds. The router, the session, the profile list and the open menu are all module
 * state that outlives a test, so `beforeEach` resets the first two and each test sets its own
 * profiles. The sign-out tests record the order of steps, since a video's last report and the
 * turning off of notifications come before the logout request.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { NativeAppBuild } from '#core/app/meta.svelte.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { type Account, session } from '#core/app/session.svelte.ts'
import { onCloseVideo } from '#core/app/video.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { recordNativeApps } from '#core/updates/native-apps.svelte.ts'
import type { Profile } from '../records.ts'
import { openMenu } from './menu.ts'

const anna: Profile = { id: 'a', name: 'Anna', color: '#6c8cff', kids: false, has_pin: false, selected: true }
const max: Profile = { ...anna, id: 'm', name: 'Max', kids: true, rating_cap: '6+' }
const build = { platform: 'macos-arm64' } as NativeAppBuild

const dialog = page.getByRole('dialog')
const signOut = page.getByRole('button', { name: 'Sign out' })
/**
 * A function, so that the buttons are read at the moment of the check, in document order.
 */
const entries = () =>
  dialog
    .getByRole('button')
    .elements()
    .map((element) => element.textContent?.trim())

// Earlier tests leave the router on another page or the session signed out, and the checks below
// compare both.
beforeEach(() => {
  router.go('/home')
  session.signedIn({ id: 'a', session_id: 's', role: 'admin' } as Account)
})

test.each([
  ['one profile', [anna], ['Sharing', 'Settings', 'Sign out']],
  ['one profile with a PIN', [{ ...anna, has_pin: true }], ['Switch profile', 'Sharing', 'Settings', 'Sign out']],
  ['a kids profile', [max, { ...anna, selected: false }], ['Leave kids profile', 'Settings', 'Sign out']],
])('offers what fits %s', async (_, items, offered) => {
  profileState.set({ items, max: 5 })
  openMenu()
  // The second call must do nothing; with two menus, `signOut` would match two buttons and the
  // check below would fail.
  openMenu()
  await expect.element(signOut).toBeVisible()
  expect(entries()).toEqual(offered)
  await dialog.getByRole('button', { name: 'Settings' }).click()
  // The menu has to be gone before the next row, as `openMenu` does nothing while one is open.
  await expect.element(dialog).not.toBeInTheDocument()
  expect(router.path).toBe('/settings')
})

test('lists the apps where the server has some', async () => {
  profileState.set({ items: [anna], max: 5 })
  // `s` is the `session_id` of the account signed in by `beforeEach`.
  recordNativeApps('s', [build])
  openMenu()
  await dialog.getByRole('button', { name: 'Apps' }).click()
  expect(router.path).toBe('/apps')
})

test('signs out after the last report on an open video, unless the server could not', async () => {
  profileState.set({ items: [anna], max: 5 })
  const steps: string[] = []
  onCloseVideo({
    close() {},
    async leave() {
      steps.push('left')
      // What `leave` returns is called if the sign-out fails, to take the leaving back.
      return () => steps.push('reopened')
    },
  })
  // Read by the handler at each call, so a new value changes the answer to the next logout.
  let refused = refusal(503, 'unavailable')
  answerApi({
    'POST /auth/logout': () => {
      steps.push('logout')
      return refused
    },
  })
  openMenu()
  await signOut.click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Could not sign out.')
  expect([router.path, session.status]).toEqual(['/home', 'signedIn'])
  // `splice(0)` also empties the list, so the second try is recorded from the start.
  expect(steps.splice(0)).toEqual(['left', 'logout', 'reopened'])
  // The session had already ended.
  refused = refusal(401, 'unauthorized')
  // The menu stayed open after the failure. A 401 counts as signed out, so this time nothing is
  // reopened.
  await signOut.click()
  await expect.element(dialog).not.toBeInTheDocument()
  await expect.poll(() => [router.path, session.status]).toEqual(['/signin', 'anonymous'])
  expect(steps).toEqual(['left', 'logout'])
})

test('signs out at once when the window closes while notifications are being turned off', async () => {
  profileState.set({ items: [anna], max: 5 })
  const registration = deferred<undefined>()
  vi.spyOn(Notification, 'permission', 'get').mockReturnValue('granted')
  // A lookup that stays unanswered holds the sign-out at the step before its request.
  const looked = vi.spyOn(navigator.serviceWorker, 'getRegistration').mockReturnValue(registration.promise)
  const sent = answerApi({ 'POST /auth/logout': undefined })
  openMenu()
  await signOut.click()
  // Waits until that step is reached; otherwise the empty `sent` below would prove nothing.
  await expect.poll(() => looked.mock.calls.length).toBe(1)
  expect(sent).toEqual([])
  // The page may not live to see the lookup end, so the logout must go out now, with
  // `registration` still pending.
  dispatchEvent(new PageTransitionEvent('pagehide'))
  await expect.poll(() => sent.map(({ call }) => call)).toEqual(['POST /auth/logout'])
  registration.resolve(undefined)
  await expect.poll(() => session.status).toBe('anonymous')
})
