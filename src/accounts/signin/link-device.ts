import { ApiError, hasCode, type Message } from '#core/api/errors.ts'
import { withinKidsCap } from '../profiles/rules.ts'
import type { Profile } from '../records.ts'
import { authErrorMessage } from './checks.ts'

/** Whom the waiting device may get; a child hands out nothing above their own limit. */
export function offeredProfiles(profiles: readonly Profile[]): Profile[] {
  const current = profiles.find(({ selected }) => selected)
  return current?.kids ? profiles.filter((profile) => withinKidsCap(current, profile)) : [...profiles]
}

/** Why a device code was not found, or its device not let in. */
export function linkErrorMessage(error: unknown): Message {
  if (error instanceof ApiError && error.status === 404) return { key: 'auth.link.notFound' }
  if (hasCode(error, 'pin_required')) return { key: 'auth.link.pinRequired' }
  if (hasCode(error, 'invalid_pin', 'invalid_password')) return { key: 'auth.link.pinWrong' }
  if (hasCode(error, 'kids_leave_requires_pin', 'kids_restricted')) return { key: 'auth.link.kids' }
  if (hasCode(error, 'reauth_required')) return { key: 'auth.link.proof' }
  return authErrorMessage(error)
}
