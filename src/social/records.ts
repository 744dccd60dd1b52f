import type { CursorPage, LibraryItem } from '../library/records.ts'

/** Another person of the server, as friends see each other. */
export interface FriendProfile {
  profile_id: string
  name: string
  color: string
}

export interface FriendActivity {
  watching: { friend: FriendProfile; item: LibraryItem; position_s: number }[]
  recent: { friend: FriendProfile; item: LibraryItem; watched_at: string }[]
}

/** Who can see a list: its owner, friends, or anyone with its public link. */
export type ListVisibility = 'private' | 'users' | 'public'

export interface TitleList {
  id: string
  title: string
  visibility: ListVisibility
  item_count: number
  /** Only on another person's list. */
  owner?: { name: string }
}

export interface ListEntry {
  item: LibraryItem
}

export interface TitleListPage {
  list: TitleList
  items: ListEntry[]
}

export interface Recommendation {
  id: string
  item: LibraryItem
  from: FriendProfile
  note?: string
  at: string
}

export type WatchlistPage = CursorPage<ListEntry>
export type RecommendationPage = CursorPage<Recommendation>

export interface RecommendBody {
  item_id: string
  to: string[]
  note?: string
}

/** One change at a time. */
export type ListPatch = { title: string } | { visibility: ListVisibility }
