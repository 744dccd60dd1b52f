/*
 * Follows the choice of a native app: user agent and touch points give a platform, the platform
 * gives the preferred builds, and these decide both the order of the list and whether an app is
 * pointed out. Storage is replaced by a map, but a dismissal is also remembered in the module
 * itself, which no test resets.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { NativeAppBuild } from '../app/meta.svelte.ts'
import { buildsFor, detectPlatform, dismissAppsHint, isNotX86, shouldOfferApps, sortBuilds } from './app-builds.ts'

const builds = ['android-automotive', 'android-armeabi-v7a', 'macos-arm64', 'android-arm64-v8a'].map(
  (platform) => ({ platform }) as NativeAppBuild,
)

// The two Macintosh rows share one agent and differ only in touch points: 0 makes it a Mac, 5 a
// tablet that passes itself off as one.
it.each([
  ['Mozilla/5.0 (Linux; Android 14; Pixel 8)', 5, 'android'],
  ['Mozilla/5.0 (Linux; Android 12; AAOS; Polestar)', 5, 'automotive'],
  ['Mozilla/5.0 (Linux; android 12; Automotive)', 5, 'automotive'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', 0, 'macos'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', 5, undefined],
  ['Mozilla/5.0 (X11; Linux x86_64)', 0, undefined],
])('%s with %d touch points is %s', (agent, touches, platform) => {
  expect(detectPlatform(agent, touches)).toBe(platform)
})

it('puts the builds that suit the device first', () => {
  const sorted = (...preferred: Parameters<typeof buildsFor>) =>
    sortBuilds(builds, buildsFor(...preferred)).map(({ platform }) => platform)
  // With nothing preferred, the order of `KNOWN_BUILDS` decides alone.
  expect(sorted(undefined)).toEqual(['macos-arm64', 'android-arm64-v8a', 'android-armeabi-v7a', 'android-automotive'])
  // The flag turns the two Android builds around, so the 32-bit one leads.
  expect(sorted('android', true).slice(0, 2)).toEqual(['android-armeabi-v7a', 'android-arm64-v8a'])
  expect(sorted('automotive')[0]).toBe('android-automotive')
})

it('takes a processor for an Apple one unless the browser says otherwise', async () => {
  const says = (answer: Promise<{ architecture?: string }>) =>
    isNotX86({ userAgentData: { getHighEntropyValues: () => answer } })
  expect(await says(Promise.resolve({ architecture: 'x86' }))).toBe(false)
  expect(await says(Promise.resolve({ architecture: 'arm' }))).toBe(true)
  expect(await says(Promise.reject(new Error('refused')))).toBe(true)
  expect(await isNotX86({})).toBe(true)
})

/**
 * Lives as long as the module and is not emptied by `beforeEach`, so a test that writes to it has
 * to clear it.
 */
const kept = new Map<string, string>()
beforeEach(() => {
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  })
})

it('points out an app where there is one, until it is dismissed', () => {
  const page = { signedIn: true, shell: false, tv: false, lite: false }
  expect(shouldOfferApps(builds, 'macos', page)).toBe(true)
  expect(shouldOfferApps(builds, undefined, page)).toBe(false)
  // Only the automotive build is left in this list, and it does not suit a Mac.
  expect(shouldOfferApps(builds.slice(0, 1), 'macos', page)).toBe(false)
  for (const other of [{ signedIn: false }, { shell: true }, { tv: true }, { lite: true }]) {
    expect(shouldOfferApps(builds, 'macos', { ...page, ...other })).toBe(false)
  }
  kept.set('orvan.appsHintDismissed', '1')
  expect(shouldOfferApps(builds, 'macos', page)).toBe(false)
  kept.clear()
  dismissAppsHint()
  expect(kept.get('orvan.appsHintDismissed')).toBe('1')
  // With storage emptied, only the flag in the module still says no. It stays set, so a case that
  // expects an offer has to come before the dismissal.
  kept.clear()
  expect(shouldOfferApps(builds, 'macos', page)).toBe(false)
})
