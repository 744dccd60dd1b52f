/*
 * Plays whole sign-in conversations as requests to a sample household: a mailed code, a mailed
 * link, bearer tokens, a device code and an outside provider. Each test opens a household of its
 * own, and each call of browser() gives a visitor whose requests share one sign-in. Mails are read
 * back through lastMail, and household.advance moves the clock on by seconds. The order of steps
 * matters within a test, because challenges, tokens and codes are used up along the way.
 */
import { expect, test } from 'vitest'
import { openHousehold } from '../../testing.ts'

const tom = { email: 'tom@orvan.test', password: 'slow train' }
/**
 * The Cyrillic letters make every login with this password cover text outside ASCII too.
 */
const olga = { email: 'olga@orvan.test', password: 'пароль12' }

test('an account with sign-in codes gets in with the newest mailed code alone', async () => {
  const { browser, lastMail } = await openHousehold()
  const ask = browser()
  const first = (await ask('POST', '/auth/password/login', tom)).body
  // The first answer is sent back whole, since it carries the challenge to be replaced. The mail
  // read next therefore belongs to the second challenge.
  const { body: second } = await ask('POST', '/auth/password/login/code/resend', first)
  const code = lastMail(tom.email)?.code ?? ''
  // Has to differ from the mailed code even when that happens to be 000000.
  const wrong = code === '000000' ? '111111' : '000000'
  const send = (challenge: string, typed: string) =>
    ask('POST', '/auth/password/login/code', { challenge, code: typed })

  // The code is right but the challenge is the old one: asking for another mail ends the challenge
  // before it.
  expect((await send(first.challenge, code)).body.code).toBe('challenge_invalid')
  expect((await send(second.challenge, wrong)).body).toMatchObject({ code: 'code_invalid', params: { left: 4 } })
  // Neither the password nor a wrong code may have opened a session by now.
  expect((await ask('GET', '/me')).status).toBe(401)
  const { body } = await send(second.challenge, code)
  expect((await ask('GET', '/me')).body).toEqual(body.account)
  expect((await send(second.challenge, code)).body.code).toBe('challenge_invalid')
})

test('many wrong passwords pause an address, and a mailed link lets its owner in', async () => {
  const { browser, household, lastMail } = await openHousehold()
  const ask = browser()
  const login = (password: string) => ask('POST', '/auth/password/login', { email: olga.email, password })
  const link = { email: olga.email, token_delivery: 'cookie' }
  expect((await ask('POST', '/auth/signin-link', link)).body.code).toBe('signin_not_delayed')
  const statuses = []
  // One after the other, because the position of the 429 is what counts: four plain refusals, then
  // the pause at the fifth.
  for (let i = 0; i < 5; i++) statuses.push((await login('guess')).status)
  expect(statuses).toEqual([401, 401, 401, 401, 429])
  // Even the right password is refused during the pause, and the answer offers the mailed link
  // instead.
  const paused = await login(olga.password)
  expect(paused.body).toMatchObject({ code: 'signin_delayed', params: { retry_after_s: 300, mail_link: true } })

  await ask('POST', '/auth/signin-link', link)
  const token = { code: lastMail(olga.email)?.token }
  // A fresh browser holds the right token but did not ask for the link, so it is turned away
  // without using the token up.
  const elsewhere = await browser()('POST', '/auth/signin-link/finish', token)
  expect(elsewhere.body.code).toBe('challenge_invalid')
  expect((await ask('POST', '/auth/signin-link/finish', token)).body.account.email).toBe(olga.email)
  expect((await ask('POST', '/auth/signin-link/finish', token)).status).toBe(409)

  // One second more than the 300 announced above.
  household.advance(301)
  expect((await login(olga.password)).status).toBe(200)
})

test('a native shell holds tokens that expire, renew once and end with the session', async () => {
  const { browser, household } = await openHousehold()
  const ask = browser()
  // The name ends in macOS, which is what makes signIn record the device as a desktop.
  const shell = { ...olga, token_delivery: 'bearer', device_name: 'Orvan for macOS' }
  const { body, headers } = await ask('POST', '/auth/password/login', shell)
  const me = (token: string) => ask('GET', '/me', undefined, { Authorization: `Bearer ${token}` })
  expect(headers.getSetCookie()).toEqual([])
  expect((await me(body.tokens.access_token)).status).toBe(200)

  // Exactly the announced lifetime: at that very second the token no longer counts.
  household.advance(body.tokens.expires_in_s)
  expect((await me(body.tokens.access_token)).status).toBe(401)
  const renewal = { refresh_token: body.tokens.refresh_token }
  const { body: renewed } = await ask('POST', '/auth/refresh', renewal)
  expect((await me(renewed.access_token)).status).toBe(200)
  // The refresh token was spent by the renewal above, so sending it again fails.
  expect(await ask('POST', '/auth/refresh', renewal)).toMatchObject({ status: 401, body: { code: 'unauthorized' } })

  await ask('POST', '/auth/logout', undefined, { Authorization: `Bearer ${renewed.access_token}` })
  expect((await ask('POST', '/auth/refresh', { refresh_token: renewed.refresh_token })).status).toBe(401)
  // With the device key from the first sign-in the shell is recognised, so no second device is
  // added.
  const again = await ask('POST', '/auth/password/login', { ...shell, device_key: body.device_key })
  const { items } = (
    await ask('GET', '/devices', undefined, { Authorization: `Bearer ${again.body.tokens.access_token}` })
  ).body
  // An array here must match in length as well, so this also proves that there is a single device.
  expect(items).toMatchObject([{ kind: 'desktop', current: true, signed_in: true }])
})

test('a device code signs in the waiting device with the profile that was chosen for it', async () => {
  const { browser, daniel, household } = await openHousehold()
  const tv = browser()
  const phone = await daniel()
  const { items } = (await phone('GET', '/profiles')).body
  const [, katya, mia, lev] = items
  const { body: start } = await tv('POST', '/auth/device/start', { device_kind: 'tv' })
  const poll = () => tv('POST', '/auth/device/poll', { device_code: start.device_code })
  // Typed as people do, in small letters and with a space: ABCD-EFGH would become "abcd efgh".
  const typed = `/link/${start.user_code.toLowerCase().replace('-', ' ')}`
  expect(start.verification_uri_complete).toBe(`http://localhost/link?code=${start.user_code}`)
  expect((await poll()).body).toEqual({ status: 'pending' })

  const approve = (profile_id: string, pin?: string) => phone('POST', `${typed}/approve`, { profile_id, pin })
  expect((await approve(katya.id, '1111')).body.code).toBe('invalid_pin')
  // From here the phone itself uses mia, and so it may hand on mia but not lev.
  await phone('POST', `/profiles/${mia.id}/select`, {})
  expect((await approve(lev.id)).body.code).toBe('kids_restricted')
  expect((await approve(mia.id)).status).toBe(204)

  expect((await poll()).body).toMatchObject({
    status: 'approved',
    sign_in: { account: { email: 'daniel@orvan.test' } },
  })
  expect((await tv('GET', '/profiles')).body.items.find((profile: { selected: boolean }) => profile.selected).id).toBe(
    mia.id,
  )
  // Whoever asks on after a restart must be told to start again.
  expect((await poll()).body).toEqual({ status: 'expired' })
  // The phone and the television are both signed in, so with a limit of 2 one more browser is too
  // many.
  household.limits.values.devices_per_account = 2
  expect(
    (await browser()('POST', '/auth/password/login', { email: 'daniel@orvan.test', password: 'paper boats' })).body,
  ).toMatchObject({ code: 'device_limit', params: { limit: 2 } })
})

test('a provider signs in, joins with an invitation and links, and says why it did not', async () => {
  const { browser, anna, control, household } = await openHousehold()
  /** Follows the browser to the provider and back. */
  const follow = async (ask: ReturnType<typeof browser>, address: string) => {
    let next = address
    while (next.includes('/auth/oidc/')) {
      // Cuts off whatever stands before the path, so that absolute and relative addresses can be
      // requested alike.
      const path = next.replace(/^.*(?=\/auth\/oidc)/, '')
      // An answer without a redirect gives an empty address, which ends the loop.
      next = (await ask('GET', path)).headers.get('Location') ?? ''
    }
    return next.replace('http://localhost', '')
  }
  const vera = browser()
  expect(await follow(vera, '/auth/oidc/lantern/start?return_to=%2Ffilms')).toBe('/films')
  expect((await vera('GET', '/me')).body.display_name).toBe('Вера')
  // This decodes to /\evil.test, which browsers would take for another host, so the return address
  // gives way to /home.
  expect(await follow(vera, '/auth/oidc/lantern/start?return_to=%2F%5Cevil.test')).toBe('/home')

  const guest = browser()
  expect(await follow(guest, '/auth/oidc/google/start')).toBe('/signin?error=oidc_invite_required')
  expect(await follow(guest, '/auth/oidc/google/start?invite=welcome-lena')).toBe('/invite?error=oidc_email_mismatch')
  expect(await follow(guest, '/auth/oidc/google/start?invite=welcome-anyone')).toBe('/home')
  expect((await guest('GET', '/me')).body.email).toBe('sasha@orvan.test')

  const admin = await anna()
  const link = async () =>
    (await admin('POST', '/me/identities/google/link', { return_to: '/settings/account' })).body.authorize_url
  // The provider still answers with the person who has just joined as a guest, and one identity
  // cannot belong to two accounts.
  expect(await follow(admin, await link())).toBe('/settings/account?error=oidc_identity_taken')
  control.setPerson({ provider: 'google', subject: 'anna' })
  expect(await follow(admin, await link())).toBe('/settings/account?linked=google')
  // Linking asks for a recent proof of who is there, and the sign-in above is now 601 seconds old.
  household.advance(601)
  expect((await admin('POST', '/me/identities/google/link', { return_to: '/' })).body.code).toBe('reauth_required')
})
