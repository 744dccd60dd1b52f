import { expect, test } from 'vitest'
import { deferred } from '../testing/deferred.ts'
import { type Profile, type ProfileList, profileState } from './profiles.svelte.ts'
import { type Account, session } from './session.svelte.ts'

const listWith = (id: string): ProfileList => ({ items: [{ id, selected: true } as Profile], max: 5 })

test.each([
  ['a newer one', () => profileState.take(async () => listWith('new')), 'new'],
  ['another sign-in', () => session.signedIn({ id: 'olga', session_id: 'two' } as Account), undefined],
])('an answer that %s has overtaken does not bring back the profile it tells of', async (_, overtake, chosen) => {
  session.signedIn({ id: 'anna', session_id: 'one' } as Account)
  profileState.clear()
  const answer = deferred<ProfileList>()
  const older = profileState.take(() => answer.promise)
  await overtake()
  answer.resolve(listWith('old'))
  await older
  expect(profileState.current?.id).toBe(chosen)
})
