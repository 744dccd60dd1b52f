/*
 * Drives the profile routes through request functions that openHousehold hands out, one for each
 * sign-in, with a household opened anew in every test. The steps of a test build on one another:
 * what a session has selected decides how its next request is answered, so they cannot be
 * reordered. Profiles are mostly picked from the list by position, and PINs and passwords are
 * written out, so both have to agree with the sample household in seed.ts.
 */
import { expect, test } from 'vitest'
import { openHousehold } from '../testing.ts'

const selected = (items: { selected: boolean; name: string }[]) =>
  items.filter((profile) => profile.selected).map(({ name }) => name)

test('switching profiles asks for what protects them, and never signs anybody out', async () => {
  const { daniel, household } = await openHousehold()
  const ask = await daniel()
  const [own, katya, mia, lev] = (await ask('GET', '/profiles')).body.items
  const select = (id: string, proof = {}) => ask('POST', `/profiles/${id}/select`, proof)

  expect(await select(katya.id)).toMatchObject({ status: 403, body: { code: 'pin_required' } })
  expect(await select(katya.id, { pin: '1357' })).toMatchObject({ status: 403, body: { code: 'invalid_pin' } })
  expect(await select(katya.id, { password: 'no' })).toMatchObject({ status: 403, body: { code: 'invalid_password' } })
  // From Катя, a grown-up, the move to a child needs no proof. From Лев at 12, Mia at 6 is within
  // reach, but the way back is not, since 12 is more than 6.
  expect((await select(katya.id, { pin: '2468' })).status).toBe(204)
  expect((await select(lev.id)).status).toBe(204)
  expect((await select(mia.id)).status).toBe(204)
  expect(await select(lev.id)).toMatchObject({ status: 403, body: { code: 'kids_leave_requires_pin' } })

  const leave = (proof: object) => ask('POST', '/profiles/leave-kids', { profile_id: own.id, ...proof })
  const answers = []
  // Five wrong PINs use up the tries kept for Mia's profile, so the sixth is refused before it is
  // compared. Passwords are counted apart, which is why the password still works right after.
  for (let i = 0; i < 6; i++) answers.push((await leave({ pin: '0000' })).body.code)
  expect(answers).toEqual([...Array(5).fill('invalid_pin'), 'rate_limited'])
  expect((await leave({ password: 'paper boats' })).status).toBe(204)
  expect(selected((await ask('GET', '/profiles')).body.items)).toEqual(['Daniel'])
  expect((await leave({ password: 'paper boats' })).body.code).toBe('not_kids')

  // Moves the clock past the throttle's 60, so PINs are heard again for Mia's profile. 2468 is
  // Катя's, though the target is Daniel's profile.
  household.advance(61)
  await select(mia.id)
  expect((await leave({ pin: '2468' })).status).toBe(204)
})

test('the selected profile belongs to the sign-in', async () => {
  const { daniel, signedIn } = await openHousehold()
  const [tv, phone, olga] = [await daniel(), await daniel(), await signedIn('olga@orvan.test', 'пароль12')]
  const [, , mia] = (await tv('GET', '/profiles')).body.items
  await tv('POST', `/profiles/${mia.id}/select`, {})
  expect(selected((await phone('GET', '/profiles')).body.items)).toEqual([])
  expect(selected((await olga('GET', '/profiles')).body.items)).toEqual(['Ольга'])
})

test('a password in Cyrillic deletes a profile with a PIN', async () => {
  const { signedIn } = await openHousehold()
  const ask = await signedIn('olga@orvan.test', 'пароль12')
  const { id } = (await ask('POST', '/profiles', { name: 'Гость', color: '#6c8cff', pin: '1234' })).body
  // Turns each UTF-8 byte into one character, the way a header carries it: six Cyrillic letters of
  // two bytes and two digits make 14 characters.
  const header = Buffer.from('пароль12').toString('latin1')
  expect((await ask('DELETE', `/profiles/${id}`)).body.code).toBe('pin_required')
  expect((await ask('DELETE', `/profiles/${id}`, undefined, { 'X-Orvan-Password': header })).status).toBe(204)
})

test('changes that would leave the account in a bad state are refused', async () => {
  const { daniel, signedIn } = await openHousehold()
  const [family, olga] = [await daniel(), await signedIn('olga@orvan.test', 'пароль12')]
  const [own, katya, mia] = (await family('GET', '/profiles')).body.items
  const [only] = (await olga('GET', '/profiles')).body.items
  await family('POST', `/profiles/${own.id}/select`, {})
  const kid = { name: 'Kid', color: '#6c8cff', kids: true, rating_cap: '6+' }

  expect((await family('PATCH', `/profiles/${katya.id}`, { name: 'Kate' })).body.code).toBe('pin_required')
  // The PIN is right, so the refusal comes from losing the only grown-up's PIN, not from the
  // proof.
  const unguarded = { clear_pin: true, current_pin: '2468' }
  expect((await family('PATCH', `/profiles/${katya.id}`, unguarded)).body.code).toBe('no_guardian_pin')
  expect((await olga('POST', '/profiles', kid)).body.code).toBe('no_guardian_pin')
  expect((await olga('DELETE', `/profiles/${only.id}`)).body.code).toBe('last_profile')
  const nameless = await family('POST', '/profiles', { ...kid, name: ' ', rating_cap: undefined })
  expect(nameless.body.fields.map(({ field }: { field: string }) => field)).toEqual(['/name', '/rating_cap'])

  await family('POST', `/profiles/${mia.id}/select`, {})
  expect((await family('POST', '/profiles', kid)).body.code).toBe('kids_restricted')
  expect((await family('PATCH', `/profiles/${mia.id}`, { sub_style: { size: 2 } })).body.sub_style).toEqual({ size: 2 })
})
