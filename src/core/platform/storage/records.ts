import type { ItemKind, PlaybackMarker } from '../../api/records.ts'
import type { HashState } from './sha256.ts'

/** The one storage location of a plain browser. */
export const BROWSER_LOCATION = 'browser'

export type DownloadState = 'waiting' | 'downloading' | 'paused' | 'ready' | 'failed'

/** Why a download is paused (the first four) or failed. */
export type DownloadReason = 'network' | 'user' | 'no_space' | 'wifi' | 'integrity' | 'gone' | 'evicted'

export type Backend = 'opfs' | 'idb' | 'cache' | 'fs'

/** A title kept on this device, for one profile of one server. Times are milliseconds, sizes bytes. */
export interface DownloadRecord {
  key: string
  itemId: string
  profileId: string
  /** Empty while it is not known. */
  serverId: string
  state: DownloadState
  reason?: DownloadReason
  /** The server's preparation of the file, as last seen; `progress` is 0 to 1. */
  job?: { state: 'queued' | 'preparing' | 'ready' | 'failed'; progress: number }
  createdAt: number
  updatedAt: number
  /** By the user, while some tab plays it: only the store still sees it, and takes it away after that. */
  deleted?: true

  /** The server knows of it; false for an import until it was told. */
  registered: boolean
  localReason?: 'may_not_download' | 'not_found' | 'no_server'
  imported?: boolean
  /** What `shellLink` held when the server heard of it. */
  seenAs?: string

  location: string
  backend: Backend
  /** The name of its parts, which stays when the key changes. */
  file: string
  /** Of the whole file; 0 while nobody knows it. */
  size: number
  /** Of the title's own file in the library, which may be kept as it is. */
  originalSize?: number
  /** Empty while nobody knows it. */
  sha256: string
  /** The server's own name for this state of the file, where that is not its digest. */
  etag?: string
  contentType: string
  partSize: number
  parts: number
  bytesDone: number
  /** The hasher after `bytesDone` bytes, so that a transfer goes on without reading them again. */
  hash?: HashState

  kind?: ItemKind
  title?: string
  /** The second line: the series of an episode, the artists of a track. */
  subtitle?: string
  preset?: string
  /** 0 while nobody knows it. */
  durationS: number
  year?: number
  rating?: string
  poster?: { type: string; data: ArrayBuffer }
  seriesId?: string
  seriesName?: string
  season?: number
  episode?: number
  artist?: string
  /** Of a track; the id is empty when it is not known. */
  album?: { id: string; name: string }
  trackNumber?: number
  discNumber?: number

  /** The server has taken the word that it is whole; until then it may refuse others. */
  told?: true

  /** Absent while nobody knows. */
  hasAudio?: boolean
  markers: PlaybackMarker[]
  subtitles: StoredSubtitle[]
  /** Where watching stopped. */
  positionS?: number
  watched?: boolean
  /** The server's last word on these two: when it says something else, another device has gone on. */
  heard?: string
}

/** A text subtitle kept with a download. */
export interface StoredSubtitle {
  index: number
  codec: string
  /** `vtt`, `srt` or `ass`. */
  format: string
  forced: boolean
  default: boolean
  text: string
  language?: string
  title?: string
}

/** Something watched that the server is still to hear of. */
export interface OutboxOp {
  id: string
  /** The order of sending. */
  seq: number
  kind: 'progress' | 'watched' | 'unwatched'
  profileId: string
  itemId: string
  /** When it happened, in ISO 8601. */
  at: string
  sessionId?: string
  positionS?: number
  durationS?: number
}

export const downloadKey = (profileId: string, itemId: string, serverId = ''): string =>
  serverId ? `${profileId}/${serverId}/${itemId}` : `${profileId}/${itemId}`

/** A name for a copy that replaces another, whose parts stay until the new ones are checked. */
export const nextFileName = (key: string, old: string): string => `${key}#${Number(/#(\d+)$/.exec(old)?.[1] ?? 0) + 1}`

/** Records of the first schema lack these fields. */
export const withDownloadDefaults = (record: DownloadRecord): DownloadRecord => ({
  ...record,
  serverId: record.serverId ?? '',
  location: record.location ?? BROWSER_LOCATION,
  file: record.file ?? record.key,
  registered: record.registered ?? true,
})

export const isPausedByUser = ({ state, reason }: DownloadRecord): boolean => state === 'paused' && reason === 'user'
