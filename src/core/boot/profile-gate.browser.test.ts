/*
 * Drives the profile gate in a real browser against the application's own session, router and
 * profile state, with just the server's answers made up. Each test starts from a new sign-in,
 * installs its answers and then awaits `start`, which loads the profiles and leaves effects
 * running. Later changes of route, list or tab must reach those effects, so the tests flush them
 * or poll for the result. Signing out afterwards ends them, or they would act on the next test's
 * state.
 */
import { flushSync } from 'svelte'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Profile, profileState } from '../app/profiles.svelte.ts'
import { router } from '../app/router.svelte.ts'
import { scopeKey } from '../app/scope.ts'
import { type Account, session } from '../app/session.svelte.ts'
import { tellTabs } from '../app/tabs.ts'
import { onCloseVideo } from '../app/video.svelte.ts'
import { viewer } from '../app/viewer.svelte.ts'
import { features } from '../shell/features.ts'
import { untilLoaded } from '../shell/loading.svelte.ts'
import { answerApi } from '../testing/api.ts'
import { start } from './profile-gate.svelte.ts'

const profile = (id: string, selected = false): Profile => ({
  id,
  name: id,
  color: '#6c8cff',
  kids: false,
  has_pin: false,
  selected,
})

/**
 * A function, because the sign-in differs from test to test and has to be read when the answer is
 * made. With it the server confirms the sign-in this tab already has.
 */
const me = () => ({ id: 'ann', session_id: viewer.signIn })

beforeEach(() => {
  localStorage.clear()
  session.anonymous()
  // The random session id makes this a new sign-in each time, although the account is the same.
  session.signedIn({ id: 'ann', session_id: crypto.randomUUID() } as Account)
})
// The gate stands for as long as the sign-in.
afterEach(() => flushSync(() => session.anonymous()))

test('the picker is forced until a profile is chosen, and knows where the user wanted to go', async () => {
  answerApi({ 'GET /profiles': { items: [profile('Ann'), profile('Ben')], max: 5 } })
  router.go('/library/films?sort=year')
  await start()
  // The whole address is encoded into one parameter, so its own `?` and `=` cannot be read as part
  // of the picker's query.
  expect(router.path + router.search).toBe('/who?next=%2Flibrary%2Ffilms%3Fsort%3Dyear')
  expect(profileState.status).toBe('ready')

  router.go('/home')
  flushSync()
  // The home screen is where a user ends up anyway, so it is not passed on as `next`.
  expect(router.path + router.search).toBe('/who')

  profileState.set({ items: [profile('Ann'), profile('Ben', true)], max: 5 })
  router.go('/home')
  flushSync()
  expect(router.path).toBe('/home')
})

test('an account without profiles is let in, and the gate ends with the sign-in', async () => {
  answerApi({ 'GET /profiles': { items: [], max: 5 } })
  router.go('/home')
  await start()
  expect(router.path).toBe('/home')
  session.anonymous()
  // Nobody is chosen in this list, so a gate that was still running would send the user to the
  // picker.
  profileState.set({ items: [profile('Ann')], max: 5 })
  flushSync()
  expect(router.path).toBe('/home')
})

test('one lost request does not cost the picker while the server still answers', async () => {
  // The counter is 0 on the first request, which therefore fails the way a dropped fetch does;
  // later requests get the list.
  let asked = 0
  answerApi({
    'GET /profiles': () => (asked++ ? { items: [profile('Ann')], max: 5 } : Promise.reject(new TypeError('dropped'))),
    'GET /meta': { instance_id: 'a', version: '1' },
  })
  await start()
  expect(profileState.needsPick).toBe(true)
})

test('loading is tried again after 1, 2, 4, 8, 16 and then 30 seconds', async () => {
  // Each failure has the server looked for, and the next tests need one.
  answerApi({ 'GET /meta': {} })
  const waits: number[] = []
  // Eight calls fail and the ninth succeeds, which makes eight waits. After 16 seconds doubling
  // would give 32, so the limit of 30 shows.
  let left = 8
  const load = vi.fn(async () => {
    if (left-- > 0) throw new Error('not yet')
    return 'there'
  })
  // The second argument replaces the real waiting: it notes the delay and returns at once.
  expect(await untilLoaded(load, async (ms) => void waits.push(ms))).toBe('there')
  expect(waits).toEqual([1000, 2000, 4000, 8000, 16_000, 30_000, 30_000, 30_000])
})

test('a switch in another tab starts this one over for the new profile, and says nothing for the old one', async () => {
  const close = vi.fn()
  onCloseVideo({ close, leave: vi.fn() })
  const items = (chosen: string) => [profile('Ann', chosen === 'Ann'), profile('Ben', chosen === 'Ben')]
  let chosen = 'Ann'
  const sent = answerApi({ 'GET /profiles': () => ({ items: items(chosen), max: 5 }), 'GET /me': me })
  const reads = () => sent.filter(({ call }) => call === 'GET /profiles').length
  // The gate calls just these two methods once a profile is current.
  Object.assign(features, { offlineManager: async () => ({ start() {}, wake() {} }) })
  await start()
  const [scope, begun] = [scopeKey(), viewer.turn]
  // A channel does not hear its own messages, but other channel objects of that name do, even in
  // the same page. This one can therefore play the other tab.
  const otherTab = new BroadcastChannel('orvan:profile')

  // This tab has the new list already; reading it again could only come in between.
  tellTabs()
  otherTab.postMessage('switched')
  document.dispatchEvent(new Event('visibilitychange'))
  // One read by the start, one for the message and one for the page becoming visible.
  await expect.poll(reads).toBe(3)
  expect([scopeKey(), viewer.turn]).toEqual([scope, begun])

  // The player's screen would open the film again, for Ben.
  router.go('/play/film')
  // Has to change before the message, since the list is built from it when the request comes in.
  chosen = 'Ben'
  otherTab.postMessage('switched')
  await expect.poll(() => profileState.current?.name).toBe('Ben')
  expect(viewer.turn).toBe(begun + 1)
  expect(scopeKey()).not.toBe(scope)
  expect(close).toHaveBeenCalledExactlyOnceWith(true)
  expect(router.path).toBe('/home')
  expect(reads()).toBe(4)
  otherTab.close()
})

test.each([
  ['', [profile('Ann', true)]],
  [' without profiles', []],
])('somebody else signed in in another tab is not taken for a profile of an account%s', async (_, items) => {
  const close = vi.fn()
  onCloseVideo({ close, leave: vi.fn() })
  // Entries are replaced after the start, so the same object answers differently from then on.
  const answers: Record<string, object> = { 'GET /profiles': { items, max: 5 } }
  answerApi(answers)
  await start()

  router.go('/play/film')
  answers['GET /profiles'] = { items: [profile('Ben', true)], max: 5 }
  answers['GET /me'] = { id: 'ben', session_id: 'ben-1' }
  document.dispatchEvent(new Event('visibilitychange'))
  await expect.poll(() => session.account?.id).toBe('ben')
  // Those of Ben are read when his sign-in begins here.
  expect(profileState.items).toEqual([])
  expect(close).toHaveBeenCalledExactlyOnceWith(true)
  // The player's screen would open the film again, for him.
  expect(router.path).toBe('/home')
})

test('an account whose profiles were all replaced elsewhere goes on with the new ones', async () => {
  const answers: Record<string, object> = { 'GET /profiles': { items: [profile('Ann', true)], max: 5 } }
  answerApi(answers)
  await start()
  answers['GET /profiles'] = { items: [profile('Ben', true)], max: 5 }
  // The same account and session are confirmed, which sets this apart from somebody else's
  // sign-in: the new list is taken although Ann is no longer in it.
  answers['GET /me'] = me()
  document.dispatchEvent(new Event('visibilitychange'))
  await expect.poll(() => profileState.current?.name).toBe('Ben')
})

test('what is for grown-ups has the server asked whose profile it is by now', async () => {
  const answers: Record<string, object> = {
    'GET /profiles': { items: [profile('Ann', true)], max: 5 },
    'GET /me': me(),
  }
  answerApi(answers)
  router.go('/home')
  await start()
  expect(viewer.isGrownUp).toBe(true)
  // The profile keeps its id and stays selected; only `kids` differs, and entering the route for
  // adults has to bring that to light.
  answers['GET /profiles'] = { items: [{ ...profile('Ann', true), kids: true }], max: 5 }
  router.go('/admin')
  await expect.poll(() => viewer.isGrownUp).toBe(false)
})
