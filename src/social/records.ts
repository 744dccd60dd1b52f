import type { CursorPage } from '#core/api/records.ts'
import type { LibraryItem } from '#library/records.ts'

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

/** A device on which a guest has opened a link. */
export interface GuestDevice {
  id: string
  name?: string
  last_seen_at: string
}

/** An address that shows a title or a list to people without an account. */
export interface PublicLink {
  id: string
  kind: 'title' | 'list'
  /** The title, the season or episode that may be watched, or the list. */
  ref: string
  /** Absent when the server can no longer tell it; the address goes on working. */
  token?: string
  expires_at: string
  /** Guests may watch. */
  watch?: boolean
  pin_set?: boolean
  /** After too many wrong tries nobody can enter it. */
  pin_locked?: boolean
  /** From the time when four digits were enough. */
  pin_short?: boolean
  devices?: GuestDevice[]
}

/** What an account may do with links that guests can watch through. */
export interface GuestPolicy {
  allowed: boolean
  max_lifetime_days: number
}

export interface PublicLinkCreate {
  kind: PublicLink['kind']
  ref: string
  expires_in_days: number
  watch?: true
  max_devices?: number
  pin?: string
  save_as_file?: boolean
}
