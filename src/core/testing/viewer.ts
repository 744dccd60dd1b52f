import { type Profile, profileState } from '../app/profiles.svelte.ts'
import { type Account, session } from '../app/session.svelte.ts'

/** Has somebody watch, as the server would confirm it: a grown-up member, unless told otherwise. */
export function watchAs(account: Partial<Account> = {}, profile: Partial<Profile> = {}): void {
  session.signedIn({ id: 'a', session_id: 's', role: 'member', ...account } as Account)
  const chosen: Profile = {
    id: 'p',
    name: 'Anna',
    color: '#fff',
    kids: false,
    has_pin: false,
    selected: true,
    ...profile,
  }
  profileState.set({ items: [chosen], max: 5 })
}
