import { ApiError, type Message } from '#core/api/errors.ts'
import { ensureServerTexts, messageOr } from '#core/api/present.ts'
import { hasMessage } from '#core/i18n/i18n.svelte.ts'
import { authErrorMessage } from './checks.ts'

/** Somebody has proved who they are, and is not let in all the same. */
const closedDoors = new Map([
  ['forbidden', 'error.oidc_account_disabled'],
  ['password_signin_off', 'error.password_signin_off'],
  ['signin_code_unavailable', 'error.signin_code_unavailable'],
])

/** Why a sign-in was refused, once there is a text for it. */
export async function signInRefusal(error: unknown): Promise<Message> {
  const closed = error instanceof ApiError ? closedDoors.get(error.code) : undefined
  const { key, params } = closed ? { key: closed, params: undefined } : authErrorMessage(error)
  if (!hasMessage(key)) await ensureServerTexts()
  return messageOr(key, 'auth.error.generic', params)
}
