export type LimitField =
  | 'file_downloads_per_account'
  | 'file_downloads_per_server'
  | 'file_download_rate_mbps'
  | 'streams_per_account'
  | 'streams_per_server'
  | 'transcode_slots'
  | 'devices_per_account'
  | 'offline_preparations'
  | 'rendvik_memory_mb'
  | 'engine_memory_mb'
  | 'offline_queued_per_account'
  | 'offline_bytes_per_account'

/** The refusals that an administrator may word. */
export type LimitMessageKind = 'streams_per_account' | 'streams_per_server' | 'transcodes' | 'devices_per_account'

export interface LimitsBody {
  values: Record<LimitField, number>
  messages: Partial<Record<LimitMessageKind, { en?: string; ru?: string }>>
}

export interface ServerLimits extends LimitsBody {
  /** The values of the server's configuration. */
  defaults: Record<LimitField, number>
  /** Values saved in the console are in force, not the configuration's. */
  saved: boolean
  /** What the server works out by itself while `transcode_slots` is 0. */
  transcode_slots_derived: number
}
