/*
 * Maps each path and method to the body, path values and answer that the typed client accepts. The
 * changing requests answer with nothing, so their effect has to be read from a new GET of
 * `/admin/versions`.
 */
import type { VersionDecision, VersionRule, VersionsOverview, VersionsSettings } from './records.ts'

export interface VersionsExchanges {
  '/admin/versions': { get: { answer: VersionsOverview } }
  '/admin/versions/scan': { post: { answer: undefined } }
  '/admin/versions/settings': { put: { body: VersionsSettings; answer: undefined } }
  '/admin/versions/rules': { put: { body: VersionRule; answer: undefined } }
  '/admin/versions/rules/{rule_id}': { delete: { path: { rule_id: string }; answer: undefined } }
  '/admin/versions/decision': { put: { body: VersionDecision; answer: undefined } }
  '/admin/versions/jobs/{job_id}': { delete: { path: { job_id: string }; answer: undefined } }
  '/admin/versions/prepare': { post: { body: { item_id: string }; answer: undefined } }
}
