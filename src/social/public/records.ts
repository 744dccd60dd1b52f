import type { ItemKind } from '#core/api/records.ts'
import type { CatalogueVideo } from '#discover/records.ts'

/** A title as people without an account see it. */
export interface PublicItem {
  name: string
  kind: ItemKind
  /** A path of the server that needs no sign-in. */
  poster?: string
  age_rating?: number
  runtime_s?: number
  score?: number
  tagline?: string
  overview?: string
  genres?: string[]
  trailer?: CatalogueVideo
  year?: number
  end_year?: number
}

export interface GuestWatchItem {
  /** Names it in the calls of this link. */
  key: string
  name?: string
  season?: number
  episode?: number
}

export interface GuestWatchOffer {
  items: GuestWatchItem[]
  pin_required: boolean
  save_as_file: boolean
}

export interface PublicPageData {
  /** Anything but `list` is a single title. */
  kind: string
  /** Of a list. */
  title?: string
  items: PublicItem[]
  expires_at: string
  /** Present when guests may watch. */
  watch?: GuestWatchOffer
}

/** Each one takes a viewer's place on its link. */
export interface GuestSession {
  key: string
}

export interface GuestFile {
  url: string
  /** To save it under. */
  name: string
}
