/*
 * Describes the cleanup views, their sort orders and the one number that some views take, and
 * builds the query for a view from them. A view names its parameter, the parameter's spec gives
 * range and step, and the clamp functions bring typed values into that range.
 */
import type { CleanupParamName, CleanupParams, CleanupQuery, CleanupSortId, CleanupViewId } from './records.ts'

export interface CleanupViewSpec {
  id: CleanupViewId
  param?: CleanupParamName
}

export interface CleanupParamSpec {
  name: CleanupParamName
  min: number
  max: number
  step: number
}

export const cleanupViews: CleanupViewSpec[] = [
  { id: 'watched_by_all' },
  { id: 'not_watched', param: 'months' },
  { id: 'never_watched', param: 'days' },
  { id: 'dropped_early' },
  { id: 'ended_watched' },
  { id: 'seasons_finished' },
  { id: 'multiple_versions' },
  { id: 'largest_per_hour' },
  { id: 'low_rating', param: 'rating' },
]

export const cleanupSorts: CleanupSortId[] = ['size', 'title', 'last_watched', 'added', 'bytes_per_hour']

export const cleanupParamSpecs: Record<CleanupParamName, CleanupParamSpec> = {
  months: { name: 'months', min: 1, max: 120, step: 1 },
  days: { name: 'days', min: 1, max: 3650, step: 1 },
  rating: { name: 'rating', min: 0, max: 10, step: 0.5 },
}

/**
 * Also what `clampViewParam` falls back to when a value is not a finite number.
 */
export const cleanupParamDefaults: CleanupParams = { months: 12, days: 90, rating: 5 }

/** How many days a scheduled title may stay in Leaving soon. */
export const dayLimits = { min: 1, max: 365 }
export const DEFAULT_DAYS = 7

/**
 * Undefined for a view without a parameter, such as `dropped_early`.
 */
export function viewParamSpec(view: CleanupViewId): CleanupParamSpec | undefined {
  const param = cleanupViews.find(({ id }) => id === view)?.param
  return param && cleanupParamSpecs[param]
}

/** Of all the values, the one that a view takes. */
export function ownParam(view: CleanupViewId, params: CleanupParams): Partial<CleanupParams> {
  const spec = viewParamSpec(view)
  return spec ? { [spec.name]: params[spec.name] } : {}
}

/**
 * Only the view's own parameter is sent, and `include_protected` only when it is on. `not_watched`
 * with the defaults, sorted by size, gives `sort: 'size', months: 12`.
 */
export const viewQuery = (
  view: CleanupViewId,
  params: CleanupParams,
  sort: CleanupSortId,
  includeProtected: boolean,
): CleanupQuery => ({ sort, ...ownParam(view, params), ...(includeProtected && { include_protected: true }) })

/**
 * Rounds to the step first and limits afterwards, so the result cannot leave the range. A rating
 * of 7.3 is 14.6 steps, rounded to 15, which gives 7.5; a rating of 12 becomes 10.
 */
const clamp = (value: number, { min, max, step = 1 }: { min: number; max: number; step?: number }) =>
  Math.min(max, Math.max(min, Math.round(value / step) * step))

export const clampViewParam = (name: CleanupParamName, value: number): number =>
  Number.isFinite(value) ? clamp(value, cleanupParamSpecs[name]) : cleanupParamDefaults[name]

/**
 * 400 becomes 365, 0 becomes 1, and NaN becomes the default of 7 instead of spreading through the
 * arithmetic.
 */
export const clampDays = (value: number): number => (Number.isFinite(value) ? clamp(value, dayLimits) : DEFAULT_DAYS)
