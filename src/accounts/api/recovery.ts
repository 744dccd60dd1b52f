import { api, call, hasCode, type Message } from '#core/api/client.ts'
import { signingIn } from '#core/api/traits.ts'
import { shellKind } from '#core/platform/native-shell.ts'
import type { ResetMethod } from '../records.ts'
import type { AccountsClient } from './client.ts'

interface PasswordReset {
  token: string
  password: string
  keep_methods: string[]
  remove_methods: string[]
}

/** Ways back in: mailed sign-in links, the address proof of an invitation, the password reset. */
export const recoveryApi = (client: AccountsClient = api()) => ({
  startLink: (email: string) =>
    call(client.POST('/auth/signin-link', { body: { email, token_delivery: shellKind ? 'bearer' : 'cookie' } })),
  /** A typed code needs the challenge of this browser; a link's token comes without one. */
  finishLink: (code: string, challenge?: string) =>
    call(client.POST('/auth/signin-link/finish', { ...signingIn, body: { code, challenge } })),
  proveInvite: (token: string, email: string) =>
    call(client.POST('/invites/{token}/address', { params: { path: { token } }, body: { email } })),
  resetMethods: (token: string) => call(client.POST('/auth/password/reset/methods', { body: { token } })),
  confirmReset: (body: PasswordReset) => call(client.POST('/auth/password/reset/confirm', { body })),
})

/** The message of a refused mailed code or link, if that is what was refused. Its texts are in the `server` namespace. */
export function recoveryError(error: unknown): Message | undefined {
  if (!hasCode(error, 'code_invalid', 'challenge_invalid', 'signin_not_delayed', 'signin_code_unavailable')) return
  const key = `error.${error.code}`
  const { left } = error.params
  return typeof left === 'number' ? { key, params: { left } } : { key }
}

/** Sorts the listed sign-in methods by whether the user removes them. */
export function methodSplit(items: readonly ResetMethod[], removed: Iterable<string>) {
  const unwanted = new Set(removed)
  const ids = items.map(({ id }) => id)
  return {
    keep_methods: ids.filter((id) => !unwanted.has(id)),
    remove_methods: ids.filter((id) => unwanted.has(id)),
  }
}
