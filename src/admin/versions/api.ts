import { type ApiClient, api, call } from '#core/api/client.ts'
import type { VersionsExchanges } from './exchanges.ts'
import type { VersionDecision, VersionRule, VersionsSettings } from './records.ts'

/** The several files of a title, and the lighter copies that the server keeps. */
export const versionsApi = (client: ApiClient<VersionsExchanges> = api()) => ({
  overview: () => call(client.GET('/admin/versions')),
  scan: () => call(client.POST('/admin/versions/scan')),
  settings: (body: VersionsSettings) => call(client.PUT('/admin/versions/settings', { body })),
  putRule: (body: VersionRule) => call(client.PUT('/admin/versions/rules', { body })),
  deleteRule: (rule_id: string) =>
    call(client.DELETE('/admin/versions/rules/{rule_id}', { params: { path: { rule_id } } })),
  decide: (body: VersionDecision) => call(client.PUT('/admin/versions/decision', { body })),
  remove: (job_id: string) => call(client.DELETE('/admin/versions/jobs/{job_id}', { params: { path: { job_id } } })),
  prepare: (item_id: string) => call(client.POST('/admin/versions/prepare', { body: { item_id } })),
})
