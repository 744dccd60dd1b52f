import type { ProductId } from '../products.ts'

export type UpdateMode = 'off' | 'notify' | 'auto'
export type UpdateChannel = 'stable' | 'beta'
export type UpdateChange = 'patch' | 'minor' | 'major'
export type UpdateRunKind = 'apply' | 'rollback' | 'self_update'
export type UpdateTrigger = 'manual' | 'auto'
export type UpdateDownloadCause = 'registry_unavailable' | 'not_found' | 'verification_failed' | 'download_failed'

export type UpdateRunState =
  | 'planned'
  | 'verifying'
  | 'waiting_idle'
  | 'draining'
  | 'backing_up'
  | 'pulling'
  | 'recreating'
  | 'health_gate'
  | 'handover'
  | 'done'
  | 'rolling_back'
  | 'failed'
  | 'canceled'
  | 'rolled_back'
  | 'rollback_failed'

/** The update service as the server sees it. */
export interface UpdaterStatus {
  configured: boolean
  reachable: boolean
  feed_configured: boolean
  image_pins_disabled: boolean
}

export interface UpdateCheck {
  at: string
  error?: string
  /** The feed did not pass verification. */
  refused: boolean
}

export interface UpdateStep {
  service: ProductId
  from_version: string
  to_version: string
}

export interface UpdateDownload {
  cause: UpdateDownloadCause
  /** Made so far. */
  attempt: number
  limit: number
  next_at?: string
  retrying: boolean
}

export interface UpdateRun {
  id: string
  kind: UpdateRunKind
  trigger: UpdateTrigger
  target: string
  services: ProductId[]
  steps: UpdateStep[]
  state: UpdateRunState
  download?: UpdateDownload
  reason?: string
  /** Since when new playback has been held. */
  drain_since?: string
  waiting?: string
  /** It has waited longer than its drain limit. */
  admin_asked: boolean
  /** The administrator chose to go on without waiting. */
  proceed: boolean
  /** The previous container of the update service could not be removed. */
  cleanup_blocked: boolean
  finished_at?: string
  updated_at: string
}

export interface UpdateCompanion {
  service: ProductId
  from: string
  to: string
}

export interface UpdateBlock {
  /** A newer server may know more rules than `updateBlockRules`. */
  rule: string
  detail?: string
}

export interface UpdateLastResult {
  kind: UpdateRunKind
  state: UpdateRunState
  at: string
}

export interface ServiceUpdate {
  service: ProductId
  mode: UpdateMode
  /** Empty when it cannot be told. */
  current: string
  /** The newest version; absent when up to date. */
  available?: string
  /** The version that the next update would install. */
  target?: string
  compatible: boolean
  change?: UpdateChange
  breaking: boolean
  compat_reason?: string
  companions?: UpdateCompanion[]
  /** The releases that the update goes through. */
  path?: string[]
  blocked?: UpdateBlock
  last_result?: UpdateLastResult
  can_apply: boolean
  can_rollback: boolean
}

export interface KnownBadVersion {
  version: string
  reason: string
}

export interface CompatMatrixEntry {
  service: ProductId
  min: string
  max: string
  recommended: string
  known_bad?: KnownBadVersion[]
}

/** The versions that were tested with the running release. */
export interface CompatMatrix {
  orvan: string
  services: CompatMatrixEntry[]
}

export interface UpdateSettings {
  channel: UpdateChannel
  modes: Partial<Record<ProductId, UpdateMode>>
  /** `HH:MM` in the server's time zone; an end before the start spans midnight. */
  window: { start: string; end: string }
  drain_minutes?: number
}

export interface UpdatesStatus {
  updater: UpdaterStatus
  last_check?: UpdateCheck
  current_run?: UpdateRun
  services: ServiceUpdate[]
  history: UpdateRun[]
  matrix: CompatMatrix
  /** Absent until the update service has reported them. */
  settings?: UpdateSettings
  time_zone: string
}
