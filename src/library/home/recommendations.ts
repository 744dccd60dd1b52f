import { socialApi } from '#social/api.ts'

const MOST_PAGES = 10

/** Looks for a friend's recommendation in the inbox, which alone knows its id, and dismisses it. */
export async function dismissRecommendation(itemId: string, friendId: string): Promise<void> {
  const social = socialApi()
  let cursor: string | undefined
  for (let page = 0; page < MOST_PAGES; page++) {
    const { items, next_cursor } = await social.inbox(cursor)
    const found = items.find(({ item, from }) => item.id === itemId && from.profile_id === friendId)
    if (found) return void (await social.dismissRecommendation(found.id))
    if (!next_cursor) return
    cursor = next_cursor
  }
}
