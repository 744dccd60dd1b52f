/*
 * Reads and changes the sign-in protection, and sends proofs of identity on their own through
 * `stepUp`. Changes and proofs carry `withProof`; reading the status and mailing codes do not.
 */
import { api, call } from '#core/api/client.ts'
import { withProof } from '#core/api/traits.ts'
import type { CodeProof, PasskeyAssertion, StepUpProof } from '../records.ts'
import type { AccountsClient } from './client.ts'

/** Sign-in protection and fresh proofs of identity. */
export const securityApi = (client: AccountsClient = api()) => ({
  status: () => call(client.GET('/me/security')),
  requestCode: () => call(client.POST('/me/security/code')),
  resendCode: (challenge: string) => call(client.POST('/me/security/code/resend', { body: { challenge } })),
  stepUp: (proof: StepUpProof) => call(client.POST('/me/step-up', { ...withProof, body: proof })),
  // The union makes the code mandatory for turning on and leaves no place for one when turning
  // off.
  setSigninCode: (body: { enabled: true; code: CodeProof } | { enabled: false }) =>
    call(client.PUT('/me/security/signin-code', { ...withProof, body })),
  setPasswordSignin: (body: { enabled: boolean; passkey?: PasskeyAssertion }) =>
    call(client.PUT('/me/security/password-signin', { ...withProof, body })),
})
