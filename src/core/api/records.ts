/** An image of the server. `placeholder` is a BlurHash, painted while the image loads. */
export interface ImageRecord {
  ref: string
  placeholder?: string
}

/** The envelope of every list that comes in pages; the last page has no cursor. */
export interface CursorPage<T> {
  items: T[]
  next_cursor?: string
}

export type ItemKind = 'film' | 'series' | 'season' | 'episode' | 'album' | 'track' | 'artist' | 'collection'

/** How far this profile is in a film or an episode; `watched` counts whatever the position. */
export interface WatchState {
  position_s?: number
  duration_s?: number
  watched?: boolean
}

export interface PlaybackMarker {
  kind: 'intro' | 'recap' | 'credits'
  start_s: number
  end_s: number
}

/** What a native shell holds instead of a cookie. */
export interface BearerTokens {
  access_token: string
  refresh_token: string
  expires_in_s: number
  /** Carried by image addresses as the query parameter `g`. */
  image_grant: string
}
