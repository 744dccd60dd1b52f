export interface Alert {
  id: string
  /** What the rule watches; a newer server may know more kinds than the notifications do. */
  kind: string
  state: 'firing' | 'resolved'
  /** The storage location, for `free_space`. */
  subject?: string
  value: number
  threshold: number
  started_at: string
  resolved_at?: string
}

export interface AlertSummary {
  firing: Alert[]
  history: Alert[]
}

/** 0 turns a rule off. */
export interface AlertRules {
  cpu_pct: number
  gpu_pct: number
  sustained_minutes: number
  clear_margin_pct: number
  free_space_pct: number
  free_space_bytes: number
  failed_jobs: number
}

export interface AlertRulesState {
  rules: AlertRules
  /** The values of the server's configuration. */
  defaults: AlertRules
  /** Values saved in the console are in force, not the configuration's. */
  saved: boolean
}
