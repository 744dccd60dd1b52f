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
