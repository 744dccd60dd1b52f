/*
 * Checks the plain rules of sharing without a screen or a server: the order of people, who is
 * online, how long a renewed invite lives, and which chips and refusals are worded how. The
 * helpers build accounts, times and errors with just the details that a case is about.
 */
import { expect, test } from 'vitest'
import { isOnline, sortPeople } from '#accounts/people.ts'
import { ApiError, type FieldError } from '#core/api/errors.ts'
import { nothingShare } from '../shares.ts'
import { capChip, shareChips } from './chips.ts'
import { emailRefusal, inviteRefusal } from './errors.ts'
import { renewalOf } from './invites.ts'
import type { AdminUser, InviteRecord } from './records.ts'

const DAY = 86_400_000
/**
 * Times count from the epoch, so iso(0) and a "now" of 299_999 are exactly that many milliseconds
 * apart.
 */
const iso = (ms: number) => new Date(ms).toISOString()
const user = (id: string, more: Partial<AdminUser> = {}): AdminUser => ({
  id,
  email: id,
  role: 'member',
  suspended: false,
  ...more,
})

test('open accounts come first, administrators before members, and equals keep their order', () => {
  // The suspended account is an administrator and still ends up last: suspension outweighs the
  // role. That b stays before a shows that names are not sorted.
  const users = [
    user('closed', { role: 'admin', suspended: true }),
    user('b'),
    user('admin', { role: 'admin' }),
    user('a'),
  ]
  expect(sortPeople(users).map(({ id }) => id)).toEqual(['admin', 'b', 'a', 'closed'])
})

test('online is who has access and was active within five minutes', () => {
  const seen = user('a', { last_active_at: iso(0) })
  // The limit itself is outside: 300_000 ms is no longer online.
  expect([isOnline(seen, 299_999), isOnline(seen, 300_000)]).toEqual([true, false])
  expect([isOnline({ ...seen, suspended: true }, 1), isOnline(user('never'), 1)]).toEqual([false, false])
})

// The first two rows sit on either side of a whole week, the last two beyond the limits of 90 days
// and 1 day.
test.each([
  [7 * DAY - 1000, 7],
  [7 * DAY + 1, 8],
  [120 * DAY, 90],
  [0, 1],
])('an invite that lived %i ms is renewed for %i days', (life, expires_in_days) => {
  // Used for the old invite and for the expectation, so an id or status that slipped into the
  // request would fail the comparison.
  const same = { share: nothingShare, email: 'a@b.test', locale: 'ru' } as const
  const old: InviteRecord = { id: 'i', status: 'pending', created_at: iso(0), expires_at: iso(life), ...same }
  expect(renewalOf(old)).toEqual({ ...same, expires_in_days })
})

test('the chips count what is open, and an age limit of 0 is a limit', () => {
  // Keeps the last part of the key: sharing.chip.all becomes all.
  const keys = (share: Parameters<typeof shareChips>[0]) => shareChips(share).map(({ key }) => key.split('.').at(-1))
  expect([keys(undefined), keys(nothingShare)]).toEqual([['none'], ['none']])
  expect(keys({ ...nothingShare, all_libraries: true, libraries: ['a'], folders: ['f'] })).toEqual(['all', 'folders'])
  expect(shareChips({ ...nothingShare, libraries: ['a', 'b'] })[0]?.params).toEqual({ n: 2 })
  expect([capChip(0).key, capChip(null).key]).toEqual(['sharing.chip.cap', 'sharing.chip.nocap'])
})

const refused = (status: number, code: string, fields?: FieldError[]) =>
  new ApiError({ status, code, messageKey: '', fields })

// The second and third rows differ in status alone, which shows that status 0 outweighs a known
// code. The last row passes no fields although emailRefusal searches them, so it relies on
// ApiError supplying a list.
test.each([
  [new TypeError('broken'), 'error.network'],
  [refused(0, 'last_admin'), 'error.network'],
  [refused(409, 'last_admin'), 'error.last_admin'],
  [refused(409, 'conflict'), 'error.generic'],
  [refused(409, 'admin_account'), 'email.admin'],
  [refused(422, 'validation_failed', [{ field: '/email', code: 'taken' }]), 'email.taken'],
  [refused(422, 'validation_failed'), 'email.invalid'],
])('%s is worded as %s', (error, key) => {
  expect(emailRefusal(error).key).toBe(`sharing.${key}`)
})

test('an invite is refused for its address only where the server says so', () => {
  // Both errors carry the code taken; the field alone decides. With /share the error falls back to
  // its own code, validation_failed, which has no wording of its own.
  const about = (field: string) => inviteRefusal(refused(422, 'validation_failed', [{ field, code: 'taken' }])).key
  expect([about('/email'), about('/share')]).toEqual(['sharing.email.taken', 'sharing.error.generic'])
})
