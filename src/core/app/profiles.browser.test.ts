/*
 * Checks that profile state belonging to one sign-in does not leak into the next, using the shared
 * session, router and profile store.
 */
import { expect, onTestFinished, test } from 'vitest'
import { deferred } from '../testing/deferred.ts'
import { type Profile, type ProfileList, profileState } from './profiles.svelte.ts'
import { router } from './router.svelte.ts'
import { type Account, session } from './session.svelte.ts'

const listWith = (id: string): ProfileList => ({ items: [{ id, selected: true } as Profile], max: 5 })

test.each([
  ['a newer one', () => profileState.take(async () => listWith('new')), 'new'],
  ['another sign-in', () => session.signedIn({ id: 'olga', session_id: 'two' } as Account), undefined],
])('an answer that %s has overtaken does not bring back the profile it tells of', async (_, overtake, chosen) => {
  session.signedIn({ id: 'anna', session_id: 'one' } as Account)
  profileState.clear()
  // Keeps the older read open until the overtaking is complete. By then the change counter has
  // moved on, so `take` drops the late list.
  const answer = deferred<ProfileList>()
  const older = profileState.take(() => answer.promise)
  await overtake()
  answer.resolve(listWith('old'))
  await older
  expect(profileState.current?.id).toBe(chosen)
})

test.each([
  ['somebody else signs in', 'olga', '/home'],
  ['the same person signs in', 'anna', '/signin'],
])('a film whose sign-in has ended is not started for another: %s', (_, who, path) => {
  const { pathname, search } = location
  onTestFinished(() => {
    router.go(pathname + search, true)
  })
  session.signedIn({ id: 'anna', session_id: 'one' } as Account)
  profileState.set(listWith('anna'))
  session.anonymous()
  // `next` decodes to `/play/dust?t=60`; without its query that is a player address. A new viewer
  // is therefore sent to `/home`, while the same person stays on `/signin`, with the film still as
  // destination.
  router.go('/signin?next=%2Fplay%2Fdust%3Ft%3D60', true)
  session.signedIn({ id: who, session_id: 'two' } as Account)
  expect(router.path).toBe(path)
})
