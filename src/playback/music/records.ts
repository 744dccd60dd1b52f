import type { LibraryItem } from '#library/records.ts'

export type RepeatMode = 'off' | 'all' | 'one'

/** The same track may stand in the queue several times, each under an id of its own. */
export interface QueueEntry {
  id: string
  /** A track. */
  item: LibraryItem
}

/** The music queue of a profile, the same on all of its devices. */
export interface MusicQueue {
  /** In play order: a shuffled queue comes shuffled. */
  entries: QueueEntry[]
  /** The entry that plays or goes on next; absent or empty when there is none. */
  current_id?: string
  position_s: number
  shuffle: boolean
  repeat: RepeatMode
  /** Higher after every change. */
  version: number
  /** The server offers to go on with the current entry on this device. */
  resume_here?: boolean
}

/** What goes into the queue. */
export type QueueSource = { type: 'album' | 'track' | 'artist'; id: string } | { type: 'tracks'; ids: string[] }

export interface QueueReplace {
  source: QueueSource
  shuffle: boolean
  /** The track to start with. */
  start_item_id?: string
  /** Stays as it is when absent. */
  repeat?: RepeatMode
}

export interface QueuePatch {
  current_id?: string
  position_s?: number
  /** Only said while music plays. */
  playing?: true
  shuffle?: boolean
  repeat?: RepeatMode
}

export interface LyricsLine {
  /** Empty for a blank line. */
  text: string
  /** When the line is sung; on every line of synced lyrics, in ascending order. */
  start_s?: number
}

export interface TrackLyrics {
  synced: boolean
  lines: LyricsLine[]
}

export interface MusicPlayOptions {
  shuffle?: boolean
  /** The track to start with, and where in it. */
  startItemId?: string | undefined
  startS?: number
  /** Gets the track ready and waits. */
  paused?: boolean
}

/** What another device of the account plays, to go on with here. */
export interface QueueContinuation {
  itemId: string
  /** That device's queue, or a stretch of it, in order. */
  itemIds: readonly string[]
  /** Of that queue, as that device knows it. */
  version?: number
  sameProfile: boolean
  positionS: number
  paused: boolean
  /** Calls it off: nothing starts any more, and what has started stops. */
  signal?: AbortSignal | undefined
}
