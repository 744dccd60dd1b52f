import { ApiError, type Message } from '#core/api/errors.ts'
import { emailPattern } from '#core/plain/email-pattern.ts'

export function checkEmail(value: string): Message | undefined {
  const email = value.trim()
  if (!email) return { key: 'auth.error.emailRequired' }
  if (!emailPattern.test(email)) return { key: 'auth.error.emailInvalid' }
  return
}

export function checkNewPassword(password: string, again: string): { password?: Message; again?: Message } {
  if (password.length < 8) return { password: { key: 'auth.error.passwordShort' } }
  return password === again ? {} : { again: { key: 'auth.error.passwordMismatch' } }
}

/** Codes are pasted with whatever surrounded them in the mail. */
export const stripSpaces = (value: string): string => value.replace(/\s/g, '')

const withStatus = (error: unknown, status: number): error is ApiError =>
  error instanceof ApiError && error.status === status

export const isUnauthorized = (error: unknown): error is ApiError => withStatus(error, 401)

/** A mailed link or code that expired, was used or never existed. */
export const isBadToken = (error: unknown): boolean =>
  withStatus(error, 422) && error.fields.some(({ field }) => field === '/token')

/** The message of a refused account or sign-in call. `error.device_limit` is a text of the `server` namespace. */
export function authErrorMessage(error: unknown): Message {
  if (!(error instanceof ApiError) || error.status === 0) return { key: 'error.network' }
  if (error.status === 429) {
    const { retry_after_s: seconds } = error.params
    return { key: 'error.rate_limited', params: { retry_after_s: typeof seconds === 'number' ? seconds : 30 } }
  }
  if (error.code === 'mail_not_configured') return { key: 'auth.error.mail' }
  if (error.code === 'device_limit') {
    // A flag among the params has no place in the text.
    const params = Object.entries(error.params).filter(([, value]) => typeof value !== 'boolean')
    return { key: 'error.device_limit', params: Object.fromEntries(params) }
  }
  return { key: 'auth.error.generic' }
}
