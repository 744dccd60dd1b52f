import type { LeavingSoonEntry } from '#library/records.ts'

/** The companions of the server that fetch and remove titles. */
export type AutomationApp = 'radarr' | 'sonarr' | 'lidarr' | 'request_service' | 'download_client'

/** Why somebody would miss a title. */
export type PersonReason = 'in_progress' | 'watchlist' | 'favourite' | 'offline'

export type CleanupFlag = PersonReason | 'recent' | 'requested' | 'keep' | 'scheduled'

/** Names what the library cleanup acts on: a title, some of its seasons, or single episodes or tracks. */
export interface CleanupRequestItem {
  item_id: string
  seasons?: number[]
  leaves?: string[]
}

export interface CleanupTargets {
  items: CleanupRequestItem[]
  /** Protected titles too. */
  override: boolean
}

export interface CleanupApplyBody extends CleanupTargets {
  action: 'delete' | 'replace'
  confirm: true
  dry_run: boolean
}

/** What deleting titles would take away, and from whom. */
export interface CleanupPreview {
  items: {
    item_id: string
    title: string
    seasons?: number[]
    /** Why the title matters to somebody. */
    flags: CleanupFlag[]
    bytes: number
    automation_connected: boolean
    /** Episodes or tracks that go. */
    leaf_count?: number
    /** Further ones in the same files, which go with them. */
    shared_count?: number
  }[]
  people: { name: string; reasons: PersonReason[] }[]
  /** Titles that are protected while the override is off. */
  blocked: string[]
  automation: Record<AutomationApp, boolean>
  expected_bytes: number
}

export interface CleanupScheduleEntry extends LeavingSoonEntry {
  bytes: number
  /** How many people were told. */
  people: number
  rule_id?: string
  seasons?: number[]
}
