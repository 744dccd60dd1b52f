/*
 * Checks how `viewer` follows what the session and the profile list report: who is known, whose
 * profile is shown, and when the page changes hands. Small steps such as `ann` and `signOut` feed
 * the shared stores, which tell the one `viewer`; a table row chains such steps and compares the
 * state afterwards. Other tests build a fresh `Viewer` over the same device storage, as a page
 * that has just opened, or hold an answer back until somebody has left. The stores and `viewer`
 * outlive a test, so a sign-out and an empty storage come before each.
 */
import { beforeEach, expect, test } from 'vitest'
import { answerApi, refusal } from '../testing/api.ts'
import { deferred } from '../testing/deferred.ts'
import { type Profile, type ProfileList, profileState } from './profiles.svelte.ts'
import { type Account, session } from './session.svelte.ts'
import { Kept, Viewer, viewer } from './viewer.svelte.ts'

/**
 * The default makes repeated sign-ins of one id the same sign-in, `ann-1`, which `Viewer.signedIn`
 * ignores; `account('ann', '2')` is a new sign-in of the same account.
 */
const account = (id: string, signIn = `${id}-1`) => ({ id, session_id: signIn, role: 'admin' }) as Account

/** Its first profile is a grown-up's, and "kid" a child's. */
const list = (ids: string[], chosen?: string): ProfileList => ({
  items: ids.map((id) => ({ id, name: id, kids: id === 'kid', selected: id === chosen }) as Profile),
  max: 5,
})

/**
 * The account goes first: a new sign-in clears the chosen profile, and `has` notes the profiles
 * under the account that is signed in by then.
 */
const signIn = (id: string, ids: string[], chosen?: string) => () => {
  session.signedIn(account(id))
  profileState.set(list(ids, chosen))
}
const ann = signIn('ann', ['ann', 'kid'], 'ann')
const annsKid = signIn('ann', ['ann', 'kid'], 'kid')
const ben = signIn('ben', ['ben'], 'ben')
const signOut = () => session.anonymous()

beforeEach(() => {
  // Without a sign-in `viewer.profile` falls back to the last one stored here, so a test can start
  // from nobody only when this is empty.
  localStorage.clear()
  session.anonymous()
})

// What was there before, what happens, and then: what is known, whose downloads are shown, what a child may not have,
// whether the server may be told something, and how often somebody else has begun to watch.
test.each<[string, (() => void)[], (() => void)[], [string, string, boolean, boolean, number]]>([
  ['a profile is chosen', [ann], [], ['profile', 'ann', true, true, 0]],
  ['a child is chosen', [ann], [annsKid], ['profile', 'kid', false, true, 1]],
  ['the chosen one is renamed', [ann], [ann], ['profile', 'ann', true, true, 0]],
  ['somebody signs out', [ann], [signOut], ['signedOut', 'ann', false, false, 1]],
  ['the same person signs in again', [ann, signOut], [ann], ['profile', 'ann', true, true, 0]],
  ['another account signs in after that', [ann, signOut], [ben], ['profile', 'ben', true, true, 1]],
  ['another account has no profile', [ann, signOut], [signIn('ben', [])], ['account', '', true, true, 1]],
  [
    'the profiles of another account are refused',
    [ann],
    [() => session.signedIn(account('ben'))],
    ['unknown', '', false, false, 1],
  ],
  [
    'those of the same account are refused',
    [ann, signOut],
    [() => session.signedIn(account('ann', '2'))],
    ['unknown', 'ann', false, false, 0],
  ],
  ['another tab may have changed it', [ann], [() => viewer.doubt()], ['profile', 'ann', true, false, 0]],
  [
    'another tab has changed it',
    [ann],
    [() => localStorage.setItem('orvan.offline.profile', '"kid"')],
    ['profile', 'ann', true, false, 0],
  ],
])('%s', (_, before, then, expected) => {
  for (const each of before) each()
  // The count goes on from test to test, so only the difference is compared. After `ann, signOut`,
  // `ben` makes it 1: his sign-in turns the remembered `ann` into an empty profile, and his list
  // then merely tells who he is.
  const { turn } = viewer
  for (const each of then) each()
  const { known, profile, isGrownUp, isSure } = viewer
  expect([known, profile, isGrownUp, isSure, viewer.turn - turn]).toEqual(expected)
})

// A page that opens without a network shows what the last person has on this device, and goes on when it was them.
test.each<[string, (page: Viewer) => void, [string, number]]>([
  ['nothing yet', () => {}, ['ann', 0]],
  ['the same person', (page) => page.signedIn(account('ann')), ['ann', 0]],
  ['that nobody is signed in', (page) => page.signedOut(), ['ann', 0]],
  ['another account', (page) => page.signedIn(account('ben')), ['', 1]],
  ['another profile', (page) => page.has(list(['ann', 'kid'], 'kid').items), ['kid', 1]],
])('a page that opened without the server then learns %s', (_, learn, expected) => {
  ann()
  const page = new Viewer()
  // The profile comes from the device and the account is derived from it. `isGrownUp` stays false
  // although ann is one, because no server has confirmed it to this page.
  expect([page.known, page.account, page.profile, page.isGrownUp]).toEqual(['unknown', 'ann', 'ann', false])
  learn(page)
  expect([page.profile, page.turn]).toEqual(expected)
})

test.each([
  ['a grown-up', ann, true],
  ['a child', annsKid, false],
])(
  'on a journey the device remembers that %s was chosen last, until the server leaves it open',
  (_, choose, grownUp) => {
    choose()
    const page = new Viewer()
    expect([page.isGrownUp, page.isGrownUpHere]).toEqual([false, grownUp])
    page.signedIn(account('ann'))
    // A sign-in without its profiles is enough to end the reliance on the device: `known` is still
    // `unknown`, so even the grown-up is refused.
    expect(page.isGrownUpHere).toBe(false)
  },
)

/**
 * A function, so that the rejected promise comes into being only when it is called. Unlike a
 * refusal, which is an answer, this is how `fetch` fails without a network.
 */
const cutOff = () => Promise.reject(new TypeError('cut off'))
const unavailable = refusal(503, 'unavailable')

test.each<[string, object, object, [string, string, boolean]]>([
  ['both answers are of this account', list(['ann', 'kid'], 'kid'), account('ann'), ['profile', 'kid', true]],
  [
    'the account is refused, and the profiles are somebody else’s',
    list(['ben'], 'ben'),
    unavailable,
    ['profile', 'ann', false],
  ],
  ['the account is cut off', list(['ben'], 'ben'), cutOff, ['profile', 'ann', false]],
  ['the profiles are refused', unavailable, account('ann'), ['profile', 'ann', false]],
  ['the profiles are cut off', cutOff, account('ann'), ['profile', 'ann', false]],
  ['both are somebody else’s', list(['ben'], 'ben'), account('ben'), ['unknown', '', false]],
  ['the sign-in has ended', refusal(401, 'unauthorized'), refusal(401, 'unauthorized'), ['signedOut', 'ann', false]],
])('asked again, %s', async (_, profiles, me, expected) => {
  ann()
  answerApi({ 'GET /profiles': profiles, 'GET /me': me })
  // Ann stays the viewer but is no longer sure. Only a pair of answers that both belong to her
  // lifts the doubt; with one of them missing, she stays and so does the doubt.
  viewer.doubt()
  await profileState.confirm()
  expect([viewer.known, viewer.profile, viewer.isSure]).toEqual(expected)
})

test('the first profiles of a sign-in that has ended meanwhile are nobody’s', async () => {
  // Empties the list first, so that the `[]` at the end shows that ann's late profiles were not
  // stored.
  profileState.set(list([]))
  session.signedIn(account('ann'))
  const answer = deferred<ProfileList>()
  const taken = profileState.take(() => answer.promise)
  signOut()
  answer.resolve(list(['ann'], 'ann'))
  expect([await taken, viewer.known, profileState.items]).toEqual([false, 'signedOut', []])
})

test('whoever waits until it is sure also waits for a doubt that is raised at the same moment', async () => {
  ann()
  const sure: boolean[] = []
  const waiting = viewer.whenSure().then(() => sure.push(viewer.isSure))
  // Raised in the same run of code, after `whenSure` was called while all was sure. Its first
  // `await` puts the check off until after this line.
  viewer.doubt()
  // A timer fires after the pending promise callbacks, so a wait that had ended too early would
  // have put `false` into `sure` by now.
  await new Promise((resolve) => setTimeout(resolve))
  ann()
  await waiting
  expect(sure).toEqual([true])
})

test('what is kept for somebody is gone with them, and an answer that comes later is dropped', async () => {
  ann()
  const kept = new Kept<string>()
  kept.value = 'may request'
  const answer = deferred<string>()
  const asked = kept.take(answer.promise)
  // The sign-in stays the same, but the profile changes from `ann` to `kid`. That advances `turn`,
  // which outdates both the kept value and the question still under way.
  annsKid()
  expect(kept.value).toBeUndefined()
  answer.resolve('may request')
  await asked
  expect(kept.value).toBeUndefined()
})
