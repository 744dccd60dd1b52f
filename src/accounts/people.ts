/*
 * Names, orders and classifies the users of a people list, without changing the records.
 */
import type { AdminUser } from '#social/sharing/records.ts'

const ONLINE_MS = 5 * 60_000

export const personName = ({ display_name, email }: AdminUser): string => display_name || email

/**
 * Open administrators get 0, other open accounts 1, suspended administrators 2 and other suspended
 * accounts 3.
 */
const rank = ({ suspended, role }: AdminUser) => (suspended ? 2 : 0) + (role === 'admin' ? 0 : 1)

/** Open accounts before closed ones, and among them administrators first. */
export const sortPeople = (users: readonly AdminUser[]): AdminUser[] => [...users].sort((a, b) => rank(a) - rank(b))

/**
 * Exactly five minutes is already offline, and so is a missing or unreadable date, since a
 * comparison with NaN is false.
 */
export const isOnline = ({ suspended, last_active_at }: AdminUser, now: number): boolean =>
  !suspended && !!last_active_at && now - Date.parse(last_active_at) < ONLINE_MS

/**
 * With no own id known, each user counts as another account.
 */
export const isOtherAccount = (own: string | undefined, user: AdminUser): boolean => user.id !== own
