/*
 * Follows people into their accounts by password, reset, invitation, passkey, device code or
 * another tab. Some tests render a screen and work it through its labels; others drive
 * `SignInForm`, `Invitation` or `DeviceCodeSignIn` directly and read their state. `answerApi` maps
 * each call to a reply, or to a function that makes one, and returns the list of requests.
 * `session` and `router` are shared and outlive a test, so tests set the address, and where it
 * matters the session, before they begin.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { allAnswered } from '#core/testing/traffic.ts'
import Auth from './Auth.svelte'
import { DeviceCodeSignIn } from './device-code.svelte.ts'
import { Invitation } from './invitation.svelte.ts'
import ResetPassword from './ResetPassword.svelte'
import { SignInForm } from './sign-in.svelte.ts'

// The screens are searched by their visible words, so the texts have to be loaded before the first
// test.
await i18n.ready()
await i18n.ensure('auth', 'recovery')

/**
 * One id for account and session is enough to tell whose reply arrived. `GET /me` answers with the
 * inner `account` alone.
 */
const signIn = (id: string) => ({ account: { id, session_id: id } })

test('a new password removes the passkey that was unticked, and keeps the other', async () => {
  const passkey = (id: string) => ({ id, kind: 'passkey', name: id, added_at: '2026-03-01T10:00:00Z' })
  const sent = answerApi({
    'POST /auth/password/reset/methods': { items: [passkey('Mine'), passkey('Strange')], drops_all: false },
    'POST /auth/password/reset/confirm': undefined,
  })
  router.go('/reset-password?token=t')
  await render(ResetPassword)
  // The boxes start ticked, so this click takes the tick away.
  await page.getByRole('checkbox', { name: /Strange/ }).click()
  await page.getByLabelText('New password').fill('long enough')
  await page.getByLabelText('Once more').fill('long enough')
  await page.getByRole('button', { name: 'Save password' }).click()
  await expect.element(page.getByRole('heading', { name: 'Password updated' })).toBeVisible()
  expect(sent.at(-1)?.body).toMatchObject({ keep_methods: ['Mine'], remove_methods: ['Strange'] })
})

test('a sign-in in another tab counts here, too, at once or when this one is looked at', async () => {
  // Kept in a variable because the test swaps the reply of `GET /me` while the screen stays open.
  const answers: Parameters<typeof answerApi>[0] = { 'GET /me': refusal(401, 'unauthorized') }
  const sent = answerApi(answers)
  session.anonymous()
  router.go('/signin')
  await render(Auth)
  const comeBack = () => document.dispatchEvent(new Event('visibilitychange'))
  comeBack()
  // Waits for the request first: the status is anonymous from the start, so the next check alone
  // would pass before anything was asked.
  await expect.poll(() => sent.filter(({ call }) => call === 'GET /me').length).toBe(1)
  expect(session.status).toBe('anonymous')
  answers['GET /me'] = signIn('anna').account
  comeBack()
  await expect.poll(() => session.account?.id).toBe('anna')

  session.anonymous()
  answers['GET /me'] = signIn('ben').account
  // A channel does not hear its own messages, so a second one of the same name plays the other
  // tab. No `visibilitychange` is sent this time: the message alone has to do.
  const otherTab = new BroadcastChannel('orvan:profile')
  onTestFinished(() => otherTab.close())
  otherTab.postMessage('switched')
  await expect.poll(() => session.account?.id).toBe('ben')
})

/**
 * Opens the invitation `t` and waits until it has been read. `answers` is spread last, so a test
 * can replace the reply to that read. `signUp` fills in name and password anew each time, so a
 * second try can use another password.
 */
async function invited(answers: Parameters<typeof answerApi>[0]) {
  const sent = answerApi({ 'GET /invites/t': { email_hint: 'sasha@orvan.test' }, ...answers })
  router.go('/invite?token=t')
  const invitation = new Invitation()
  await expect.poll(() => invitation.landing).toBeDefined()
  const signUp = (password = 'long enough') => Object.assign(invitation, { name: 'Sasha', password }).signUp()
  return { sent, invitation, signUp }
}

test.each([
  ['fails', refusal(503, 'unavailable')],
  ['wants a mailed code', { challenge: 'c', email: 'sasha@orvan.test' }],
])('who has an account, but whose first sign-in %s, goes on at the sign-in page', async (_, login) => {
  const { signUp } = await invited({
    'POST /invites/t': { email: 'sasha@orvan.test' },
    'POST /auth/password/login': login,
  })
  await signUp()
  // The account exists by now and only the login is unfinished, so a second try at the invitation
  // would lead nowhere.
  expect(router.path).toBe('/signin')
  await render(Auth)
  await expect.element(page.getByText('Your account is ready.')).toBeVisible()
  await expect.element(page.getByLabelText('E-mail')).toHaveValue('sasha@orvan.test')
})

test.each([
  ['is signed in', 'long enough', '/home'],
  ['with another password goes on at the sign-in page', 'long forgotten', '/signin'],
])('who never heard that the account was made, and tries again, %s', async (_, second, path) => {
  // Functions, so that the rejection arises when it is asked for and not before somebody can catch
  // it. The first try loses its answer, the next hears that the invitation is used. The typed
  // password then decides: `long enough` logs in and leads to `/home`, `long forgotten` gets a 401
  // and leads to `/signin`.
  const accept = [() => Promise.reject(new TypeError('lost')), () => refusal(410, 'invite_used')]
  const { invitation, signUp } = await invited({
    'POST /invites/t': () => accept.shift()?.(),
    'POST /auth/password/login': ({ body }) =>
      (body as { password: string }).password === 'long enough' ? signIn('sasha') : refusal(401, 'unauthorized'),
  })
  await signUp()
  expect(invitation.attempt.failure).toBeDefined()
  await signUp(second)
  expect(router.path).toBe(path)
})

test('the field for the mailed code is there again after a reload', async () => {
  const answers = { 'GET /invites/t': { verify_address: true }, 'POST /invites/t/address': undefined }
  const { invitation } = await invited(answers)
  invitation.email = 'sasha@orvan.test'
  await invitation.proveAddress()
  // A second object at the same address plays the reload: it shares no fields with the first, yet
  // has to know where the mail went.
  const again = new Invitation()
  expect(again.sentTo).toBe('sasha@orvan.test')
  // No address is typed here, so the mail goes to the remembered one and counts as a repeat.
  await again.proveAddress()
  expect(again.sentAgain).toBe(true)
  // What is remembered belongs to one token and must not show up under another.
  router.go('/invite?token=another')
  expect(new Invitation().sentTo).toBeUndefined()
})

test('another mail takes the refused code of the one before away', async () => {
  const { invitation } = await invited({
    'GET /invites/t': { verify_address: true },
    'GET /invites/000000': refusal(404, 'not_found'),
    'POST /invites/t/address': undefined,
  })
  invitation.email = 'sasha@orvan.test'
  await invitation.proveAddress()
  // Typed with a gap, but looked up as `000000`, the path that is refused above.
  invitation.code = '000 000'
  await invitation.enterCode()
  expect(invitation.codeError).toBeDefined()
  await invitation.proveAddress()
  expect([invitation.codeError, invitation.code]).toEqual([undefined, ''])
})

test('an invitation that could not be read is not called dead, and can be read again', async () => {
  // The 503 says nothing about the invitation, so a retry is offered. The 410 is final, and the
  // button has to go.
  const answers = [refusal(503, 'unavailable'), refusal(410, 'invite_used')]
  answerApi({ 'GET /invites/t': () => answers.shift() })
  router.go('/invite?token=t')
  await render(Auth)
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByRole('heading', { name: 'This link no longer works' })).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Try again' })).not.toBeInTheDocument()
})

test('why a provider sent somebody back is still said after the invitation had to be read twice', async () => {
  const answers = [refusal(503, 'unavailable'), { email_hint: 'sasha@orvan.test' }]
  answerApi({ 'GET /invites/t': () => answers.shift() })
  router.go('/invite?token=t&error=oidc_state_invalid')
  const invitation = new Invitation()
  await expect.poll(() => invitation.unread).toBe(true)
  // The second read succeeds. What is left to say is the `error` from the address, not the 503 of
  // the first read.
  await invitation.read()
  expect(invitation.attempt.failure).toEqual({ key: 'error.oidc_state_invalid' })
})

test('the password works while the browser still waits for a passkey', async () => {
  // Held back, so that the passkey attempt stays busy for as long as the test needs.
  const passkey = deferred<Response>()
  answerApi({
    'POST /auth/passkey/login/start': () => passkey.promise,
    'POST /auth/password/login': signIn('tom'),
  })
  const form = Object.assign(new SignInForm(), { email: 'tom@orvan.test', password: 'slow train' })
  // Not awaited here, as it cannot end before `passkey` is resolved below.
  const waiting = form.usePasskey()
  await form.submit()
  expect([form.passkey.busy, session.account?.id]).toEqual([true, 'tom'])
  // Lets the waiting attempt end inside this test, so that it does not run on into the next.
  passkey.resolve(refusal(503, 'unavailable'))
  await waiting
})

test.each([
  ['refused', refusal(401, 'unauthorized')],
  ['not answered', () => Promise.reject(new TypeError('lost'))],
  ['followed by a mailed code', { challenge: 'c', email: 'tom@orvan.test' }],
  ['successful', signIn('tom')],
])('no typed password is left after a sign-in that was %s', async (_, answer) => {
  answerApi({ 'POST /auth/password/login': answer })
  const form = Object.assign(new SignInForm(), { email: 'tom@orvan.test', password: 'slow train' })
  // `submit` resolves even when the login fails, and it empties the password after the attempt,
  // whichever way that went.
  await form.submit()
  expect(form.password).toBe('')
})

test('the focus goes along with the steps of a sign-in', async () => {
  answerApi({ 'POST /auth/password/login': { challenge: 'c', email: 'tom@orvan.test' } })
  router.go('/signin')
  await render(Auth)
  await page.getByLabelText('E-mail').fill('tom@orvan.test')
  await page.getByLabelText('Password', { exact: true }).fill('slow train')
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  await expect.element(page.getByLabelText('Code from the e-mail')).toHaveFocus()
  await page.getByRole('button', { name: 'Back' }).click()
  // The field with the code is gone after the step back, so the focus needs a new place.
  await expect.element(page.getByLabelText('E-mail')).toHaveFocus()
})

test.each([
  ['is closed', refusal(403, 'forbidden'), 'This account is suspended.'],
  ['takes no password', refusal(403, 'password_signin_off'), 'Password sign-in is off for this account.'],
  ['is in use on too many devices', refusal(409, 'device_limit', { limit: 3 }), 'already signed in on 3 devices'],
])('whoever gives the right password or code for an account that %s is told so', async (_, answer, text) => {
  // The same refusal is met twice: first as the reply to the password, then, after a login that
  // asks for a code, as the reply to the code.
  const logins = [answer, { challenge: 'c', email: 'tom@orvan.test' }]
  answerApi({ 'POST /auth/password/login': () => logins.shift(), 'POST /auth/password/login/code': answer })
  router.go('/signin')
  await render(Auth)
  await page.getByLabelText('E-mail').fill('tom@orvan.test')
  // Fills in the password each time, because `submit` has emptied it; the e-mail stays.
  const enter = async () => {
    await page.getByLabelText('Password', { exact: true }).fill('slow train')
    await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  }
  await enter()
  await expect.element(page.getByRole('alert')).toHaveTextContent(text)
  await enter()
  await page.getByLabelText('Code from the e-mail').fill('123456')
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent(text)
})

describe('a device code', () => {
  // Starts a flow whose polls get the given replies in turn, and `pending` once they run out.
  // Codes are numbered `d1`, `d2` and so on, which shows whether a new one was fetched.
  async function waitWith(...polls: object[]) {
    let codes = 0
    const sent = answerApi({
      'POST /auth/device/start': () => ({
        device_code: `d${++codes}`,
        verification_uri_complete: '/link',
        interval_s: 5,
      }),
      'POST /auth/device/poll': () => polls.shift() ?? { status: 'pending' },
    })
    const flow = new DeviceCodeSignIn()
    // Before `start`, so that the timers of the flow are fake from the beginning.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => {
      // Closed while the fake timers are still in place, since a real `clearTimeout` would not
      // know the timers they made.
      flow.close()
      vi.useRealTimers()
    })
    await flow.start()
    const soon = (check: () => void) =>
      vi.waitFor(async () => {
        // Moves the fake clock on by a second before each check, so the 5 seconds between polls
        // cost no real wait.
        await vi.advanceTimersByTimeAsync(1000)
        check()
      })
    return { flow, soon, sent }
  }

  test('that has expired gives way to a new one', async () => {
    const { flow, soon } = await waitWith({ status: 'expired' })
    // `d2` proves that the flow fetched a second code by itself and waits again.
    await soon(() => expect([flow.phase, flow.code?.device_code]).toEqual(['waiting', 'd2']))
  })

  test('that was denied is taken off the screen', async () => {
    const { flow, soon } = await waitWith({ status: 'denied' })
    await soon(() => expect([flow.phase, flow.code]).toEqual(['denied', undefined]))
  })

  test('that is approved after its screen was left signs nobody in', async () => {
    session.anonymous()
    const answer = deferred<object>()
    const { flow, soon, sent } = await waitWith(answer.promise)
    // The poll has to be on its way before the flow is closed, or no late approval could arrive.
    await soon(() => expect(sent.at(-1)?.call).toBe('POST /auth/device/poll'))
    flow.close()
    answer.resolve({ status: 'approved', sign_in: signIn('tv') })
    // The late answer has to be through first; checked earlier, the status would be anonymous in
    // any case.
    await allAnswered()
    expect(session.status).toBe('anonymous')
  })

  test('is still waited for after a poll that failed', async () => {
    const { flow, soon } = await waitWith(refusal(500, 'internal'), { status: 'approved', sign_in: signIn('tv') })
    await soon(() => expect(session.account?.id).toBe('tv'))
    // Still the first code: the 500 led to another poll and not to a new start.
    expect(flow.code?.device_code).toBe('d1')
  })
})
