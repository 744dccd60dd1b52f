/*
 * Checks that the session, the viewer, the profiles and the boot probes change together when
 * somebody signs in or out. The tests share one session and feed it through answers set for the
 * API or probes seeded as the boot loader would. The order of seeding and signing in matters,
 * because a sign-in drops the probes sent before it.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { itemMenu, openItemMenu } from '../shell/item-menu.svelte.ts'
import { answerApi, refusal } from '../testing/api.ts'
import { profileState } from './profiles.svelte.ts'
import { dropProbes, probeFetch, seedProbes } from './server.ts'
import { type Account, session } from './session.svelte.ts'
import { onCloseVideo } from './video.svelte.ts'
import { viewer } from './viewer.svelte.ts'

const account = (name: string): Account => ({
  id: name,
  session_id: `${name}-1`,
  email: `${name}@orvan.test`,
  email_verified: true,
  display_name: name,
  may_download_file: false,
  passkeys_stale: false,
  role: 'member',
  may_invite: false,
})

const profiles = (name: string) => ({
  items: [{ id: name, name, color: '#6c8cff', kids: false, has_pin: false, selected: true }],
  max: 5,
})

// The session outlives each test, so every one starts signed out and without leftover probes.
beforeEach(() => {
  session.anonymous()
  dropProbes('/me', '/profiles')
})

test('profiles read after a sign-in never come from a request sent before it', async () => {
  answerApi({ 'GET /profiles': profiles('Ann') })
  // Seeded before the sign-in, which drops it. Were it kept, the load would read this 401 instead
  // of Ann's profiles.
  seedProbes(['/profiles'], { '/profiles': Promise.resolve(refusal(401, 'unauthorized')) })
  session.signedIn(account('ann'))
  await profileState.load()
  expect(profileState.current?.name).toBe('Ann')
})

test.each([
  ['a refusal', () => refusal(503, 'unavailable')],
  ['the page of a login portal', () => new Response('<p>Wi-Fi', { headers: { 'content-type': 'text/html' } })],
])('profiles are asked for again when the boot probe met %s', async (_, probe) => {
  answerApi({ 'GET /profiles': profiles('Ann') })
  session.signedIn(account('ann'))
  // Seeded after the sign-in, so this time the probe is still there and the load does meet it.
  seedProbes(['/profiles'], { '/profiles': Promise.resolve(probe()) })
  await profileState.load()
  expect(profileState.current?.name).toBe('Ann')
})

test('somebody else signing in on the page leaves nothing of the first behind', () => {
  const close = vi.fn()
  onCloseVideo({ close, leave: vi.fn() })
  session.signedIn(account('ann'))
  profileState.set(profiles('Ann'))
  const signIn = viewer.signIn

  // The `session_id` is still 'ann-1', so this counts as the same sign-in and only the account's
  // data changes. Ben's 'ben-1' below is a new one, which clears the profiles and closes the
  // video.
  session.signedIn({ ...account('ann'), display_name: 'Anna' })
  expect(profileState.current?.name).toBe('Ann')
  expect(viewer.signIn).toBe(signIn)
  expect(close).not.toHaveBeenCalled()

  session.signedIn(account('ben'))
  expect(profileState.items).toEqual([])
  expect(profileState.status).toBe('idle')
  expect(viewer.signIn).not.toBe(signIn)
  expect(close).toHaveBeenCalledOnce()
})

test('what another tab has changed in the account is taken over, and a failure changes nothing', async () => {
  const answers: Parameters<typeof answerApi>[0] = { 'GET /me': { ...account('ann'), email_verified: false } }
  answerApi(answers)
  session.signedIn(account('ann'))
  await session.refresh()
  expect(session.account?.email_verified).toBe(false)
  // The answers are changed in place, so the next read meets the refusal. Without an account in
  // the answer, `refresh` returns before it touches anything.
  answers['GET /me'] = refusal(503, 'unavailable')
  await session.refresh()
  expect(session.account?.email_verified).toBe(false)
})

test('signing out clears the profiles even when no gate ever ran, and closes the video and the item menu', () => {
  const close = vi.fn()
  onCloseVideo({ close, leave: vi.fn() })
  session.signedIn(account('ann'))
  profileState.set(profiles('Ann'))
  openItemMenu({ subject: { id: 'f', kind: 'film', name: 'Salt' } })
  session.anonymous()
  expect(profileState.items).toEqual([])
  expect(itemMenu.request).toBeUndefined()
  expect(close).toHaveBeenCalledOnce()
})

test('an answer to the old sign-in changes nothing about the new one', async () => {
  // Holds the resolver of the pending request, so that the test decides when the old answer
  // arrives.
  let answer = (_: Response) => {}
  answerApi({
    'GET /me': () =>
      new Promise((resolve) => {
        answer = resolve
      }),
  })
  const reading = session.load()
  // The request has to be under way before Ben signs in; otherwise there would be no old answer to
  // ignore.
  await vi.waitFor(() => expect(fetch).toHaveBeenCalled())
  session.signedIn(account('ben'))
  // This would end in 'anonymous', but the sign-in has raised the count of changes that the read
  // noted at its start.
  answer(refusal(401, 'unauthorized'))
  await reading
  expect(session.account?.id).toBe('ben')
})

// The last case has status 200 but a broken body; without a `session_id` it counts as unavailable,
// not as signed in.
test.each([
  ['signedIn', () => Response.json(account('ann'))],
  ['anonymous', () => refusal(401, 'unauthorized')],
  ['unavailable', () => refusal(404, 'not_found')],
  ['unavailable', () => new Response('{', { headers: { 'content-type': 'application/json' } })],
])('reading the account ends %s', async (status, answer) => {
  answerApi({ 'GET /me': answer, 'GET /meta': {} })
  await session.load()
  expect(session.status).toBe(status)
})

test('an answered boot probe is used once', async () => {
  answerApi({ 'GET /me': { from: 'server' } })
  seedProbes(['/me'], { '/me': Promise.resolve(Response.json({ from: 'boot' })) })
  const first = await (await probeFetch('/me')).json()
  const second = await (await probeFetch('/me')).json()
  // The first read takes the probe out of the map, so the second has to ask the server.
  expect([first.from, second.from]).toEqual(['boot', 'server'])
})
