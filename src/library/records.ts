import type { CursorPage, ImageRecord, ItemKind, WatchState } from '#core/api/records.ts'
import type { CatalogueCard, ItemRequest } from '#discover/records.ts'

export type LibraryKind = 'movies' | 'series' | 'music'

export interface Library {
  id: string
  /** May be empty. */
  name: string
  kind: LibraryKind
}

/** A stretch of a title that was played, and where. */
export interface WatchThreadSpan {
  from_s: number
  to_s: number
  device: string
}

export interface ArtistCredit {
  id?: string
  name: string
}

export interface CastMember {
  name: string
  role?: string
  photo?: ImageRecord
}

export interface AudioTrack {
  language?: string
  title?: string
  codec?: string
  channels?: number
}

export interface SubtitleTrack {
  language?: string
  title?: string
  forced?: boolean
  hearing_impaired?: boolean
}

export interface MediaFile {
  container?: string
  video_codec?: string
  /** Absent counts as `sdr`. */
  video_range?: 'sdr' | 'hdr10' | 'hdr10_plus' | 'hlg' | 'dolby_vision'
  width?: number
  height?: number
  frame_rate?: number
  bit_depth?: number
  bitrate_per_s?: number
  size_bytes?: number
  versions?: number
}

/** An item as lists carry it. */
export interface LibraryItem {
  id: string
  kind: ItemKind
  name: string
  year?: number
  end_year?: number
  image?: ImageRecord
  backdrop?: ImageRecord
  overview?: string
  runtime_s?: number
  watch?: WatchState

  episodes_watched?: number
  episode_count?: number
  /** Tracks of an album, albums of an artist, titles of a collection. */
  child_count?: number
  has_new?: boolean
  uhd?: boolean
  lossless?: boolean

  artists?: ArtistCredit[]
  album_id?: string
  album_name?: string
  disc_number?: number
  track_number?: number

  series_id?: string
  series_name?: string
  season_id?: string
  /** 0 or absent: the specials. */
  season_number?: number
  episode_number?: number

  /** Only on placeholders: titles that were requested and have not arrived. */
  request?: ItemRequest
  catalog_ref?: string
  request_poster?: ImageRecord
}

/** What `/items/{item_id}` adds to the item. Films and series always carry the lists. */
export interface LibraryItemDetail extends LibraryItem {
  season_count?: number
  genres?: string[]
  score?: number
  /** An age, or a ready label. */
  age_rating?: number | string
  original_title?: string
  tagline?: string
  logo?: ImageRecord
  cast?: CastMember[]
  directors?: { name: string }[]
  studios?: string[]
  next_episode_id?: string
  thread?: WatchThreadSpan[]
  audio_tracks?: AudioTrack[]
  subtitle_tracks?: SubtitleTrack[]
  file?: MediaFile
}

export type LibraryView = 'titles' | 'albums' | 'artists'
export type LibrarySort = 'name' | 'added' | 'year' | 'score' | 'runtime' | 'updated' | 'artist'
export type SortOrder = 'asc' | 'desc'
export type LibraryFilter = '4k' | 'hdr' | 'has_new' | 'airing' | 'lossless' | 'requested' | 'unwatched'

export interface LetterCount {
  /** `A` to `Z`, or `#`. */
  letter: string
  count: number
}

export interface LibraryItemsPage extends CursorPage<LibraryItem> {
  total: number
  /** How many of them are placeholders. */
  requested_count?: number
  facets?: { genres: string[]; years: number[] }
  letters?: LetterCount[]
}

export interface Collection {
  name: string
  overview?: string
  backdrop?: ImageRecord
  items: LibraryItem[]
}

/** Where the profile stopped watching a title. */
export interface ResumeRecord {
  position_s: number
  duration_s: number
  last_device?: string
  updated_at: string
  thread: WatchThreadSpan[]
}

export interface HomeEntry {
  item: LibraryItem
  resume?: ResumeRecord
  friend?: { profile_id: string; name: string; color: string }
  /** The watched title this one is recommended from. */
  because?: { item_id: string; name: string }
  watching_now?: boolean
  /** The next episode to watch, not a resume point. */
  next?: boolean
}

export interface HomeRow extends CursorPage<HomeEntry> {
  id: string
  kind: string
  /** Names a row whose kind has no label of its own. */
  title_key?: string
}

export interface HomeLayoutRow {
  id: string
  hidden: boolean
  kind: string
  title_key?: string
}

export interface HomeLayout {
  rows: HomeLayoutRow[]
  customized: boolean
}

/** The kinds of title the library cleanup knows. */
export type CleanupTitleKind = 'movie' | 'series' | 'album'

export interface LeavingSoonEntry {
  item_id: string
  kind: CleanupTitleKind
  title: string
  delete_at: string
}

export interface SearchHit {
  /** `person` and `genre` are drawn as chips. */
  type: string
  name?: string
  count?: number
  /** `discovery` marks a hit of the public catalogue. */
  source: string
  item?: LibraryItem
  discovery?: CatalogueCard
}

export interface SearchPage extends CursorPage<SearchHit> {
  total: number
}

export interface SearchChip {
  kind: string
  name: string
}

export interface RecentSearch {
  id: string
  q: string
  at: string
}
