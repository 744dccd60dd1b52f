import type { CleanupTitleKind, LeavingSoonEntry } from '#library/records.ts'

/** The companions of the server that fetch and remove titles. */
export type AutomationApp = 'radarr' | 'sonarr' | 'lidarr' | 'request_service' | 'download_client'

/** Why somebody would miss a title. */
export type PersonReason = 'in_progress' | 'watchlist' | 'favourite' | 'offline'

export type CleanupFlag = PersonReason | 'recent' | 'requested' | 'keep' | 'scheduled'

export type CleanupViewId =
  | 'watched_by_all'
  | 'not_watched'
  | 'never_watched'
  | 'dropped_early'
  | 'ended_watched'
  | 'seasons_finished'
  | 'multiple_versions'
  | 'largest_per_hour'
  | 'low_rating'

export type CleanupParamName = 'months' | 'days' | 'rating'

export type CleanupParams = Record<CleanupParamName, number>

export type CleanupSortId = 'size' | 'title' | 'last_watched' | 'added' | 'bytes_per_hour'

export interface CleanupQuery extends Partial<CleanupParams> {
  sort: CleanupSortId
  include_protected?: true
}

/** A title that a view matches. */
export interface CleanupCandidate {
  item_id: string
  title: string
  year?: number
  kind: CleanupTitleKind
  bytes: number
  protected: boolean
  flags: CleanupFlag[]
  watchers: { finished: number; in_progress: number; dropped: number }
  last_watched_at?: string
  last_watched_by?: string
  versions: number
  rating?: number
  added_at?: string
  /** While it is scheduled to leave. */
  delete_at?: string
  finished_seasons?: number[]
}

export interface CleanupViewResult {
  items: CleanupCandidate[]
  /** All that match; the list may be shorter. */
  total_count: number
  /** By deleting the matches that are not protected. */
  freed_bytes: number
}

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
  /** Only for `replace`. */
  quality_profile_id?: QualityProfile['id']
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
  automation: Partial<Record<AutomationApp, boolean>>
  expected_bytes: number
}

/** Of Radarr or Sonarr, whose ids may be the same. */
export interface QualityProfile {
  id: number | string
  name: string
  service: string
}

/** Does not tell single episodes from their whole series, so no request may be built from it. */
export interface CleanupScheduleEntry extends LeavingSoonEntry {
  bytes: number
  /** How many people were told. */
  people: number
  rule_id?: string
  seasons?: number[]
}

export interface CleanupRuleBody extends Partial<CleanupParams> {
  name: string
  view: CleanupViewId
  schedule: 'daily' | 'weekly'
  /** How long matches stay in Leaving soon before they go. */
  grace_days: number
  enabled: boolean
}

/** A view that the server runs by itself, scheduling what it matches. */
export interface CleanupRule extends CleanupRuleBody {
  id: string
  last_run_at?: string
}

export type CleanupStepKind = 'resolve' | 'arr' | 'torrents' | 'request_service' | 'engine' | 'profile' | 'search'
export type CleanupStepState = 'planned' | 'done' | 'failed' | 'skipped'

export interface CleanupStep {
  item_id: string
  step: CleanupStepKind
  state: CleanupStepState
  detail?: string
}

/** What a dry run would have done. */
export interface CleanupPlan {
  steps: CleanupStep[]
}

export type CleanupActionState = 'pending' | 'running' | 'done' | 'partial' | 'failed'
export type CleanupTrigger = 'admin' | 'schedule'

export interface CleanupAction {
  id: string
  action: CleanupApplyBody['action']
  items: { item_id: string; title: string }[]
  dry_run: boolean
  trigger: CleanupTrigger
  by?: string
  created_at: string
  expected_bytes: number
  freed_bytes?: number
  state: CleanupActionState
  steps: CleanupStep[]
}

export interface CleanupDay {
  day: string
  freed_bytes: number
}

export interface CleanupHistoryDoc {
  days: CleanupDay[]
  freed_total_bytes: number
  items: CleanupAction[]
}
