import type { VersionOrigin, VersionRole } from '#playback/records.ts'

/** One file of a title that has several. */
export interface VersionEntry {
  item_id: string
  id: string
  role: VersionRole
  label: string
  origin: VersionOrigin
  size_bytes: number
  /** Only `ignored` is shown. */
  state: string
}

export type VersionRuleAction = 'versions_of_main' | 'ignore'

/** Says what the files that match a pattern inside a library's folder are. */
export interface VersionRule {
  id: string
  library_id: string
  pattern: string
  action: VersionRuleAction
  label?: string
  position: number
}

/** Two titles that might be versions of one. */
export interface VersionSuggestion {
  item_a: string
  item_b: string
  /** Only those that are `open` are shown. */
  state: string
}

export interface VersionDecision {
  item_a: string
  item_b: string
  group: boolean
}

export type PreparedVersionPreset = 'lite' | 'phone' | 'tablet'

/** A lighter copy that the server has made, or is to make. */
export interface PreparedVersionJob {
  job_id: string
  item_id: string
  preset: PreparedVersionPreset
  state: 'queued' | 'running' | 'paused' | 'failed' | 'done' | 'cancelled'
  size_bytes?: number
  reason: 'next_up' | 'continue' | 'watchlist' | 'lite' | 'admin'
  last_played_at?: string
}

export interface VersionsSettings {
  enabled: boolean
  /** Without it the server chooses; 0 stops preparation. */
  budget_bytes?: number
  /** The quiet hours, `HH:MM-HH:MM`. */
  window: string
  parallel: number
  allow_software: boolean
  presets: PreparedVersionPreset[]
}

export interface VersionsOverview {
  groups?: VersionEntry[]
  rules: VersionRule[]
  suggestions: VersionSuggestion[]
  jobs: PreparedVersionJob[]
  settings: VersionsSettings
  /** The space in force for prepared copies, set or automatic. */
  budget_bytes: number
  used_bytes: number
  /** Held for copies that are being prepared. */
  reserved_bytes: number
  /** Below 0 when the space is unlimited. */
  free_bytes: number
}
