/*
 * Turns the administration endpoints into methods that build a typed request and pass it to a
 * `call` helper, which settles the outcome for the caller. `adminApi` keeps no state of its own
 * beyond the client it is given, or the one that `api()` returns. The methods for integrations are
 * spread in first, over the same client, so a method of the same name below would replace theirs.
 */
import { type ApiClient, api, call, callConditional, callToRemove } from '#core/api/client.ts'
import { within } from '#core/api/traits.ts'
import { API_PREFIX, serverBase } from '#core/app/server.ts'
import type { AlertRules } from './alerts/records.ts'
import type { AdminExchanges, ServiceBody, TitlesQuery } from './exchanges.ts'
import { integrationsApi } from './integrations/api.ts'
import type { IntegrationsExchanges } from './integrations/exchanges.ts'
import type { JobsQuery } from './jobs/records.ts'
import type { LimitsBody } from './limits/records.ts'
import type { CreateProviderBody, UpdateProviderBody } from './providers/records.ts'
import type { HistoryMetric } from './resources/records.ts'
import type { LocationBody, RetentionBody, ServerStorageKind } from './storage/records.ts'
import type { UpdateSettings } from './updates/records.ts'

/**
 * Thirty days, or 2,592,000,000 milliseconds.
 */
const HISTORY_MS = 30 * 86_400_000

/** The server's administration interface. */
export const adminApi = (client: ApiClient<AdminExchanges & IntegrationsExchanges> = api()) => ({
  ...integrationsApi(client as unknown as ApiClient<IntegrationsExchanges>),

  health: () => call(client.GET('/admin/health')),
  now: () => call(client.GET('/admin/resources/now')),
  usage: () => call(client.GET('/admin/resources/storage')),
  titles: (query: TitlesQuery) => call(client.GET('/admin/resources/storage/titles', { params: { query } })),
  // Asks for a single metric, though the query takes a list, from thirty days before `now` and
  // with no end given. Passing `now` makes the start predictable.
  history(metric: HistoryMetric, now = Date.now()) {
    const query = { metric: [metric], from: new Date(now - HISTORY_MS).toISOString() }
    return call(client.GET('/admin/resources/history', { params: { query } }))
  },
  top: () => call(client.GET('/admin/resources/top')),

  storage: (etag?: string) =>
    callConditional(client.GET('/admin/storage', { params: { header: { 'If-None-Match': etag } } })),
  putLocation: (kind: ServerStorageKind, body: LocationBody) =>
    call(client.PUT('/admin/storage/locations/{kind}', { params: { path: { kind } }, body })),
  putRetention: (body: RetentionBody) => call(client.PUT('/admin/storage/retention', { body })),

  // Without a cursor this reads the first page; the `next_cursor` of one page leads to the next,
  // twenty backups at a time.
  backups: (cursor?: string) => call(client.GET('/admin/backups', { params: { query: { cursor, limit: 20 } } })),
  createBackup: () => call(client.POST('/admin/backups')),
  importBackup: (file: Blob) =>
    call(
      client.POST('/admin/backups/import', {
        body: file,
        // Hands the file over as it is; a JSON serializer would not send its bytes. The hour
        // allowed by `within` leaves room for a large upload.
        bodySerializer: () => file,
        ...within(3_600_000),
        headers: { 'Content-Type': 'application/gzip' },
      }),
    ),
  // Reads the whole archive into a blob in memory, with an hour to do so; `backupDownloadUrl`
  // leaves the transfer to the browser instead.
  downloadBackup: (backup_id: string) =>
    call(
      client.GET('/admin/backups/{backup_id}/download', {
        params: { path: { backup_id } },
        parseAs: 'blob',
        ...within(3_600_000),
      }),
    ),
  // Success means that the request was taken: `BackupList` then marks the backup as the one the
  // server restarts into.
  restoreBackup: (backup_id: string) =>
    call(client.POST('/admin/backups/{backup_id}/restore', { params: { path: { backup_id } } })),

  oidcProviders: () => call(client.GET('/admin/oidc-providers')),
  createOidcProvider: (body: CreateProviderBody) => call(client.POST('/admin/oidc-providers', { body })),
  updateOidcProvider: (provider: string, body: UpdateProviderBody) =>
    call(client.PUT('/admin/oidc-providers/{provider}', { params: { path: { provider } }, body })),
  deleteOidcProvider: (provider: string) =>
    callToRemove(client.DELETE('/admin/oidc-providers/{provider}', { params: { path: { provider } } })),

  limits: () => call(client.GET('/admin/limits')),
  putLimits: (body: LimitsBody) => call(client.PUT('/admin/limits', { body })),

  alerts: () => call(client.GET('/admin/alerts')),
  alertRules: () => call(client.GET('/admin/alerts/rules')),
  // Takes the full set of rules, free space in bytes, as `formToRules` builds it.
  putAlertRules: (body: AlertRules) => call(client.PUT('/admin/alerts/rules', { body })),

  jobs: (query: JobsQuery) => call(client.GET('/admin/jobs', { params: { query } })),
  cancelJob: (job_id: string) => call(client.POST('/admin/jobs/{job_id}/cancel', { params: { path: { job_id } } })),

  updates: () => call(client.GET('/admin/updates')),
  checkUpdates: () => call(client.POST('/admin/updates/check')),
  // Applying names the version to install; rolling back, cancelling and proceeding name just the
  // service.
  applyUpdate: (body: ServiceBody & { version: string }) => call(client.POST('/admin/updates/apply', { body })),
  rollbackUpdate: (body: ServiceBody) => call(client.POST('/admin/updates/rollback', { body })),
  cancelUpdate: (body: ServiceBody) => call(client.POST('/admin/updates/cancel', { body })),
  proceedUpdate: (body: ServiceBody) => call(client.POST('/admin/updates/proceed', { body })),
  putUpdateSettings: (body: UpdateSettings) => call(client.PUT('/admin/updates/settings', { body })),
})

/**
 * Derived from the object, so a new method shows up here by itself, and a user such as
 * `BackupList` can pick the few it needs.
 */
export type AdminApi = ReturnType<typeof adminApi>

/** For a plain link: the browser fetches the file itself. */
export const backupDownloadUrl = (id: string): string =>
  `${serverBase()}${API_PREFIX}/admin/backups/${encodeURIComponent(id)}/download`
