/*
 * Types the cleanup endpoints: each path maps its methods to the path parameters, query, body and
 * answer they take. It has no runtime code, so a mismatch with the server shows up only when a
 * request is made. The shapes themselves come from the records, and the braces in a path match the
 * names under `path`.
 */
import type {
  CleanupAction,
  CleanupApplyBody,
  CleanupHistoryDoc,
  CleanupPlan,
  CleanupPreview,
  CleanupQuery,
  CleanupRule,
  CleanupRuleBody,
  CleanupScheduleEntry,
  CleanupTargets,
  CleanupViewId,
  CleanupViewResult,
  QualityProfile,
} from './records.ts'

export interface CleanupExchanges {
  '/admin/cleanup/views/{view}': {
    get: { path: { view: CleanupViewId }; query: CleanupQuery; answer: CleanupViewResult }
  }
  '/admin/cleanup/preview': { post: { body: CleanupTargets; answer: CleanupPreview } }
  /** Only a dry run is sure to answer its plan. */
  '/admin/cleanup/apply': { post: { body: CleanupApplyBody; answer: CleanupPlan } }
  '/admin/cleanup/schedule': {
    get: { answer: { items: CleanupScheduleEntry[] } }
    /**
     * The answer has the same shape as the `get` above, which lets a lost answer be replaced by
     * reading the schedule.
     */
    post: { body: CleanupTargets & { days: number }; answer: { items: CleanupScheduleEntry[] } }
  }
  '/admin/cleanup/schedule/{item_id}': { delete: { path: { item_id: string }; answer: undefined } }
  '/admin/cleanup/keep/{item_id}': { put: { path: { item_id: string }; answer: undefined } }
  '/admin/cleanup/rules': {
    get: { answer: { items: CleanupRule[] } }
    post: { body: CleanupRuleBody; answer: CleanupRule }
  }
  '/admin/cleanup/rules/{rule_id}': {
    /**
     * The body is a complete rule body, not a patch, so changing one field means sending the
     * others along.
     */
    put: { path: { rule_id: string }; body: CleanupRuleBody; answer: CleanupRule }
    delete: { path: { rule_id: string }; answer: undefined }
  }
  '/admin/cleanup/history': { get: { answer: CleanupHistoryDoc } }
  '/admin/cleanup/actions/{action_id}/retry': { post: { path: { action_id: string }; answer: CleanupAction } }
  '/admin/cleanup/profiles': { get: { answer: { items: QualityProfile[] } } }
}
