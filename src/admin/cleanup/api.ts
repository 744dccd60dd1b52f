/*
 * Gives every cleanup endpoint a method that fills in path, query and body and passes the typed
 * request on to `call`, or to `callToRemove` for a DELETE. Nothing is kept between calls, so
 * callers have to read a list again after changing it.
 */
import { type ApiClient, api, call, callToRemove } from '#core/api/client.ts'
import type { CleanupExchanges } from './exchanges.ts'
import type { CleanupApplyBody, CleanupQuery, CleanupRuleBody, CleanupTargets, CleanupViewId } from './records.ts'

/** Finding titles that nobody needs, and removing them from the library, now or after some days. */
export const cleanupApi = (client: ApiClient<CleanupExchanges> = api()) => ({
  view: (view: CleanupViewId, query: CleanupQuery) =>
    call(client.GET('/admin/cleanup/views/{view}', { params: { path: { view }, query } })),
  preview: (body: CleanupTargets) => call(client.POST('/admin/cleanup/preview', { body })),
  apply: (body: CleanupApplyBody) => call(client.POST('/admin/cleanup/apply', { body })),
  profiles: () => call(client.GET('/admin/cleanup/profiles')),
  keep: (item_id: string) => call(client.PUT('/admin/cleanup/keep/{item_id}', { params: { path: { item_id } } })),

  schedule: () => call(client.GET('/admin/cleanup/schedule')),
  // Shares its path with `schedule`; the days count for all titles in the body.
  scheduleItems: (body: CleanupTargets & { days: number }) => call(client.POST('/admin/cleanup/schedule', { body })),
  cancelSchedule: (item_id: string) =>
    callToRemove(client.DELETE('/admin/cleanup/schedule/{item_id}', { params: { path: { item_id } } })),

  rules: () => call(client.GET('/admin/cleanup/rules')),
  createRule: (body: CleanupRuleBody) => call(client.POST('/admin/cleanup/rules', { body })),
  updateRule: (rule_id: string, body: CleanupRuleBody) =>
    call(client.PUT('/admin/cleanup/rules/{rule_id}', { params: { path: { rule_id } }, body })),
  deleteRule: (rule_id: string) =>
    callToRemove(client.DELETE('/admin/cleanup/rules/{rule_id}', { params: { path: { rule_id } } })),

  history: () => call(client.GET('/admin/cleanup/history')),
  // Sends only the action's id, so the client does not say which of its titles are still to be
  // done.
  retry: (action_id: string) =>
    call(client.POST('/admin/cleanup/actions/{action_id}/retry', { params: { path: { action_id } } })),
})

/**
 * Derived from the factory, so a method added there is at once demanded of each complete
 * replacement, such as those in tests.
 */
export type CleanupApi = ReturnType<typeof cleanupApi>
