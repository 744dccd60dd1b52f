import type { CursorPage, ImageRecord } from '#core/api/records.ts'

/** The first six are the way of a request to the library; the other two end it on the way. */
export type RequestState =
  'requested' | 'approved' | 'searching' | 'downloading' | 'importing' | 'available' | 'declined' | 'failed'

export type RequestKind = 'film' | 'series' | 'album'

/** What the server saw of a request's progress. */
export interface RequestObservation {
  /** Why nothing moves. */
  wait?: string
  last_search_at?: string
  backend?: string
  warning?: string
}

interface RequestProgress {
  /** 0 to 1, while downloading or importing. */
  progress?: number
  eta?: string
  /** A failure code, an expired wait, or what the approver wrote. */
  reason?: string
  observation?: RequestObservation
}

/** The request that a library item or a catalogue title carries. */
export interface ItemRequest extends RequestProgress {
  status: RequestState
  id?: string
}

/** A request as `/requests` and the hub message `request.update` carry it. */
export interface MediaRequest extends RequestProgress {
  id: string
  ref: string
  kind: RequestKind
  title: string
  year?: number
  poster?: ImageRecord
  /** Absent or empty: the whole series. */
  seasons?: number[]
  uhd: boolean
  state: RequestState
  requester: { name: string; profile_id: string }
  can_decide: boolean
  can_retry: boolean
  can_cancel: boolean
}

export interface RequestQuota {
  limit: number
  used: number
  resets_at?: string
}

export interface RequestAccessRule {
  /** `none`: may not be requested; `approval`: waits for an approver; otherwise approved by itself. */
  mode: string
  quota?: RequestQuota
}

/** What the current profile may request. */
export interface RequestAccess {
  films: RequestAccessRule
  series: RequestAccessRule
  music: RequestAccessRule
  /** Applies in addition when the 4K version is asked for. */
  uhd: RequestAccessRule
  available: Record<RequestKind, boolean>
  uhd_available?: { film: boolean; series: boolean }
  manage: boolean
}

export interface RequestCounts {
  visible: boolean
  active: number
  approvals: number
}

export interface RequestCreateBody {
  ref: string
  /** Ascending; only when a series is requested for chosen seasons. */
  seasons?: number[]
  uhd: boolean
}

export type CatalogueKind = 'film' | 'series'

export type BrowseAxis = 'genre' | 'year' | 'studio'

interface CatalogueEntryState {
  in_library?: { item_id: string }
  request?: ItemRequest
}

/** A film or series as every list of the catalogue carries it. */
export interface CatalogueCard extends CatalogueEntryState {
  ref: string
  kind: CatalogueKind
  name: string
  year?: number
  score?: number
  poster?: ImageRecord
}

export interface CatalogueAlbum extends CatalogueEntryState {
  ref: string
  name: string
  artist: string
  year?: number
}

export interface CatalogueCast {
  name: string
  person?: string
  character?: string
  photo?: ImageRecord
}

export interface CatalogueCrew {
  job: string
  name: string
  person?: string
}

export interface CatalogueVideo {
  key: string
  name: string
  type: string
}

export interface CatalogueTitle extends CatalogueEntryState {
  ref: string
  kind: CatalogueKind
  name: string
  original_name?: string
  year?: number
  end_year?: number
  overview?: string
  tagline?: string
  score?: number
  runtime_minutes?: number
  season_count?: number
  age_label?: string
  genres?: string[]
  genre_links?: { id: string; name: string }[]
  poster?: ImageRecord
  backdrop?: ImageRecord
  cast?: CatalogueCast[]
  crew?: CatalogueCrew[]
  studios?: { ref: string; name: string }[]
  videos?: CatalogueVideo[]
  similar?: CatalogueCard[]
  /** Seasons that the library lacks. */
  missing_seasons?: number[]
  season_requests?: Record<string, ItemRequest>
}

export interface CatalogueRow<T> {
  id: string
  items: T[]
}

export interface CatalogueHome<T> {
  rows: CatalogueRow<T>[]
  /** Films and series only: false without a catalogue source. */
  available?: boolean
  because?: { seed: { item_id: string; name: string }; items: CatalogueCard[] }[]
}

export interface CataloguePage<T> extends CursorPage<T> {
  total?: number
}

export interface BrowsePage extends CursorPage<CatalogueCard> {
  label: string
  kinds: CatalogueKind[]
}

export interface CatalogueGenre {
  id: string
  name: string
  kinds: CatalogueKind[]
}

export interface CatalogueStudio {
  logo?: ImageRecord
  name: string
  description?: string
}

export interface PersonCredit {
  title: CatalogueCard
  role?: string
}

export interface CataloguePerson {
  ref: string
  name: string
  photo?: ImageRecord
  biography?: string
  department?: string
  birthday?: string
  deathday?: string
  place?: string
  credits: PersonCredit[]
  next_cursor?: string
}
