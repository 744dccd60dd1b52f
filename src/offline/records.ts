import type { ItemKind, PlaybackMarker } from '#core/api/records.ts'
import type { StoredPicture } from '#core/ui/image-actions.ts'

export type DownloadState = 'waiting' | 'downloading' | 'paused' | 'ready' | 'failed'

/** A title kept on this device. */
export interface DownloadRecord {
  key: string
  itemId: string
  state: DownloadState
  bytesDone: number
  /** Of the whole file; 0 while nobody knows it. */
  size: number
  /** The server's preparation of the file, as last seen; `progress` is 0 to 1. */
  job?: { state: 'queued' | 'preparing' | 'ready' | 'failed'; progress: number }
  kind?: ItemKind
  title?: string
  /** The second line: the series of an episode, the artists of a track. */
  subtitle?: string
  durationS?: number
  /** Where watching stopped. */
  positionS?: number
  watched?: boolean
  /** Absent while nobody knows. */
  hasAudio?: boolean
  markers?: PlaybackMarker[]
  subtitles?: StoredSubtitle[]
  poster?: StoredPicture
  /** Of a track; the id is empty when it is not known. */
  album?: { id: string; name: string }
  trackNumber?: number
  discNumber?: number
}

/** A text subtitle kept with a download. */
export interface StoredSubtitle {
  index: number
  codec: string
  format: string
  forced: boolean
  default: boolean
  text: string
  language?: string
  title?: string
}

/** Something watched that the server is still to hear of. */
export type WatchOperation =
  | { kind: 'watched' | 'unwatched'; itemId: string }
  | { kind: 'progress'; itemId: string; sessionId: string; positionS: number; durationS?: number; at?: string }

/** A stored copy while it plays. */
export interface LocalPlayback {
  download: DownloadRecord
  /** An address that a media element plays. */
  url: string
  /** By the index of the track. */
  subtitleUrls: ReadonlyMap<number, string>
  /** Frees the addresses; a copy that has to go is deleted after the last release. */
  release(): void
}

/** Keeps the next episodes of a series on this device. */
export interface OfflineRule {
  series_id: string
  series_name: string
  /** A number of episodes as text, `season` or `all`. */
  keep: string
  preset: string
  wifi_only: boolean
  delete_watched: boolean
  /** The download limit stops the rule. */
  blocked: boolean
}
