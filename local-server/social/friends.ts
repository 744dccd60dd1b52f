/*
 * Works out who a person's friends are, what those friends are watching or have watched, and what
 * they recommend. friendsOf decides the circle and the other two build on it. Activity is computed
 * anew for each call from the friends' viewer records, while the inbox is made up on the first
 * call and then kept on the person's own record.
 */
import type { FriendActivity, FriendProfile } from '#social/records.ts'
import type { ProfileState } from '../accounts/state.ts'
import type { Household } from '../household.ts'
import { iso } from '../household.ts'
import { type Library, mayOpen, type Person } from '../library/library.ts'

export const friendView = ({ id, name, color }: ProfileState): FriendProfile => ({ profile_id: id, name, color })

export type Friends = ReturnType<typeof createFriends>

/** Friends are the grown-ups of the other accounts. */
export function createFriends({ accounts, now }: Household, library: Library) {
  // A child gets no friends, and no child is listed as one. Someone without a chosen profile
  // counts as a grown-up. Profiles are friends one by one, so an account with two grown-ups gives
  // two.
  function friendsOf({ account, profile }: Person): Required<Person>[] {
    if (profile?.kids) return []
    return [...accounts.values()]
      .filter((other) => other !== account && !other.suspended)
      .flatMap((other) => other.profiles.map((each) => ({ account: other, profile: each })))
      .filter((friend) => !friend.profile.kids)
  }

  return {
    friendsOf,

    /** What friends are watching and have watched, as far as they show it. */
    activity(person: Person, limit: number): FriendActivity {
      const watching: FriendActivity['watching'] = []
      const recent: FriendActivity['recent'] = []
      for (const friend of friendsOf(person)) {
        const { hide_activity, hide_history, hide_presence } = friend.profile.privacy
        const { playing, seen, private: hidden } = library.viewer(friend)
        // The title is left out if the friend hid it, the library lacks it or the person may not
        // open it. The view is made for the person who asks, not for the friend.
        const item = (id: string) => {
          const entry = hidden.has(id) ? undefined : library.find(id)
          return entry && mayOpen(person, entry) ? library.view(person, entry) : undefined
        }
        const current = playing && now() < (playing.until ?? Number.POSITIVE_INFINITY) && item(playing.item_id)
        if (playing && current && !hide_activity && !hide_presence) {
          watching.push({ friend: friendView(friend.profile), item: current, position_s: playing.position_s })
        }
        // hide_activity closes both lists, hide_presence just the current one and hide_history
        // just the past one.
        if (hide_activity || hide_history) continue
        const watched = [...seen]
          .filter(([, { watched, private: secret }]) => watched && !secret)
          .sort(([, a], [, b]) => b.at - a.at)
        // An evening of episodes must not crowd the films out.
        const latest = (kind: string, count: number) =>
          watched.filter(([id]) => library.find(id)?.item.kind === kind).slice(0, count)
        // latest counts before item checks, so a friend adds at most four entries, and a title the
        // person may not open is not replaced by the next one.
        for (const [id, { at }] of [...latest('episode', 1), ...latest('film', 3)]) {
          const own = item(id)
          if (own) recent.push({ friend: friendView(friend.profile), item: own, watched_at: iso(at) })
        }
      }
      recent.sort((a, b) => (a.watched_at < b.watched_at ? 1 : -1))
      return { watching: watching.slice(0, limit), recent: recent.slice(0, limit) }
    },

    /** What friends recommended; there is something from the start. */
    inbox(person: Person) {
      const viewer = library.viewer(person)
      // An empty list is kept too, since an empty array is not falsy.
      if (!viewer.inbox) {
        const friends = friendsOf(person)
        const notes = [
          'You will cry on the train.',
          undefined,
          'Посмотри обязательно, особенно начало.',
          undefined,
          'Made me think of you.',
        ]
        const titles = library.listTitles().filter((entry) => mayOpen(person, entry) && !viewer.seen.has(entry.item.id))
        viewer.inbox = friends.slice(0, 6).map(({ profile }, i) => {
          const note = notes[i % notes.length]
          // The steps spread the picks over the list: with 100 titles the first three friends get
          // indexes 17, 78 and 39. Without titles the index is NaN, so entry is undefined and
          // item_id stays empty.
          const entry = titles[(i * 61 + 17) % titles.length]
          return {
            id: `recommendation-${i + 1}`,
            item_id: entry?.item.id ?? '',
            from: profile,
            at: Date.now() - (i + 1) * 2.3 * 86_400_000,
            ...(note && { note }),
          }
        })
      }
      return viewer.inbox
    },
  }
}
