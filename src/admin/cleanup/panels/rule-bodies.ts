/*
 * Builds the bodies with which cleanup rules are created and updated, and reads a rule's parameter
 * back for display. A rule carries the one parameter its view uses, and grace days are clamped on
 * the way in.
 */
import type { CleanupParamName, CleanupParams, CleanupRule, CleanupRuleBody, CleanupViewId } from '../records.ts'
import { clampDays, ownParam, viewParamSpec } from '../views.ts'

export const DEFAULT_GRACE_DAYS = 14

/** An emptied field reads as 0, which must not become the shortest notice there is. */
export const clampGraceDays = (value: number): number => clampDays(Math.round(value) || DEFAULT_GRACE_DAYS)

export const ruleFromView = (
  name: string,
  view: CleanupViewId,
  params: CleanupParams,
  schedule: CleanupRule['schedule'],
  graceDays: number,
): CleanupRuleBody => ({
  name: name.trim(),
  view,
  schedule,
  grace_days: clampDays(graceDays),
  enabled: true,
  ...ownParam(view, params),
})

/**
 * Copies the body fields one by one, which leaves `id` and `last_run_at` behind. Parameters that
 * are undefined are dropped, and `patch` comes last so that it wins.
 */
export function ruleUpdateBody(rule: CleanupRule, patch: Partial<CleanupRuleBody>): CleanupRuleBody {
  const { name, view, schedule, grace_days, enabled, months, days, rating } = rule
  const params = Object.entries({ months, days, rating }).filter(([, value]) => value !== undefined)
  return { name, view, schedule, grace_days, enabled, ...Object.fromEntries(params), ...patch }
}

export function ruleParam(rule: CleanupRule): { name: CleanupParamName; value: number } | undefined {
  const name = viewParamSpec(rule.view)?.name
  // The comparison with undefined below keeps a parameter of 0, which a truthiness test would
  // lose.
  const value = name && rule[name]
  return name && value !== undefined ? { name, value } : undefined
}
