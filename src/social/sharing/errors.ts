/*
 * Maps a caught error to the message that is shown for it. The two refusals about an address look
 * at status, code and fields first and hand what they do not recognise to sharingRefusal.
 */
import { ApiError, type Message } from '#core/api/errors.ts'

/**
 * The code becomes the end of the message key, so a code added here needs a text under
 * sharing.error as well.
 */
const worded = ['invites_disabled', 'mail_not_configured', 'exceeds_own', 'invite_used', 'last_admin', 'own_account']

export function sharingErrorKey(error: unknown): string {
  // Status 0 is settled before the code is read: status 0 with last_admin is still worded as a
  // network error.
  if (!(error instanceof ApiError) || error.status === 0) return 'sharing.error.network'
  return worded.includes(error.code) ? `sharing.error.${error.code}` : 'sharing.error.generic'
}

export const sharingRefusal = (error: unknown): Message => ({ key: sharingErrorKey(error) })

export function emailRefusal(error: unknown): Message {
  if (!(error instanceof ApiError)) return sharingRefusal(error)
  // Comes before the status test, because this code may arrive with 409, which would fall through
  // to the general wording.
  if (error.code === 'admin_account') return { key: 'sharing.email.admin' }
  if (error.status !== 422) return sharingRefusal(error)
  const taken = error.fields.some(({ field, code }) => field === '/email' && code === 'taken')
  return { key: taken ? 'sharing.email.taken' : 'sharing.email.invalid' }
}

/** An invite carries more than an address, which may be what is refused. */
export const inviteRefusal = (error: unknown): Message =>
  error instanceof ApiError && error.fields.some(({ field }) => field === '/email')
    ? emailRefusal(error)
    : sharingRefusal(error)

export const isForbidden = (error: unknown): boolean => error instanceof ApiError && error.status === 403
