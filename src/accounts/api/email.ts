/*
 * Covers an address change from request to end: `request` starts it with an optional proof, and
 * `status` and `cancel` work on the account. `confirm` and `report` are identified by a token in
 * the body instead.
 */
import { api, call } from '#core/api/client.ts'
import { withProof } from '#core/api/traits.ts'
import type { PasskeyAssertion } from '../records.ts'
import type { AccountsClient } from './client.ts'

interface EmailChange {
  new_email: string
  /** At most one proof; none after a fresh sign-in. */
  password?: string
  passkey?: PasskeyAssertion
}

/** Changing the account's address. */
export const emailApi = (client: AccountsClient = api()) => ({
  status: () => call(client.GET('/me/email')),
  request: (body: EmailChange) => call(client.POST('/me/email', { ...withProof, body })),
  cancel: () => call(client.DELETE('/me/email')),
  confirm: (token: string) => call(client.POST('/auth/email/change/confirm', { body: { token } })),
  report: (token: string) => call(client.POST('/auth/email/change/report', { body: { token } })),
})
