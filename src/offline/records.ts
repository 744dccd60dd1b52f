import type { ItemKind } from '#core/api/records.ts'
import type { DownloadRecord } from '#core/platform/storage/records.ts'

export type { DownloadProgress } from '#core/platform/storage/contract.ts'
export type { DownloadReason, DownloadRecord, DownloadState, StoredSubtitle } from '#core/platform/storage/records.ts'

/** What a screen knows of a title that it offers for download. */
export interface DownloadCard {
  id: string
  name: string
  kind: ItemKind
  subtitle?: string
  imageRef?: string
  runtimeS?: number
}

/** The server's preparation of a file. */
export interface OfflineJob {
  /** `preparing`, `ready` or `failed`; anything else waits in the server's queue. */
  state: string
  /** From 0 to 1. */
  progress: number
  size_bytes?: number
  sha256?: string
  /** Relative to the server's base. */
  file_url?: string
  spec: { preset: string }
}

/** A download that the server holds for a device. */
export interface OfflineDownload {
  item_id: string
  job?: OfflineJob
}

export interface PresetOffer {
  preset: { id: string }
  /** It can be prepared for the device, and fits into its free space. */
  offered: boolean
  size_bytes: number
  audio_converted?: boolean
  /** The file as it is stored on the server. */
  copy?: boolean
}

export interface OfflinePresets {
  presets: PresetOffer[]
  default_preset: string
  /** The run time that the sizes are for. */
  duration_s: number
}

/** Something watched that the server is still to hear of. */
export type WatchOperation =
  | { kind: 'watched' | 'unwatched'; itemId: string; at?: string }
  | { kind: 'progress'; itemId: string; sessionId: string; positionS: number; durationS?: number; at?: string }

export interface OfflineSyncRequest {
  sent_at: string
  ops: {
    id: string
    kind: WatchOperation['kind']
    item_id: string
    at: string
    session_id?: string
    position_s?: number
    duration_s?: number
  }[]
  /** The items that are ready on this device. */
  inventory?: string[]
}

export interface OfflineSyncResponse {
  /** One for each operation that the server took, with what it now knows of the item. */
  results: { id: string; state?: { item_id: string; watched: boolean; position_s?: number } }[]
  /** Items that this device must no longer keep. */
  removed: string[]
}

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

/** What the user chooses of a rule. */
export interface RuleSettings {
  /** A number of episodes as text, `season` or `all`. */
  keep: string
  preset: string
  wifi_only: boolean
  delete_watched: boolean
}

/** Keeps the next episodes of a series on a device. */
export interface OfflineRule extends RuleSettings {
  series_id: string
  series_name: string
  /** The download limit stops the rule. */
  blocked: boolean
}

/** How many records of a folder came to each end. */
export interface ImportSummary {
  imported: number
  already: number
  skipped: number
  failed: number
}
