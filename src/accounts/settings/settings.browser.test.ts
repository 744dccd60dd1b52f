/*
 * Renders settings screens through `SettingsEntry` with stubbed server answers and checks what
 * each kind of viewer gets to see. `beforeEach` signs in a member with two profiles; a test may
 * then change `session` or `profileState`, before or after `open`, and expects the rendered page
 * to follow. The second group covers the native apps, whose builds are recorded under a session id
 * or asked from the server.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import type { NativeAppBuild } from '#core/app/meta.svelte.ts'
import { activeProfile, type Profile, profileState } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { routeById } from '#core/app/routes.ts'
import { type Account, session } from '#core/app/session.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { recordNativeApps } from '#core/updates/native-apps.svelte.ts'
import SettingsEntry from './SettingsEntry.svelte'

const anna: Profile = { id: 'a', name: 'Anna', color: '#6c8cff', kids: false, has_pin: true, selected: true }
/**
 * Takes `has_pin: true` over from Anna, which is why Max is later listed as both kids and PIN
 * protected.
 */
const max: Profile = { ...anna, id: 'm', name: 'Max', kids: true, rating_cap: '6+', selected: false }
const noChoices = { kinds: [], email_available: true, timezone: '', push_devices: 0 }
/**
 * With these values `protectionStatusKey` ends in `password`: codes are off, there is no passkey,
 * and the password exists and may sign in.
 */
const unprotected = { signin_code: false, password_signin: true, has_password: true, proofs: ['password'] }

const link = (name: string | RegExp) => page.getByRole('link', { name })
const button = (name: string) => page.getByRole('button', { name, exact: true })

const signIn = (role: string, sessionId = 's') =>
  session.signedIn({ id: 'a', session_id: sessionId, email: 'anna@example.org', role } as Account)

/**
 * The stubs must stand before the render, so that the first requests find them. `answers` is
 * spread last, so a test can replace a default; the returned record lists the calls sent.
 */
async function open(routeId: string, answers: Parameters<typeof answerApi>[0] = {}) {
  const sent = answerApi({ 'GET /me/security': unprotected, 'GET /me/notifications/prefs': noChoices, ...answers })
  await render(SettingsEntry, { props: { route: routeById(routeId) as NonNullable<ReturnType<typeof routeById>> } })
  return sent
}

beforeEach(async () => {
  await i18n.ensure('account', 'auth', 'screens', 'subtitles')
  signIn('member')
  profileState.set({ items: [anna, max], max: 3 })
  activeProfile.status = 'ready'
  router.go('/settings')
})

describe('the settings', () => {
  test('a member is asked to protect the account; administration is for administrators', async () => {
    await open('settings')
    await expect.element(link('Sign-in protection Password only')).toBeVisible()
    await expect.element(page.getByText('Add a passkey or turn on e-mail sign-in codes')).toBeVisible()
    // `elements()` looks once without waiting, so it comes after the awaited checks have shown
    // that the page is filled.
    expect(
      [link('Administration'), link('Apps'), button('Switch to lite mode')].map((each) => each.elements()),
    ).toEqual([[], [], []])

    signIn('admin')
    await expect.element(link('Administration')).toBeVisible()
    await expect.element(page.getByText('Add a passkey or turn on e-mail sign-in codes')).not.toBeInTheDocument()
  })

  test('the profiles are listed with what sets them apart, as many as there may be', async () => {
    await open('settings')
    await expect.element(page.getByText('PIN protected · in use')).toBeVisible()
    await expect.element(page.getByText('Kids, up to 6+ · PIN protected')).toBeVisible()
    await expect.element(link('Switch profile')).toBeVisible()
    await button('Edit Max').click()
    await expect.element(page.getByRole('dialog').getByLabelText('Name', { exact: true })).toHaveValue('Max')
    await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
    // One profile out of one allowed: there is nobody to switch to and no room to add.
    profileState.set({ items: [anna], max: 1 })
    await expect.element(link('Switch profile')).not.toBeInTheDocument()
    expect(button('Add profile').elements()).toEqual([])
  })

  test('the button for the next episode tells what it turns on and off, also to who only hears it', async () => {
    await open('settings')
    const next = page.getByRole('group', { name: 'Play the next episode automatically' }).getByRole('button')
    await expect.element(next).toHaveTextContent('On')
    await next.click()
    await expect.element(next).toHaveTextContent('Off')
    await next.click()
    await expect.element(next).toHaveAttribute('aria-pressed', 'true')
  })

  test('a kids profile can only sign out, once', async () => {
    // `selected` follows `kids`, so Max becomes the only chosen profile and Anna loses her mark.
    profileState.set({
      items: [anna, { ...max, selected: true }].map((each) => ({ ...each, selected: each.kids })),
      max: 3,
    })
    const sent = await open('settings', { 'POST /auth/logout': refusal(503, 'unavailable') })
    await expect.element(button('Sign out')).toBeVisible()
    expect(page.getByText('anna@example.org').elements()).toEqual([])
    expect(page.getByRole('region', { name: 'Profiles' }).elements()).toEqual([])
    // Two plain DOM clicks in a row have no await between them, so the second arrives before the
    // first request is answered, and still only one sign-out may be sent.
    const press = button('Sign out').element() as HTMLButtonElement
    press.click()
    press.click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('Something went wrong. Try again.')
    expect(sent.map(({ call }) => call)).not.toContain('GET /me/security')
    expect(sent.filter(({ call }) => call === 'POST /auth/logout')).toHaveLength(1)
  })
})

describe('the apps', () => {
  const builds = ['android-arm64-v8a', 'macos-arm64'].map((platform) => ({
    platform,
    url: `/m/${platform}`,
    asset: platform,
    version: '1.2',
    size: 61_900_000,
    sha256: `sum of ${platform}`,
  })) as NativeAppBuild[]

  test('lead back to the settings when the server has none, and ask again when it did not say', async () => {
    signIn('member', 'silent')
    // `null` stands for a server that did not say, an empty list for one that has no apps: the
    // first gives the alert and a retry over `GET /meta`, the second leads away.
    recordNativeApps('silent', null)
    await open('apps', { 'GET /meta': { instance_id: 'i', version: '1', native_apps: builds } })
    await expect.element(page.getByRole('alert')).toHaveTextContent('Couldn’t load the apps.')
    await button('Try again').click()
    await expect.element(link('Download for Mac')).toHaveAttribute('download', 'macos-arm64')
    // The stubbed 61,900,000 bytes read as 61.9 MB, so a megabyte is a million bytes here.
    await expect.element(page.getByText('Apple Silicon. Version 1.2, 61.9 MB.')).toBeVisible()
    expect(link(/^Download/).elements()[0]?.textContent).toContain('Mac')

    // Leaves `/settings`, where `beforeEach` put the router; otherwise the last check would pass
    // without any redirect.
    router.go('/apps')
    recordNativeApps('silent', [])
    await expect.poll(() => router.path).toBe('/settings')
  })
})
