/*
 * Brings a profile's privacy flags, which may be partly or wholly missing, into one full form, so
 * that they can be compared flag by flag.
 */
import type { ProfilePrivacy } from '#core/app/profiles.svelte.ts'

export const privacyFlags = ['hide_presence', 'hide_history', 'hide_lists', 'hide_activity'] as const

/** All four flags; only a real `true` of the server hides anything. */
export const normalizePrivacy = (privacy?: Partial<ProfilePrivacy>): ProfilePrivacy => ({
  hide_presence: privacy?.hide_presence === true,
  hide_history: privacy?.hide_history === true,
  hide_lists: privacy?.hide_lists === true,
  hide_activity: privacy?.hide_activity === true,
})

/**
 * A missing flag equals `false`, so `undefined` and four times `false` are the same.
 */
export function samePrivacy(a?: Partial<ProfilePrivacy>, b?: Partial<ProfilePrivacy>): boolean {
  const [one, other] = [normalizePrivacy(a), normalizePrivacy(b)]
  return privacyFlags.every((flag) => one[flag] === other[flag])
}
