import type { ItemKind, WatchState } from '../api/records.ts'

/** What the item menu acts on. */
export interface MenuSubject {
  /** Of the item; for a catalogue title that the library lacks, its reference. */
  id: string
  kind: ItemKind
  /** The title of the menu. */
  name: string
  imageRef?: string | undefined
  runtimeS?: number | undefined
  watch?: WatchState | undefined
  episodesWatched?: number | undefined
  episodeCount?: number | undefined
  /** The series of a season or an episode, the album of a track. */
  parentId?: string | undefined
  /** The season of an episode. */
  seasonId?: string | undefined
  seasonNumber?: number | undefined
  /** Episodes of a season. */
  childCount?: number | undefined
  /** Of a season. */
  allWatched?: boolean | undefined
  /** Only for a title that the library lacks. */
  catalogue?: { ref: string; request?: { status: string } | undefined }
}

/** Opens the item menu when handed to `openItemMenu`. */
export interface ItemMenuRequest {
  subject: MenuSubject
  /** Opened from an entry of "Continue watching". */
  continuing?: boolean | undefined
  /** What a public link of the title may let guests watch. */
  scope?: { id: string; name: string }[] | undefined
  /** The menu changed something that the opener shows. */
  onchange?: (() => void) | undefined
  /** The title was put on the watchlist, or taken off it. */
  onlater?: ((on: boolean) => void) | undefined
  /** Opens the opener's own sheet for missing seasons. */
  requestMissing?: (() => void) | undefined
}
