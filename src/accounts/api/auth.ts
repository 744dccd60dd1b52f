/*
 * Maps the sign-in, device and session endpoints to typed calls, holding no state between them.
 * Multi-step flows are tied together by values the caller carries: the challenge from `login` goes
 * to `loginCode`, and the device code goes to `pollDevice`. A device is approved or denied from
 * the other side by its `user_code`. Requests that can complete a sign-in spread `signingIn`, and
 * those that can be refused over a proof or a challenge spread `withProof`.
 */
import { api, call, callToRemove } from '#core/api/client.ts'
import { signingIn, withProof } from '#core/api/traits.ts'
import type { AccountsClient } from './client.ts'

interface InviteAcceptance {
  /** Absent when the invitation is bound to an address. */
  email?: string
  password: string
  display_name: string
  locale: string
}

/** Signing in and out, device codes, sessions, linked accounts and invitations. */
export const authApi = (client: AccountsClient = api()) => ({
  // The answer is either a finished sign-in or a code challenge, so a resolved promise alone does
  // not mean that the user is signed in.
  login: (email: string, password: string) =>
    call(client.POST('/auth/password/login', { ...signingIn, body: { email, password } })),
  loginCode: (challenge: string, code: string) =>
    call(client.POST('/auth/password/login/code', { ...signingIn, body: { challenge, code } })),
  // Answers with another challenge and never with a sign-in, hence `withProof` here and not
  // `signingIn`.
  resendLoginCode: (challenge: string) =>
    call(client.POST('/auth/password/login/code/resend', { ...withProof, body: { challenge } })),
  // With `keepalive` the browser lets the request finish even when the page is being left.
  logout: (keepalive: boolean) => call(client.POST('/auth/logout', { keepalive })),

  requestReset: (email: string) => call(client.POST('/auth/password/reset', { body: { email } })),
  verifyEmail: (token: string) => call(client.POST('/auth/email/verify', { body: { token } })),
  resendVerification: () => call(client.POST('/auth/email/verify/resend')),

  startDevice: (device_kind?: 'tv') => call(client.POST('/auth/device/start', { body: { device_kind } })),
  pollDevice: (device_code: string) => call(client.POST('/auth/device/poll', { ...signingIn, body: { device_code } })),
  link: (user_code: string) => call(client.GET('/link/{user_code}', { params: { path: { user_code } } })),
  approveLink: (user_code: string, profile_id: string, pin?: string) =>
    call(
      client.POST('/link/{user_code}/approve', {
        ...withProof,
        params: { path: { user_code } },
        body: { profile_id, pin },
      }),
    ),
  denyLink: (user_code: string) => call(client.POST('/link/{user_code}/deny', { params: { path: { user_code } } })),
  profiles: () => call(client.GET('/profiles')),

  sessions: () => call(client.GET('/me/sessions')),
  endSession: (session_id: string) =>
    callToRemove(client.DELETE('/me/sessions/{session_id}', { params: { path: { session_id } } })),
  // Same path as the list, without an id: one request covers the other sessions, where
  // `endSession` names a single one.
  endOtherSessions: () => call(client.DELETE('/me/sessions')),

  providers: () => call(client.GET('/auth/oidc/providers')),
  identities: () => call(client.GET('/me/identities')),
  // Only begins the linking: the answer holds the `authorize_url` at which it goes on.
  startLink: (provider: string, return_to: string) =>
    call(
      client.POST('/me/identities/{provider}/link', {
        ...withProof,
        params: { path: { provider } },
        body: { return_to },
      }),
    ),
  unlink: (provider: string) =>
    callToRemove(client.DELETE('/me/identities/{provider}', { params: { path: { provider } } })),

  invite: (token: string) => call(client.GET('/invites/{token}', { params: { path: { token } } })),
  acceptInvite: (token: string, body: InviteAcceptance) =>
    call(client.POST('/invites/{token}', { params: { path: { token } }, body })),
})
