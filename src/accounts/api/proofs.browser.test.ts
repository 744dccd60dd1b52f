/*
 * Checks that a 401 for a wrong password, PIN or code is passed to the caller without ending the
 * session. Each row of the table names an action and sends its request through the real API
 * function, with only `fetch` replaced. A new request that carries a proof needs a row here, since
 * nothing collects them by itself.
 */
import { expect, test, vi } from 'vitest'
import { api } from '#core/api/client.ts'
import { type Account, session } from '#core/app/session.svelte.ts'
import { refusal } from '#core/testing/api.ts'
import { addPasskey } from '../signin/passkeys.ts'
import { accountApi } from './account.ts'
import { authApi } from './auth.ts'
import { emailApi } from './email.ts'
import { profilesApi } from './profiles.ts'
import { securityApi } from './security.ts'

const proof = { password: 'typo' }

// The requests are wrapped in functions so that none starts before the test has replaced `fetch`.
test.each<[string, () => Promise<unknown>]>([
  ['signing in', () => authApi().login('a@b.test', 'typo')],
  ['a code of the sign-in', () => authApi().loginCode('c', '1')],
  ['approving a device', () => authApi().approveLink('AB-CD', 'p', '1')],
  ['linking a provider', () => authApi().startLink('p', '/')],
  ['a new password', () => accountApi().changePassword({ new_password: 'x', sign_out_others: false })],
  ['deleting the account', () => accountApi().deleteAccount({ confirm_email: 'a@b.test', ...proof })],
  ['a new address', () => emailApi().request({ new_email: 'c@d.test', ...proof })],
  ['a proof of identity', () => securityApi().stepUp(proof)],
  ['the code at sign-in', () => securityApi().setSigninCode({ enabled: true, code: { challenge: 'c', code: '1' } })],
  ['the sign-in by password', () => securityApi().setPasswordSignin({ enabled: false })],
  ['a new passkey', () => addPasskey(api(), proof)],
  ['choosing a profile', () => profilesApi().select('p', { pin: '1' })],
  ['leaving a child’s profile', () => profilesApi().leaveKids({ profile_id: 'p', pin: '1' })],
  ['changing a profile', () => profilesApi().update('p', { current_pin: '1' })],
  ['a new PIN', () => profilesApi().resetPIN('p', proof)],
  ['deleting a profile', () => profilesApi().remove('p')],
])('a typing mistake in %s signs nobody out', async (_, send) => {
  // The session must be signed in first, or the last expectation would have nothing to lose.
  session.signedIn({ id: 'a', session_id: 's' } as Account)
  // An implementation builds a new refusal for each call; a response body can be read only once,
  // so a shared one would fail on a second request.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => refusal(401, 'invalid_password'))
  // The status shows that the refusal itself reached the caller, not some other failure.
  await expect(send()).rejects.toMatchObject({ status: 401 })
  expect(session.status).toBe('signedIn')
})
