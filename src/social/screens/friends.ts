/*
 * Reads the two sources of the friends screen together and drops repeated rows, whose keys would
 * otherwise collide when drawn.
 */
import { socialApi } from '../api.ts'
import type { FriendActivity } from '../records.ts'
import { withoutRepeats } from '../rules.ts'

export const recentKey = ({ friend, item, watched_at }: FriendActivity['recent'][number]): string =>
  `${friend.profile_id}:${item.id}:${watched_at}`

/** All that the friends screen shows, or nothing. */
export async function readFriends() {
  // If either request fails the whole read rejects, so a half-filled result is never returned.
  const [{ watching, recent }, { lists }] = await Promise.all([socialApi().friends(), socialApi().friendLists()])
  return {
    watching: withoutRepeats(watching, ({ friend }) => friend.profile_id),
    recent: withoutRepeats(recent, recentKey),
    lists: withoutRepeats(lists, ({ id }) => id),
  }
}
