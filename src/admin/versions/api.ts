/*
 * Offers the calls of the versions admin as methods over one typed client; paths, bodies and
 * answers are checked against `VersionsExchanges`. The default `api()` is evaluated each time
 * `versionsApi` is called without a client, not once at import.
 */
import { type ApiClient, api, call, callToRemove } from '#core/api/client.ts'
import { within } from '#core/api/traits.ts'
import type { VersionsExchanges } from './exchanges.ts'
import type { VersionDecision, VersionRule, VersionsSettings } from './records.ts'

/**
 * Shared by every call here; where a body or path values are needed, it is spread into a new
 * object and stays unchanged.
 */
const patiently = within(25_000)

/** The several files of a title, and the lighter copies that the server keeps. */
export const versionsApi = (client: ApiClient<VersionsExchanges> = api()) => ({
  overview: () => call(client.GET('/admin/versions', patiently)),
  scan: () => call(client.POST('/admin/versions/scan', patiently)),
  settings: (body: VersionsSettings) => call(client.PUT('/admin/versions/settings', { ...patiently, body })),
  putRule: (body: VersionRule) => call(client.PUT('/admin/versions/rules', { ...patiently, body })),
  deleteRule: (rule_id: string) =>
    callToRemove(client.DELETE('/admin/versions/rules/{rule_id}', { ...patiently, params: { path: { rule_id } } })),
  decide: (body: VersionDecision) => call(client.PUT('/admin/versions/decision', { ...patiently, body })),
  remove: (job_id: string) =>
    callToRemove(client.DELETE('/admin/versions/jobs/{job_id}', { ...patiently, params: { path: { job_id } } })),
  prepare: (item_id: string) => call(client.POST('/admin/versions/prepare', { ...patiently, body: { item_id } })),
})
