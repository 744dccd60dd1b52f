import type { CursorPage } from '#core/api/records.ts'

export type AdminJobKind = 'prepare' | 'markers' | 'cleanup'
export type AdminJobState = 'queued' | 'running' | 'paused' | 'done' | 'failed' | 'cancelled'

export interface AdminJob {
  id: string
  kind: AdminJobKind
  state: AdminJobState
  title?: string
  /** The output format of an offline preparation. */
  preset?: string
  /** How many devices wait for its result. */
  references: number
  /** When the next attempt is due. */
  run_after?: string
  /** 0 to 1. */
  progress: number
  last_error?: string
  created_at: string
  updated_at: string
  attempts: number
}

/** What one account holds of its offline allowance. */
export interface JobUsage {
  account_id: string
  email: string
  queued: number
  bytes: number
}

/** 0 or absent: no limit. */
export interface JobLimits {
  queued_per_account?: number
  bytes_per_account?: number
}

export interface JobsQuery {
  kind?: AdminJobKind | undefined
  state?: AdminJobState | undefined
  cursor?: string | undefined
  limit: number
}

export interface JobsPage extends CursorPage<AdminJob> {
  usage?: JobUsage[]
  limits?: JobLimits
}
