export interface GuestSettings {
  /** Guests may watch through public links at all. */
  enabled: boolean
  members_may_share: boolean
  max_lifetime_days: 1 | 7 | 30
  /** 0 leaves it to the server's stream limit. */
  max_streams: number
  transcode_slots: 0 | 1
}

/** A public link that guests can watch through, whoever made it. */
export interface WatchableLink {
  id: string
  /** Absent when it cannot be shown. */
  title?: string
  creator: string
  plays: number
  expires_at: string
}
