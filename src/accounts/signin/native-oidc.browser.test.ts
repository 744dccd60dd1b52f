/*
 * Checks how providers are sorted, addressed and worded, then plays sign-ins through a fake shell.
 * The second test is one long story: `shellOidc` keeps a single instance, so each step starts from
 * what the step before left pending. API answers are replaced along the way, and the lists of sent
 * requests show what was exchanged.
 */
import { expect, test } from 'vitest'
import { api } from '#core/api/client.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { toBase64url } from '#core/plain/base64url.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { watchAs } from '#core/testing/viewer.ts'
import type { AccountsClient } from '../api/client.ts'
import { shellOidc } from './native-oidc.ts'
import { oidcErrorMessage, oidcStartUrl, orderProviders } from './providers.ts'

test('providers are ordered, addressed and explained', async () => {
  const named = ['alpha', 'google', 'beta'].map((id) => ({ id, display_name: id }))
  expect(orderProviders(named).map(({ id }) => id)).toEqual(['google', 'alpha', 'beta'])

  // The provider id is escaped as a path segment and the return address as a query value.
  const { pathname, search } = new URL(oidcStartUrl('my idp', { returnTo: '/home?a=1', invite: 'tok' }))
  expect(pathname + search).toBe('/api/v1/auth/oidc/my%20idp/start?invite=tok&return_to=%2Fhome%3Fa%3D1')
  expect(new URL(oidcStartUrl('a')).search).toBe('')

  await i18n.ensure('server')
  expect(['', 'device_limit', 'oidc_state_invalid', 'nonsense'].map((code) => oidcErrorMessage(code)?.key)).toEqual([
    undefined,
    'auth.error.deviceLimit',
    'error.oidc_state_invalid',
    'auth.error.generic',
  ])
})

test('the system browser signs in for the provider that was started last', async () => {
  const sent = answerApi({ 'POST /auth/oidc/exchange': { account: { id: 'a' } } })
  const opened: URL[] = []
  let back = (_query: string) => {}
  let reachable = true
  // Nothing leaves the page: `open` notes the address, and `back` plays the return from the
  // browser.
  const shell = {
    async open(url: string) {
      if (!reachable) throw new Error('no browser')
      opened.push(new URL(url))
    },
    async onReturn(callback: (query: string) => void) {
      back = callback
      return () => {}
    },
  }
  const oidc = shellOidc(shell, api<AccountsClient>())
  // `start` awaits the listener and a digest before it opens anything. Once the address is noted,
  // the attempt is pending and a return can reach it.
  const untilOpened = (count: number) => expect.poll(() => opened).toHaveLength(count)

  // Not awaited, because the next start replaces it and it never settles.
  void oidc.start('alpha')
  await untilOpened(1)
  const signIn = oidc.start('beta', { invite: 'tok' })
  await untilOpened(2)
  // The first return names the replaced provider and is dropped. The second takes the pending
  // attempt, so the third finds none and code 43 is never sent.
  back('provider=alpha&code=old')
  back('provider=beta&code=42')
  back('provider=beta&code=43')
  expect(await signIn).toEqual({ signIn: { account: { id: 'a' } } })
  // 32 random bytes make 43 characters of base64url without padding.
  expect(sent.map(({ body }) => body)).toEqual([
    { code: '42', code_verifier: expect.stringMatching(/^[\w-]{43}$/), token_delivery: 'bearer' },
  ])
  const { code_verifier } = (sent[0] as { body: { code_verifier: string } }).body
  // The challenge in the opened address has to be the digest of the verifier sent with the code.
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(code_verifier))
  expect(Object.fromEntries(opened[1]?.searchParams ?? [])).toEqual({
    invite: 'tok',
    code_challenge: toBase64url(digest),
  })

  const refused = oidc.start('beta')
  await untilOpened(3)
  back('provider=beta&error=oidc_state_invalid')
  expect(await refused).toEqual({ error: { key: 'error.oidc_state_invalid' } })

  answerApi({ 'POST /auth/oidc/exchange': refusal(401, 'oidc_code_invalid') })
  const late = oidc.start('beta')
  await untilOpened(4)
  back('provider=beta&code=1')
  expect(await late).toEqual({ error: { key: 'error.oidc_code_invalid' } })

  void oidc.start('beta')
  await untilOpened(5)
  const exchanges = answerApi({})
  // The viewer changes while the attempt waits, so its code must not be exchanged.
  watchAs()
  back('provider=beta&code=2')
  // A whole further round is awaited first, which gives a stray exchange time to appear in the
  // list.
  const next = oidc.start('alpha')
  await untilOpened(6)
  back('provider=alpha&error=oidc_state_invalid')
  await next
  expect(exchanges).toEqual([])

  reachable = false
  // A plain `Error` from the shell is no `ApiError`, so it reads as a network failure.
  expect(await oidc.start('beta')).toEqual({ error: { key: 'error.network' } })
})
