/*
 * Picks out the pending invites and builds the request that renews an old one.
 */
import type { InviteRecord, InviteRequest } from './records.ts'

const DAY_MS = 86_400_000
const LONGEST_DAYS = 90

export const pendingInvites = (invites: readonly InviteRecord[]): InviteRecord[] =>
  invites.filter(({ status }) => status === 'pending')

/**
 * Part of a day counts as a whole one: 7 days and 1 ms make 8.
 */
export const inviteDays = ({ created_at, expires_at }: InviteRecord): number =>
  Math.ceil((Date.parse(expires_at) - Date.parse(created_at)) / DAY_MS)

/** The same invite once more, with as long a life. */
export function renewalOf(old: InviteRecord): InviteRequest {
  const { share, email, locale } = old
  // Held between 1 and 90 days: a life of 120 days becomes 90, and one of 0 becomes 1.
  const expires_in_days = Math.min(LONGEST_DAYS, Math.max(1, inviteDays(old)))
  return { share, expires_in_days, ...(email && { email }), ...(locale && { locale }) }
}
