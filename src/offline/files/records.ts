export type FileKind = 'original' | 'preset' | 'on_the_fly'

export interface FileDownloadOptions {
  /** `ready`: a prepared copy exists already. */
  presets: { id: string; size_bytes?: number; ready: boolean }[]
  conversion_presets: string[]
  /** The server converts while a file is fetched. */
  convert: boolean
  versions: { id: string; label?: string; container?: string; size_bytes: number }[]
  original: { container?: string; size_bytes?: number }
  /** Of the files. */
  count: number
}

export interface FileDownloadEntry {
  name: string
  position: number
  /** Absent until the file can be fetched. */
  url?: string
  /** Only `preparing` and `failed` mean something here. */
  state: string
  /** With it the file counts as downloaded. */
  served_to_end_at?: string
  error?: string
}

/** Ordinary files that the server holds out to an account. */
export interface FileDownload {
  id: string
  item_id: string
  kind: FileKind
  preset?: string
  state: 'preparing' | 'ready' | 'done' | 'failed' | 'expired'
  entries: FileDownloadEntry[]
  created_at: string
}

/** One request for a file. */
export interface FileDownloadEvent {
  id: string
  at: string
  ip: string
  user_agent?: string
  range_start: number
  bytes: number
  outcome: 'started' | 'served' | 'interrupted' | 'revoked' | 'refused' | 'no_content' | 'unavailable'
}

export interface FileRequest {
  item_id: string
  kind: FileKind
  preset?: string
  version_id?: string
}

/** Times are ISO 8601; `until` is the first moment that is left out. */
export interface AuditQuery {
  account_id?: string
  title?: string
  kind?: string
  since?: string
  until?: string
}
