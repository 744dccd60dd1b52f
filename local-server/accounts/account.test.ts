/*
 * Drives the local server through its HTTP routes and checks account rules by status codes,
 * refusal codes and what later requests still see. Each test opens a household of its own, then
 * talks to it as a signed-in client or as a browser that nobody has signed in on. Tokens and codes
 * come from the mail the household sent, and passkey answers from a software authenticator fed
 * with the server's challenge. The steps within a test build on one another, so moving a request
 * changes what the ones after it should answer.
 */
import { expect, test } from 'vitest'
import { openHousehold } from '../testing.ts'
import { createAuthenticator } from './passkeys/authenticator.ts'

const olga = { email: 'olga@orvan.test', password: 'пароль12' }

test('a passkey signs in once it was registered, for this address and each challenge once', async () => {
  const { browser, signedIn, household } = await openHousehold()
  const ask = await signedIn(olga.email, olga.password)
  const key = createAuthenticator('http://localhost')
  const register = async (proof = {}) => ask('POST', '/auth/passkey/register/start', proof)
  const made = key.create((await register()).body)
  expect((await ask('POST', '/auth/passkey/register/finish', made)).status).toBe(204)
  // The same answer sent twice fails on its challenge, which the first finish used up. The next
  // attempt takes a fresh challenge, so there the refusal is about the key itself.
  expect((await ask('POST', '/auth/passkey/register/finish', made)).body.code).toBe('passkey_challenge_invalid')
  const again = key.create((await register()).body)
  expect((await ask('POST', '/auth/passkey/register/finish', again)).body.code).toBe('passkey_exists')

  const guest = browser()
  const start = async () => (await guest('POST', '/auth/passkey/login/start')).body
  const finish = (answer: object) => guest('POST', '/auth/passkey/login/finish', answer)
  const stranger = createAuthenticator('http://localhost')
  expect((await finish(stranger.get(await start()))).status).toBe(401)
  const proof = key.get(await start())
  // Mixes two answers of the same key: the rest belongs to a newer challenge, the credential to
  // `proof`. The mixture is refused, yet `proof` still signs in on the next line, so the failed
  // attempt must not use up its challenge.
  const phishing = { ...key.get(await start()), credential: proof.credential }
  expect((await finish(phishing)).body.code).toBe('passkey_verification_failed')
  expect((await finish(proof)).body.account.email).toBe(olga.email)
  key.rewind()
  expect((await finish(key.get(await start()))).body.code).toBe('passkey_cloned')
  // The refused sign-in leaves a trace: the owner's list now marks this passkey with a warning.
  expect((await ask('GET', '/me/passkeys')).body.items).toMatchObject([{ clone_warning: true, stale: false }])

  // Until here `register()` needed no proof. Once the clock has moved on, the same call wants the
  // password again.
  household.advance(601)
  expect((await register()).body.code).toBe('reauth_required')
  expect(await register({ password: 'wrong' })).toMatchObject({ status: 401, body: { code: 'invalid_credentials' } })
  expect((await register({ password: olga.password })).status).toBe(200)
  household.settings.public_url = undefined
  // This call carries no password either, so the answer shows that the missing public address is
  // reported ahead of `reauth_required`.
  expect((await register()).body.code).toBe('public_url_required')
})

test('without its password an account keeps a way in, and switching it off ends what it opened', async () => {
  const { browser, signedIn } = await openHousehold()
  // Signs in twice and keeps only the first client. The second session is the one that
  // `ended_sessions: 1` counts below, while `ask` stays signed in.
  const [ask] = [await signedIn(olga.email, olga.password), await signedIn(olga.email, olga.password)]
  const off = (passkey?: object) => ask('PUT', '/me/security/password-signin', { enabled: false, passkey })
  expect((await off()).body.code).toBe('last_sign_in_method')
  const key = createAuthenticator('http://localhost')
  await ask(
    'POST',
    '/auth/passkey/register/finish',
    key.create((await ask('POST', '/auth/passkey/register/start', {})).body),
  )
  // With a passkey in place the refusal changes: another way in exists, but the switch now wants a
  // fresh proof. The passkey gives it by answering a challenge from the ordinary sign-in start.
  expect((await off()).body.code).toBe('reauth_required')
  const { body } = await off(key.get((await ask('POST', '/auth/passkey/login/start')).body))
  expect(body).toMatchObject({
    ended_sessions: 1,
    security: { password_signin: false, proofs: ['passkey', 'code', 'password'] },
  })
  expect((await browser()('POST', '/auth/password/login', olga)).body.code).toBe('password_signin_off')
  const [passkey] = (await ask('GET', '/me/passkeys')).body.items
  // The rule holds in the other direction too: with the password off, the passkey is the last way
  // in and cannot be deleted.
  expect((await ask('DELETE', `/me/passkeys/${passkey.id}`)).body.code).toBe('last_sign_in_method')
})

test('a password reset works once, ends every sign-in and removes what its owner does not know', async () => {
  const { browser, signedIn, household, lastMail } = await openHousehold()
  const [ask, guest] = [await signedIn(olga.email, olga.password), browser()]
  await guest('POST', '/auth/password/reset', { email: olga.email })
  const token = lastMail(olga.email)?.token
  // The account has no passkey yet, so the reset has nothing to list. The one registered next
  // arrives after the mail went out.
  expect((await guest('POST', '/auth/password/reset/methods', { token })).body).toEqual({ items: [], drops_all: false })
  const key = createAuthenticator('http://localhost')
  await ask(
    'POST',
    '/auth/passkey/register/finish',
    key.create((await ask('POST', '/auth/passkey/register/start', {})).body),
  )

  const confirm = (remove_methods: string[]) =>
    guest('POST', '/auth/password/reset/confirm', { token, password: 'new words', keep_methods: [], remove_methods })
  // Names the new passkey neither as kept nor as removed, and is refused. The token survives this,
  // since the next two requests use it again.
  expect((await confirm([])).body.code).toBe('signin_methods_changed')
  const [method] = (await guest('POST', '/auth/password/reset/methods', { token })).body.items
  expect(method).toMatchObject({ kind: 'passkey', origin: 'live_session' })
  expect((await confirm([method.id])).status).toBe(204)
  expect((await ask('GET', '/me')).status).toBe(401)
  // Now the token is spent, and the refusal points at the token field rather than at the methods.
  expect(await confirm([])).toMatchObject({ status: 422, body: { fields: [{ field: '/token' }] } })
  expect((await guest('POST', '/auth/password/login', { ...olga, password: 'new words' })).status).toBe(200)
  expect((await guest('GET', '/me/passkeys')).body.items).toEqual([])

  household.settings.public_url = undefined
  await guest('POST', '/auth/password/reset', { email: olga.email })
  // Without a public address the test takes a code from the mail instead of a token. It goes into
  // the same `token` field and is accepted in lower case.
  const code = lastMail(olga.email)?.code ?? ''
  expect((await guest('POST', '/auth/password/reset/methods', { token: code.toLowerCase() })).status).toBe(200)
})

test('a new address applies when it confirms, unless somebody took it or the old one objects', async () => {
  const { daniel, browser, household, lastMail } = await openHousehold()
  const [ask, guest] = [await daniel(), browser()]
  const change = (new_email: string) => ask('POST', '/me/email', { new_email, password: 'paper boats' })
  const confirm = (token?: string) => guest('POST', '/auth/email/change/confirm', { token })
  // The account's own address in other capitals counts as no change, so addresses are compared
  // without regard to case.
  expect((await change('Daniel@Orvan.test')).body.fields).toMatchObject([{ field: '/new_email' }])

  await change('dan@orvan.test')
  // Read between request and confirmation: the old address still stands until the new one
  // confirms.
  const { email } = (await ask('GET', '/me')).body
  expect(email).toBe('daniel@orvan.test')
  expect((await confirm(lastMail('dan@orvan.test')?.token)).status).toBe(204)
  expect((await ask('GET', '/me')).body.email).toBe('dan@orvan.test')

  await change(olga.email)
  // The address belongs to another account, which is checked when the change is confirmed.
  expect((await confirm(lastMail(olga.email)?.token)).body.code).toBe('email_taken')
  await change('thief@orvan.test')
  // The objection uses the token mailed to the current address. It signs the account out and makes
  // the token sent to the new address worthless.
  await guest('POST', '/auth/email/change/report', { token: lastMail('dan@orvan.test')?.token })
  expect((await ask('GET', '/me')).status).toBe(401)
  expect((await confirm(lastMail('thief@orvan.test')?.token)).status).toBe(422)
  household.mail.configured = false
  expect((await guest('POST', '/auth/password/reset', { email })).body.code).toBe('mail_not_configured')
})

test('an invitation lets one person in, after proving the address where it asks for that', async () => {
  const { browser, household, lastMail } = await openHousehold()
  const guest = browser()
  const form = { password: 'long enough', display_name: 'Nina', locale: 'en' }
  const join = (token: string, extra = {}) => guest('POST', `/invites/${token}`, { ...form, ...extra })
  expect((await guest('GET', '/invites/nonsense')).status).toBe(404)
  expect((await guest('GET', '/invites/welcome-used')).body.code).toBe('invite_used')
  expect((await guest('GET', '/invites/welcome-expired')).body.code).toBe('invite_expired')
  expect((await guest('GET', '/invites/welcome-lena')).body.email_hint).toBe('lena@orvan.test')
  expect((await join('welcome-anyone', { email: olga.email })).body.fields).toMatchObject([
    { field: '/email', code: 'taken' },
  ])

  // This invitation refuses an address that is merely typed in. The code mailed to that address
  // then acts as an invitation of its own, with the address already settled, so `join(code)` sends
  // none.
  expect((await join('welcome-proven', { email: 'nina@orvan.test' })).status).toBe(403)
  await guest('POST', '/invites/welcome-proven/address', { email: 'nina@orvan.test' })
  const code = lastMail('nina@orvan.test')?.code ?? ''
  expect((await guest('GET', `/invites/${code}`)).body).toMatchObject({
    verify_address: false,
    email_hint: 'nina@orvan.test',
  })
  const { body } = await join(code)
  expect((await guest('POST', '/auth/password/login', { email: body.email, password: form.password })).status).toBe(200)
  expect((await guest('GET', '/profiles')).body.items).toMatchObject([{ name: 'Nina', selected: true }])
  expect(await join(code)).toMatchObject({ status: 410, body: { code: 'invite_used' } })

  const key = createAuthenticator('http://localhost')
  const other = browser()
  // The passkey path needs neither a password nor an address in the request; the account gets the
  // address of the invitation.
  const start = await other('POST', '/invites/welcome-lena/passkey/start', { display_name: 'Lena' })
  const finish = { ...key.create(start.body), display_name: 'Lena', locale: 'ru' }
  expect((await other('POST', '/invites/welcome-lena/passkey/finish', finish)).body.account.email).toBe(
    'lena@orvan.test',
  )
  // No request above sent a rating cap.
  expect(household.accountByEmail('lena@orvan.test')?.share?.rating_cap).toBe(12)
})
