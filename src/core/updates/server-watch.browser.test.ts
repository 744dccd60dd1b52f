/*
 * Runs the server watch against a faked `/meta` answer and clock, and looks at the number of
 * readings, the floating bar and the recorded native apps. A test changes `meta` to decide what
 * the next reading finds, then lets time pass so that the watch schedules itself anew. The watch
 * keeps its state in its module, so each test that starts it leaves its `stop` for the cleanup.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { connectivity } from '../app/connectivity.svelte.ts'
import { type NativeAppBuild, type ServerMeta, serverMeta } from '../app/meta.svelte.ts'
import { activeProfile, type Profile, profileState } from '../app/profiles.svelte.ts'
import { router } from '../app/router.svelte.ts'
import { type Account, session } from '../app/session.svelte.ts'
import { nativeApps } from './native-apps.svelte.ts'
import { serverUpdate } from './server-update.svelte.ts'
import { IDLE_MS, read, startServerWatch, UPDATING_MS } from './server-watch.ts'

let meta: Partial<ServerMeta> | undefined
let reads: number
let stop: () => void

const signIn = (session_id: string, more: Partial<Account> = {}) => session.signedIn({ session_id, ...more } as Account)
const bar = () => document.querySelector('.floating-bars')?.textContent?.trim() ?? ''
const apps = () => nativeApps()?.map(({ platform }) => platform)
const builds = (...platforms: string[]) => platforms.map((platform) => ({ platform })) as ServerMeta['native_apps']
/**
 * The real functions, kept before the tests replace them: other addresses still need `fetch`, and
 * `pause` needs a clock that runs.
 */
const { fetch, setTimeout } = window
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Lets the watch's time pass, and the page answer it. */
async function pass(ms: number) {
  await vi.advanceTimersByTimeAsync(ms)
  // Bodies are read in real time.
  await Promise.allSettled(vi.mocked(Response.prototype.json).mock.results.map(({ value }) => value))
  await pause(20)
}

beforeEach(() => {
  vi.useFakeTimers()
  // The spy leaves reading as it is, but records each promise so that `pass` can wait for the
  // bodies.
  vi.spyOn(Response.prototype, 'json')
  reads = 0
  meta = {}
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    if (!address.endsWith('/meta')) return fetch(address, init)
    reads++
    // An undefined `meta` plays a server that cannot be reached; an empty one answers with the
    // defaults below.
    if (!meta) throw new TypeError('no answer')
    return Response.json({ instance_id: 'house', version: '1.0.0', build: 'a', ...meta })
  })
  stop = () => {}
})
afterEach(() => {
  stop()
  session.anonymous()
  vi.useRealTimers()
})

it('reads more often while the server updates itself, and says so', async () => {
  signIn('watch')
  stop = startServerWatch()
  await pass(0)
  // One millisecond short of the idle period, so the single millisecond further down triggers
  // exactly the second reading.
  await pass(IDLE_MS - 1)
  expect([reads, bar()]).toEqual([1, ''])
  meta = { updating: true }
  await pass(1)
  expect([reads, bar()]).toEqual([2, expect.stringContaining('Orvan is being updated.')])
  serverUpdate.onScreen = true
  await pass(0)
  expect(bar()).toBe('')
  serverUpdate.onScreen = false
  // Reading 3 still finds the update and reading 4 finds it over; the watch is then back to 60
  // seconds, so 10 more bring no fifth.
  await pass(UPDATING_MS)
  meta = {}
  await pass(UPDATING_MS)
  expect([reads, bar()]).toEqual([4, ''])
  await pass(UPDATING_MS)
  expect(reads).toBe(4)

  // A refused request tells it sooner than the next reading.
  serverMeta.seen?.(Response.json({ code: 'updating' }, { status: 503 }))
  await pass(0)
  expect(bar()).not.toBe('')
  // The refusal has also moved the next reading to 10 seconds from now; that one finds no update
  // and clears the bar.
  await pass(UPDATING_MS)
  expect([reads, bar()]).toEqual([5, ''])

  // A body that is not JSON is ignored; only the code `updating` counts.
  serverMeta.seen?.(new Response('no envelope', { status: 503 }))
  serverMeta.seen?.(Response.json({ code: 'updating' }, { status: 503 }))
  await pass(0)
  stop()
  await pass(IDLE_MS)
  // Stopping drops the pending timer, so no sixth reading comes even after a full idle period.
  expect([reads, bar(), serverMeta.seen]).toEqual([5, '', undefined])
})

it('knows the apps for the sign-in that asked', async () => {
  signIn('apps')
  expect(nativeApps()).toBeUndefined()
  meta = undefined
  await read()
  // Null means that a reading failed before any list was known; undefined means that none has
  // ended yet.
  expect(nativeApps()).toBeNull()
  const script = { platform: 'android-arm64-v8a', url: 'javascript:alert(1)' } as NativeAppBuild
  meta = { native_apps: [...builds('macos-arm64', 'windows-x64'), script] }
  await read()
  expect(apps()).toEqual(['macos-arm64'])
  meta = undefined
  await read()
  // A failed reading does not wipe a list that is already known.
  expect(apps()).toEqual(['macos-arm64'])
  meta = {}
  await read()
  // An answer that names no apps does replace the list, with an empty one.
  expect(apps()).toEqual([])

  meta = { native_apps: builds('macos-arm64') }
  // `read` notes the sign-in before it waits, so the late answer is recorded for "apps" and must
  // not show up for "other".
  const late = read()
  signIn('other')
  await late
  expect(nativeApps()).toBeUndefined()
})

it('does not ask without a network', async () => {
  signIn('offline')
  vi.spyOn(connectivity, 'online', 'get').mockReturnValue(false)
  await read()
  expect([reads, nativeApps()]).toEqual([0, null])
})

it('offers a grown-up a passkey for the new address until that is answered', async () => {
  // The offer loads its texts and is polled for, which needs a running clock.
  vi.useRealTimers()
  const choose = (profile: Partial<Profile>) => {
    profileState.set({ items: [{ id: 'p', name: 'P', color: '#fff', selected: true, ...profile } as Profile], max: 8 })
    activeProfile.status = 'ready'
  }
  const offered = () => expect.poll(bar, { timeout: 10_000 }).toContain('Orvan has a new address')
  const gone = () => expect.poll(bar).toBe('')
  router.go('/home')
  signIn('moved', { passkeys_stale: true })
  choose({ kids: false })
  stop = startServerWatch()
  await offered()
  choose({ kids: true })
  await gone()
  choose({ kids: false })
  await offered()
  router.go('/who')
  await gone()
  router.go('/home')
  await offered()
  // The answer is stored under this session's id, so starting the watch again must not bring the
  // offer back.
  document.querySelector<HTMLElement>('.floating-bars button')?.click()
  await gone()

  stop()
  stop = startServerWatch()
  // Absence cannot be polled for, so the offer gets some time in which it could have appeared.
  await pause(300)
  expect(bar()).toBe('')
})
