/*
 * Checks the profile rules as plain functions, without a browser or a server: which proof a switch
 * or change needs, how a proof is sent, and how the form becomes a request. Most cases are tables
 * whose rows give only what differs from a default profile or form. Patches are tested by turning
 * a stored profile into a form, editing it and comparing it with the profile again, so an
 * untouched form has to give an empty patch.
 */
import { describe, expect, test } from 'vitest'
import { ApiError } from '#core/api/errors.ts'
import type { Profile } from '../records.ts'
import {
  needsProof,
  newProfileBody,
  pinChallenge,
  profileForm,
  profilePatch,
  proofHeaders,
  retryAfter,
  retryWait,
  switchMode,
  validateProfile,
} from './rules.ts'

const profile = (more: Partial<Profile> = {}): Profile => ({
  id: 'a',
  name: 'Anna',
  color: '#6c8cff',
  kids: false,
  has_pin: false,
  selected: false,
  ...more,
})
/**
 * The id follows the cap, so two kids profiles with different caps count as different; with equal
 * caps a row must give its own id. Without a cap the member is left out rather than set to
 * `undefined`.
 */
const kids = (rating_cap?: Profile['rating_cap'], more: Partial<Profile> = {}) =>
  profile({ id: `kids${rating_cap}`, kids: true, ...(rating_cap && { rating_cap }), ...more })

const refusal = (status: number, code: string, params = {}) =>
  new ApiError({ status, code, messageKey: `error.${code}`, params })

describe('switching', () => {
  const adult = profile({ id: 'adult' })
  // A kids profile may pass only to a kids profile with the same or a lower cap, and this is
  // checked before the target's PIN. A missing cap counts as 0, so going from none to `6+` needs a
  // parent. The selected profile is known by its id and asks for no PIN.
  test.each([
    ['the first choice', undefined, adult, 'direct'],
    ['the first choice with a PIN', undefined, profile({ has_pin: true }), 'pin'],
    ['the selected profile itself', profile({ has_pin: true }), profile({ has_pin: true }), 'direct'],
    ['kids to the same age', kids('12+'), kids('12+', { id: 'b' }), 'direct'],
    ['kids to a younger one with a PIN', kids('12+'), kids('6+', { has_pin: true }), 'pin'],
    ['kids to an older one', kids('12+'), kids('16+'), 'leave'],
    ['kids to an adult', kids('12+'), adult, 'leave'],
    ['kids without a cap to one with', kids(), kids('6+'), 'leave'],
  ])('%s', (_, from, to, mode) => expect(switchMode(from, to)).toBe(mode))

  test('only a 403 asks for another proof', () => {
    expect(pinChallenge(refusal(403, 'pin_required'))).toBe('pin')
    expect(pinChallenge(refusal(403, 'kids_leave_requires_pin'))).toBe('leave')
    // The right code with the wrong status is not a challenge.
    expect(pinChallenge(refusal(409, 'pin_required'))).toBeUndefined()
    expect(pinChallenge(refusal(403, 'forbidden'))).toBeUndefined()
  })
})

test('a password beyond Latin-1 travels in a header as its UTF-8 bytes', () => {
  const headers = new Headers(proofHeaders({ password: 'пароль12' }))
  // Each character of the header stands for one byte, so the character codes give back the UTF-8
  // text. `Headers` would refuse the Cyrillic letters themselves.
  const bytes = Uint8Array.from(headers.get('X-Orvan-Password') ?? '', (character) => character.charCodeAt(0))
  expect(new TextDecoder().decode(bytes)).toBe('пароль12')
  expect(proofHeaders({ pin: '1234' })).toEqual({ 'X-Orvan-Profile-Pin': '1234' })
  // An empty proof gets no header at all.
  expect(proofHeaders({ pin: '', password: 'plain' })).toEqual({ 'X-Orvan-Password': 'plain' })
})

describe('the form', () => {
  const form = (more = {}) => ({ ...profileForm(), name: 'Anna', ...more })

  // Length is counted in code points: 40 of these emoji are 80 UTF-16 units and still fit. The cap
  // is required only for kids, and problems come in the order name, cap, pin.
  test.each([
    [{ name: '😀'.repeat(40) }, []],
    [{ name: '😀'.repeat(41) }, ['name']],
    [{ name: '  ' }, ['name']],
    [{ kids: true }, ['cap']],
    [{ pin: '1234' }, []],
    [{ pin: '123' }, ['pin']],
    [{ pin: '123456789' }, ['pin']],
    [{ name: '', kids: true, pin: '12a4' }, ['name', 'cap', 'pin']],
  ])('checks %j', (more, problems) => expect(validateProfile(form(more))).toEqual(problems))

  test('a new profile sends only what was chosen', () => {
    // The name is trimmed, and empty lists, an empty PIN and flags that are all off are left out.
    expect(newProfileBody(form({ name: ' Anna ' }))).toEqual({ name: 'Anna', color: '#6c8cff' })
    const privacy = { ...profileForm().privacy, hide_lists: true }
    expect(newProfileBody(form({ privacy, pin: '1234', audio: ['ru'] }))).toMatchObject({
      privacy,
      pin: '1234',
      audio_langs: ['ru'],
    })
    // The flag chosen in `privacy` is dropped, as a kids profile sends none.
    expect(newProfileBody(form({ privacy, kids: true, cap: '6+' }))).toEqual({
      name: 'Anna',
      color: '#6c8cff',
      kids: true,
      rating_cap: '6+',
    })
  })

  // Each row edits the form made from the stored profile. A new PIN wins over its removal, a new
  // cap sends `kids: true` along with it, and turning kids off sends no cap although the form
  // still holds one.
  test.each<[string, Profile, object, object]>([
    ['nothing', profile({ audio_langs: ['ru'] }), {}, {}],
    [
      'the order of languages',
      profile({ audio_langs: ['ru', 'en'] }),
      { audio: ['en', 'ru'] },
      { audio_langs: ['en', 'ru'] },
    ],
    ['a PIN over its removal', profile({ has_pin: true }), { pin: '4321', clearPin: true }, { pin: '4321' }],
    ['the removal of the PIN', profile({ has_pin: true }), { clearPin: true }, { clear_pin: true }],
    ['kids off', kids('6+'), { kids: false }, { kids: false }],
    ['another cap', kids('6+'), { cap: '12+' }, { kids: true, rating_cap: '12+' }],
  ])('changes %s', (_, stored, edits, patch) =>
    expect(profilePatch(stored, { ...profileForm(stored), ...edits })).toEqual(patch),
  )

  test('privacy is never sent for a kids profile', () => {
    const privacy = { ...profileForm().privacy, hide_history: true }
    expect(profilePatch(profile(), { ...profileForm(profile()), privacy })).toEqual({ privacy })
    // Privacy is dropped both when the profile is about to become a kids profile and, below, when
    // it already is one.
    const becomesKids = { ...profileForm(profile()), privacy, kids: true, cap: '6+' as const }
    expect(profilePatch(profile(), becomesKids)).toEqual({ kids: true, rating_cap: '6+' })
    expect(profilePatch(kids('6+'), { ...profileForm(kids('6+')), privacy })).toEqual({})
  })
})

// The default profile is neither selected nor locked. The selected one needs a proof only to
// change or remove its PIN, another locked one for any change, and an empty patch needs none.
test.each([
  [{ selected: true, has_pin: true }, { name: 'B' }, false],
  [{ selected: true, has_pin: true }, { pin: '1234' }, true],
  [{ selected: true, has_pin: true }, { clear_pin: true as const }, true],
  [{ has_pin: true }, { name: 'B' }, true],
  [{ has_pin: true }, {}, false],
  [{}, { pin: '1234' }, false],
])('of %j the change %j needs a proof: %s', (more, patch, needed) =>
  expect(needsProof(profile(more), patch)).toBe(needed),
)

test('after too many tries the wait is what the server says, else a minute', () => {
  const after = (retry_after_s?: unknown) => retryAfter(refusal(429, 'rate_limited', { retry_after_s }))
  // 12.2 is rounded up to 13, so that a retry is not too early; zero, a string and a missing value
  // all fall back to 60.
  expect([after(12.2), after(0), after('9'), after()]).toEqual([13, 60, 60, 60])
  expect(retryAfter(refusal(403, 'invalid_pin'))).toBeUndefined()
  // Seconds never go below 1, and from 60 on minutes are rounded up: 61 seconds are 2 minutes.
  expect([0, 59, 60, 61].map(retryWait)).toEqual([
    { unit: 'seconds', count: 1 },
    { unit: 'seconds', count: 59 },
    { unit: 'minutes', count: 1 },
    { unit: 'minutes', count: 2 },
  ])
})
