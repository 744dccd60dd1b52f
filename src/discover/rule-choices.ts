import type { RequestRule, RequestRules, Share } from '#accounts/records.ts'

/** What can be chosen for a member's request rules, and the rules that come of it. */

export const ruleRows = ['films', 'series', 'uhd', 'music'] as const
export const ruleModes = ['none', 'manual', 'auto'] as const
export type RuleMode = (typeof ruleModes)[number]

export const modeOf = ({ allowed, approval }: RequestRule): RuleMode => (allowed ? approval : 'none')

/** 0 stands for no limit. A quota that was set elsewhere joins the usual ones. */
export const quotaChoices = ({ quota_per_month = 0 }: RequestRule): number[] =>
  [...new Set([0, 1, 3, 5, 10, quota_per_month])].sort((a, b) => a - b)

/** A rule that is switched off keeps its approval and quota for when it is switched on again. */
export const changedRule = (
  rule: RequestRule,
  { mode = modeOf(rule), quota = rule.quota_per_month ?? 0 }: { mode?: RuleMode; quota?: number },
): RequestRule => ({
  allowed: mode !== 'none',
  approval: mode === 'none' ? rule.approval : mode,
  ...(quota > 0 && { quota_per_month: quota }),
})

export const withRequests = (share: Share, requests: RequestRules): Share => ({ ...share, requests })
