import { ApiError } from '#core/api/errors.ts'
import type { NewProfile, Profile, ProfilePatch, ProfilePrivacy, ProfileProof, RatingCap } from '../records.ts'
import { normalizePrivacy, privacyFlags, samePrivacy } from './privacy.ts'

export const ratingCaps: readonly RatingCap[] = ['0+', '6+', '12+', '16+', '18+']

/** Colour and the key of its name; the first is the default. */
export const colorNames = {
  '#6c8cff': 'profiles.color.blue',
  '#ff8a5c': 'profiles.color.orange',
  '#ffe58f': 'profiles.color.yellow',
  '#7fd6a4': 'profiles.color.green',
  '#d79bff': 'profiles.color.purple',
  '#ff7a90': 'profiles.color.pink',
  '#5ec8e5': 'profiles.color.cyan',
  '#c9c9d1': 'profiles.color.grey',
}
export const profileColors: readonly string[] = Object.keys(colorNames)

/** Offered for sound and subtitles; the names are `profiles.lang.<code>`. */
export const profileLanguages: readonly string[] = ['ru', 'en', 'uk', 'de', 'fr', 'es', 'it', 'ja']

export const pinPattern = /^[0-9]{4,8}$/

const NAME_LENGTH = 40

/** The age of a cap; a missing one allows the least. */
const capAge = (cap: string | undefined): number => Number.parseInt(cap ?? '', 10) || 0

/** Whether a kids profile may hand over to the other one without a parent. */
export const withinKidsCap = (current: Profile, target: Profile): boolean =>
  target.kids && capAge(target.rating_cap) <= capAge(current.rating_cap)

export type SwitchMode = 'direct' | 'pin' | 'leave'

/** What the switch to another profile asks for first; `leave` is a parent's PIN or the account password. */
export function switchMode(current: Profile | undefined, target: Profile): SwitchMode {
  if (current?.kids && !withinKidsCap(current, target)) return 'leave'
  return target.has_pin && target.id !== current?.id ? 'pin' : 'direct'
}

/** The proof that the server asks for where the client did not expect it. */
export function pinChallenge(error: unknown): 'pin' | 'leave' | undefined {
  if (!(error instanceof ApiError) || error.status !== 403) return
  if (error.code === 'pin_required') return 'pin'
  if (error.code === 'kids_leave_requires_pin') return 'leave'
  return
}

/** The proof as members of a change. */
export const proofBody = ({ pin, password }: ProfileProof) => ({ current_pin: pin, current_password: password })

/** Headers hold no letters beyond Latin-1, so a text travels as its UTF-8 bytes, one character each. */
const headerText = (text: string) => String.fromCharCode(...new TextEncoder().encode(text))

/** The proof of a deletion, which has no body. */
export const proofHeaders = ({ pin, password }: ProfileProof) => ({
  ...(pin && { 'X-Orvan-Profile-Pin': pin }),
  ...(password && { 'X-Orvan-Password': headerText(password) }),
})

/** What the editor changes. */
export interface ProfileForm {
  name: string
  color: string
  kids: boolean
  cap: RatingCap | ''
  /** A new PIN, empty for none. */
  pin: string
  clearPin: boolean
  audio: string[]
  subs: string[]
  privacy: ProfilePrivacy
}

export const profileForm = (profile?: Profile): ProfileForm => ({
  name: profile?.name ?? '',
  color: profile?.color ?? (profileColors[0] as string),
  kids: profile?.kids ?? false,
  cap: profile?.rating_cap ?? '',
  pin: '',
  clearPin: false,
  audio: [...(profile?.audio_langs ?? [])],
  subs: [...(profile?.sub_langs ?? [])],
  privacy: normalizePrivacy(profile?.privacy),
})

export type ProfileProblem = 'name' | 'cap' | 'pin'

export function validateProfile(form: ProfileForm): ProfileProblem[] {
  const problems: ProfileProblem[] = []
  const length = [...form.name.trim()].length
  if (length === 0 || length > NAME_LENGTH) problems.push('name')
  if (form.kids && !form.cap) problems.push('cap')
  if (form.pin && !pinPattern.test(form.pin)) problems.push('pin')
  return problems
}

const capOf = (form: ProfileForm) => (form.kids && form.cap ? { rating_cap: form.cap } : {})

export function newProfileBody(form: ProfileForm): NewProfile {
  const anyPrivacy = privacyFlags.some((flag) => form.privacy[flag])
  return {
    name: form.name.trim(),
    color: form.color,
    ...(form.pin && { pin: form.pin }),
    ...(form.kids && { kids: true, ...capOf(form) }),
    ...(form.audio.length > 0 && { audio_langs: [...form.audio] }),
    ...(form.subs.length > 0 && { sub_langs: [...form.subs] }),
    ...(!form.kids && anyPrivacy && { privacy: { ...form.privacy } }),
  }
}

const sameOrder = (a: readonly string[], b: readonly string[] = []) =>
  a.length === b.length && a.every((value, i) => value === b[i])

/** Only what the form changes; empty when nothing did. */
export function profilePatch(profile: Profile, form: ProfileForm): ProfilePatch {
  const name = form.name.trim()
  const kidsChanged = form.kids !== profile.kids || (form.kids && form.cap !== (profile.rating_cap ?? ''))
  const privacyChanged = !form.kids && !profile.kids && !samePrivacy(form.privacy, profile.privacy)
  return {
    ...(name !== profile.name && { name }),
    ...(form.color !== profile.color && { color: form.color }),
    ...(kidsChanged && { kids: form.kids, ...capOf(form) }),
    ...(form.pin ? { pin: form.pin } : form.clearPin && { clear_pin: true }),
    ...(!sameOrder(form.audio, profile.audio_langs) && { audio_langs: [...form.audio] }),
    ...(!sameOrder(form.subs, profile.sub_langs) && { sub_langs: [...form.subs] }),
    ...(privacyChanged && { privacy: { ...form.privacy } }),
  }
}

/** Whether the profile shows that a patch was stored; undefined where that cannot be seen, as another PIN looks alike. */
export function showsPatch(before: Profile, patch: ProfilePatch, now: Profile): boolean | undefined {
  const { pin, clear_pin, ...visible } = patch
  const wanted = profileForm({ ...before, ...visible })
  if (Object.keys(profilePatch(now, wanted)).some((key) => key in visible)) return false
  if (pin) return before.has_pin && now.has_pin ? undefined : now.has_pin
  return !clear_pin || !now.has_pin
}

/** Whether a change needs the profile's PIN; whoever uses the profile may change all but the PIN itself. */
export function needsProof(profile: Profile, patch: ProfilePatch): boolean {
  if (!profile.has_pin || Object.keys(patch).length === 0) return false
  return !profile.selected || patch.pin !== undefined || patch.clear_pin === true
}

/** Seconds until the next try after too many wrong ones; nothing for every other refusal. */
export function retryAfter(error: unknown): number | undefined {
  if (!(error instanceof ApiError) || error.status !== 429) return
  const { retry_after_s: seconds } = error.params
  return typeof seconds === 'number' && seconds > 0 ? Math.ceil(seconds) : 60
}

/** A wait in the words of `profiles.wait.<unit>`. */
export const retryWait = (seconds: number): { unit: 'minutes' | 'seconds'; count: number } =>
  seconds >= 60
    ? { unit: 'minutes', count: Math.ceil(seconds / 60) }
    : { unit: 'seconds', count: Math.max(1, Math.ceil(seconds)) }
