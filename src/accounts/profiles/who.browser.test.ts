/*
 * Drives the profile picker in a browser, with the server replaced by `answerApi`, which also
 * records what was sent. Each test lays out the answers, renders `Who`, and judges by the route,
 * the sent calls, the focus or the shared `profileState`. That state, the router and the video
 * count outlive a single test, so they are set anew before each one. The last group repeats the
 * choice after an `offline` event, where the face already chosen must work without a request.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { begin } from '#core/app/begun.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { scopeKey } from '#core/app/scope.ts'
import { onTold } from '#core/app/tabs.ts'
import { onCloseVideo } from '#core/app/video.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal, type Sent } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { focusMoves } from '#core/testing/focus-moves.ts'
import * as engine from '#core/tv/engine.ts'
import { focus, useEngine } from '#core/tv/focus.ts'
import type { Profile } from '../records.ts'
import Who from './Who.svelte'

const anna: Profile = { id: 'a', name: 'Anna', color: '#6c8cff', kids: false, has_pin: false, selected: false }
const boris: Profile = { ...anna, id: 'b', name: 'Boris', has_pin: true }
const max: Profile = { ...anna, id: 'm', name: 'Max', kids: true, rating_cap: '6+' }

/**
 * Stands at 1 after a video was left for good: `leave` counts up and the function it returns
 * counts down again, so a switch that is taken back ends at 0.
 */
let closedVideos = 0
onCloseVideo({
  close() {},
  async leave() {
    closedVideos++
    return () => closedVideos--
  },
})

const tile = (name: string) => page.getByRole('button', { name })
const dialog = page.getByRole('dialog')
/**
 * Overrides the `selected` of every item; without a second argument the ids are compared with
 * undefined, so nobody is selected.
 */
const list = (items: Profile[], selected?: Profile) => ({
  items: items.map((profile) => ({ ...profile, selected: profile.id === selected?.id })),
  max: 3,
})

beforeEach(async () => {
  closedVideos = 0
  profileState.clear()
  // `nextPath` falls back to `/home`, so arriving at `/library/films` proves that the `next` of
  // this address was followed.
  router.go('/who?next=/library/films')
  await i18n.ensure('profiles', 'account', 'server')
})

test('a switch that the server has accepted holds, and leads where the user wanted to go', async () => {
  const answers = { 'GET /profiles': list([anna, boris]) as object, 'POST /profiles/a/select': undefined }
  answerApi(answers)
  await render(Who)
  await expect.element(tile('Anna')).toBeVisible()
  const scope = scopeKey()
  // From now on a reload of the list would fail, so the choice has to hold by what the page
  // already knows.
  answers['GET /profiles'] = refusal(500, 'internal')
  await tile('Anna').click()
  await expect.poll(() => router.path).toBe('/library/films')
  expect([closedVideos, profileState.current?.id]).toEqual([1, 'a'])
  expect(scopeKey()).not.toBe(scope)
})

test('a face shows that it waits for what the one before has begun', async () => {
  const sent = answerApi({ 'GET /profiles': list([anna, boris], boris), 'POST /profiles/a/select': undefined })
  await render(Who)
  const change = deferred()
  // Stays open until `change` is resolved; the select call must not go out before that, although
  // the face was already pressed.
  void begin(() => change.promise)
  await tile('Anna').click()
  await expect.element(tile('Anna')).toHaveAttribute('aria-busy', 'true')
  expect(sent.map(({ call }) => call)).not.toContain('POST /profiles/a/select')
  change.resolve()
  await expect.poll(() => router.path).toBe('/library/films')
})

test.each([
  ['that the server may have made before it failed', refusal(502, 'unavailable')],
  ['to a profile that is gone', refusal(404, 'not_found')],
])('a switch %s has the page look who watches', async (_, answer) => {
  answerApi({ 'GET /profiles': list([anna]), 'POST /profiles/a/select': answer })
  await render(Who)
  const look = vi.fn()
  const stop = onTold(look)
  await tile('Anna').click()
  await expect.element(page.getByRole('alert')).toBeVisible()
  expect(look).toHaveBeenCalled()
  stop()
})

test('a PIN that only the server knows of is asked for after its refusal', async () => {
  // Anna's record says `has_pin: false`, so the first choice goes out without a PIN. `tries++`
  // yields 0 then and the call is refused; the next one sees 1 and is accepted.
  let tries = 0
  const sent = answerApi({
    'GET /profiles': list([anna, max]),
    'POST /profiles/a/select': () => (tries++ ? undefined : refusal(403, 'pin_required')),
  })
  await render(Who)
  const scope = scopeKey()
  await tile('Anna').click()
  await expect.element(dialog).toHaveAccessibleName('PIN for Anna')
  expect(closedVideos).toBe(0)
  expect(scopeKey()).not.toBe(scope)
  await userEvent.keyboard('1234{Enter}')
  await expect.poll(() => router.path).toBe('/library/films')
  expect(sent.filter(({ call }) => call.startsWith('POST')).at(-1)?.body).toEqual({ pin: '1234' })
})

test('a kids profile is left with the proof of a parent only', async () => {
  // Max is the selected kids profile, so the way to Boris runs over `leave-kids` and not over
  // `select`. The body joins the target's id with the proof, as `switchTo` spreads it.
  const sent = answerApi({ 'GET /profiles': list([max, boris], max), 'POST /profiles/leave-kids': undefined })
  await render(Who)
  await expect.element(page.getByText(/Leaving the kids profile needs/)).toBeVisible()
  await expect.element(tile('Add profile')).not.toBeInTheDocument()
  await tile('Boris').click()
  await expect.element(dialog).toHaveAccessibleName('Leave kids profile')
  await expect.element(tile('Forgot PIN?')).not.toBeInTheDocument()
  await tile('Use the account password instead').click()
  await userEvent.keyboard('secret{Enter}')
  await expect.poll(() => router.path).toBe('/library/films')
  expect(sent.find(({ call }) => call.startsWith('POST'))?.body).toEqual({ profile_id: 'b', password: 'secret' })
})

test('where no grown-up has a PIN any more, the way out of a kids profile begins with the password', async () => {
  // Neither profile has a PIN, so there is none to ask for, and the password field has the focus
  // without the press on the other method that the test above needs.
  answerApi({ 'GET /profiles': list([max, anna], max), 'POST /profiles/leave-kids': undefined })
  await render(Who)
  await tile('Anna').click()
  await expect.element(page.getByLabelText('Account password')).toHaveFocus()
  await userEvent.keyboard('secret{Enter}')
  await expect.poll(() => router.path).toBe('/library/films')
})

test('a sign-out that failed leaves the focus on its button, and nothing else had it meanwhile', async () => {
  const answer = deferred<Response>()
  answerApi({ 'GET /profiles': list([anna], anna), 'POST /auth/logout': () => answer.promise })
  await render(Who)
  const button = tile('Sign out')
  await expect.element(tile('Anna')).toBeVisible()
  button.element().focus()
  const moves = focusMoves()
  await userEvent.keyboard('{Enter}')
  await expect.element(button).toBeDisabled()
  answer.resolve(refusal(503, 'unavailable'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('Could not sign out')
  await expect.element(button).toHaveFocus()
  // Moves onto the button itself are dropped; anything left would be focus that strayed while the
  // button was disabled.
  expect(moves.filter((target) => target !== button.element())).toEqual([])
})

test('a forgotten PIN is removed by a proof of the account', async () => {
  // This list keeps saying that Boris has a PIN, so loading it again could not take the mark away;
  // the page has to change its own copy after the reset.
  answerApi({
    'GET /profiles': list([anna, boris], anna),
    'GET /me/security': { proofs: ['password'] },
    'POST /profiles/b/reset-pin': undefined,
  })
  await render(Who)
  await expect.element(page.getByText('PIN protected')).toBeInTheDocument()
  await tile('Boris').click()
  await tile('Forgot PIN?').click()
  await tile('Use my password').click()
  await userEvent.keyboard('secret{Enter}')
  await expect.element(page.getByText('The PIN for Boris has been removed.')).toBeVisible()
  await expect.element(page.getByText('PIN protected')).not.toBeInTheDocument()
})

test('Back on a remote leads from the picker to where it was opened, once somebody is chosen', async () => {
  useEngine(engine)
  answerApi({ 'GET /profiles': list([anna, boris]) })
  const back = vi.spyOn(router, 'back').mockReturnValue(true)
  await render(Who)
  await expect.element(tile('Anna')).toBeVisible()
  focus.handle('back')
  expect(back).not.toHaveBeenCalled()
  profileState.set(list([anna, boris], anna))
  focus.handle('back')
  expect(back).toHaveBeenCalledOnce()
})

describe('without a network', () => {
  beforeEach(() => {
    dispatchEvent(new Event('offline'))
    return () => dispatchEvent(new Event('online'))
  })
  const selections = (sent: Sent[]) => sent.filter(({ call }) => call.endsWith('/select')).length

  // One has a PIN and the other is a kids profile, yet neither is asked for a proof: whoever is
  // already selected just goes back.
  test.each([boris, max])('the face that is chosen already leads back: $name', async (own) => {
    const sent = answerApi({ 'GET /profiles': list([anna, own], own) })
    profileState.set(list([anna, own], own))
    await render(Who)
    await tile(own.name).click()
    await expect.poll(() => router.path).toBe('/library/films')
    expect(selections(sent)).toBe(0)
  })

  test('every other face needs the server, and so does one that another tab has left', async () => {
    // A second kids profile: going from one to the other uses `select`, not `leave-kids`, which is
    // why `selections` counts it.
    const nina = { ...max, id: 'n', name: 'Nina' }
    const sent = answerApi({ 'GET /profiles': list([max, nina], max) })
    profileState.set(list([max, nina], max))
    await render(Who)
    await tile('Nina').click()
    await expect.poll(() => selections(sent)).toBe(1)
    await expect.element(page.getByRole('alert')).toBeVisible()
    // The stored id is JSON text and now differs from Max's `m`, as if another tab had switched to
    // Nina. So Max, still selected on this page, needs a request as well, and the count goes from
    // 1 to 2.
    localStorage.setItem('orvan.offline.profile', '"n"')
    await tile('Max').click()
    await expect.poll(() => selections(sent)).toBe(2)
    expect(router.path).toBe('/who')
  })

  test('a picker that has no faces leads on', async () => {
    answerApi({})
    await render(Who)
    await expect.poll(() => router.path).toBe('/library/films')
  })
})
