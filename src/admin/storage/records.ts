export type ServerStorageKind = 'transcode_cache' | 'offline' | 'image_cache' | 'database' | 'backups'
export type StorageStatus = 'ok' | 'near_cap' | 'low_space' | 'over_cap' | 'unavailable'

export interface UsageLocation {
  id: string
  kind: ServerStorageKind | 'download_client'
  /** Shown for a kind that has no label. */
  name: string
  used_bytes: number
  total_bytes: number
  free_bytes: number
  /** Recent samples; only their number matters here. */
  growth: unknown[]
  forecast?: { growth_bytes_per_day: number; full_at?: string }
}

export interface LibraryUsage {
  library_id: string
  name: string
  titles: number
  bytes: number
}

export interface StorageUsage {
  locations: UsageLocation[]
  libraries: LibraryUsage[]
}

export interface LargeTitle {
  item_id: string
  title: string
  kind: 'movie' | 'series' | 'album'
  bytes: number
}

export interface LocationBody {
  path: string
  /** Absent: no cap. */
  cap_bytes?: number
}

export interface ServerStorageLocation extends LocationBody {
  kind: ServerStorageKind
  used_bytes: number
  status: StorageStatus
}

export interface Retention {
  /** 0 keeps unused downloads for ever. */
  offline_unused_days: number
}

/** A text that is no number goes as null, for the server to refuse. */
export type RetentionBody = Record<keyof Retention, number | null>

export interface ServerStorageSettings {
  locations: ServerStorageLocation[]
  retention: Retention
}
