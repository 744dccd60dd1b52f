/*
 * Describes the admin API as types: for each path and method, what is sent as path values, query,
 * headers or body, and what comes back. Each area has an interface of its own, and several are
 * joined into `AdminExchanges`. Nothing here exists at run time, so a wrong entry shows up only as
 * a mismatch with the server.
 */
import type { CursorPage } from '#core/api/records.ts'
import type { AlertRules, AlertRulesState, AlertSummary } from './alerts/records.ts'
import type { Backup } from './backups/records.ts'
import type { GuestSettings, WatchableLink } from './guest/records.ts'
import type { HealthReport } from './health/records.ts'
import type { AdminJob, JobsPage, JobsQuery } from './jobs/records.ts'
import type { LimitsBody, ServerLimits } from './limits/records.ts'
import type { ProductId } from './products.ts'
import type { CreateProviderBody, OidcProviderConfig, UpdateProviderBody } from './providers/records.ts'
import type { HistoryMetric, ResourceHistory, ResourcesNow, TopDay } from './resources/records.ts'
import type { GeoipBody, GeoipSettings } from './security/records.ts'
import type {
  LargeTitle,
  LocationBody,
  Retention,
  RetentionBody,
  ServerStorageKind,
  ServerStorageLocation,
  ServerStorageSettings,
  StorageUsage,
} from './storage/records.ts'
import type { UpdateSettings, UpdatesStatus } from './updates/records.ts'

interface PageQuery {
  /**
   * The explicit `undefined` lets a caller pass on the cursor it has, even when there is none for
   * the first page.
   */
  cursor?: string | undefined
  limit: number
}

/**
 * Adds an optional library to the paging fields, to narrow the titles down to one library.
 */
export interface TitlesQuery extends PageQuery {
  library_id?: string | undefined
}

/**
 * Shared by the update calls that name only a service; applying an update adds the version to it.
 */
export interface ServiceBody {
  service: ProductId
}

/**
 * The history takes several metrics in one request, together with the time it starts from.
 */
export interface ResourcesExchanges {
  '/admin/health': { get: { answer: HealthReport } }
  '/admin/resources/now': { get: { answer: ResourcesNow } }
  '/admin/resources/history': { get: { query: { metric: HistoryMetric[]; from: string }; answer: ResourceHistory } }
  '/admin/resources/top': { get: { answer: TopDay } }
}

/**
 * Reading the settings accepts `If-None-Match`, the header with which HTTP lets a server answer
 * 304 for an unchanged document. Locations and retention are saved separately, and each save
 * answers with its own part, not with the whole settings.
 */
export interface StorageExchanges {
  '/admin/resources/storage': { get: { answer: StorageUsage } }
  '/admin/resources/storage/titles': { get: { query: TitlesQuery; answer: CursorPage<LargeTitle> } }
  '/admin/storage': { get: { headers: { 'If-None-Match'?: string | undefined }; answer: ServerStorageSettings } }
  '/admin/storage/locations/{kind}': {
    put: { path: { kind: ServerStorageKind }; body: LocationBody; answer: ServerStorageLocation }
  }
  '/admin/storage/retention': { put: { body: RetentionBody; answer: Retention } }
}

/**
 * Creating a backup takes no body, while an import sends the file itself as a `Blob`; both answer
 * with the new record. A restore answers with nothing, so its outcome cannot be read from this
 * call.
 */
export interface BackupsExchanges {
  '/admin/backups': { get: { query: PageQuery; answer: CursorPage<Backup> }; post: { answer: Backup } }
  '/admin/backups/import': { post: { body: Blob; answer: Backup } }
  '/admin/backups/{backup_id}/restore': { post: { path: { backup_id: string }; answer: undefined } }
  '/admin/backups/{backup_id}/download': { get: { path: { backup_id: string }; answer: Blob } }
}

/**
 * Cancelling answers with the job as it then stands, so a caller can replace its entry without
 * reading the list again.
 */
export interface JobsExchanges {
  '/admin/jobs': { get: { query: JobsQuery; answer: JobsPage } }
  '/admin/jobs/{job_id}/cancel': { post: { path: { job_id: string }; answer: AdminJob } }
}

/**
 * Saving takes the bare rules but answers with the same state as reading them.
 */
export interface AlertsExchanges {
  '/admin/alerts': { get: { answer: AlertSummary } }
  '/admin/alerts/rules': { get: { answer: AlertRulesState }; put: { body: AlertRules; answer: AlertRulesState } }
}

export interface LimitsExchanges {
  '/admin/limits': { get: { answer: ServerLimits }; put: { body: LimitsBody; answer: ServerLimits } }
}

/**
 * Creating goes to the collection, while changing and deleting name the provider in the path. A
 * deletion answers with nothing, so the caller has to drop the entry or read the list again.
 */
export interface ProvidersExchanges {
  '/admin/oidc-providers': {
    get: { answer: { items: OidcProviderConfig[] } }
    post: { body: CreateProviderBody; answer: OidcProviderConfig }
  }
  '/admin/oidc-providers/{provider}': {
    put: { path: { provider: string }; body: UpdateProviderBody; answer: OidcProviderConfig }
    delete: { path: { provider: string }; answer: undefined }
  }
}

/**
 * The settings have one shape for reading and saving, so what was read can be changed and sent
 * back whole.
 */
export interface GuestExchanges {
  '/admin/guest/settings': { get: { answer: GuestSettings }; put: { body: GuestSettings; answer: GuestSettings } }
  '/admin/guest/links': { get: { answer: { links: WatchableLink[] } } }
  '/admin/guest/links/{link_id}': { delete: { path: { link_id: string }; answer: undefined } }
}

export interface GeoipExchanges {
  '/admin/geoip': {
    get: { answer: GeoipSettings }
    put: { body: GeoipBody; answer: GeoipSettings }
    /**
     * Takes no body and answers with nothing, unlike the `put`, which returns the settings.
     */
    post: { answer: undefined }
  }
}

/**
 * Only the check answers with a fresh status. After applying, rolling back, cancelling or
 * proceeding, the status has to be read again to see the effect.
 */
export interface UpdatesExchanges {
  '/admin/updates': { get: { answer: UpdatesStatus } }
  '/admin/updates/check': { post: { answer: UpdatesStatus } }
  '/admin/updates/apply': { post: { body: ServiceBody & { version: string }; answer: undefined } }
  '/admin/updates/rollback': { post: { body: ServiceBody; answer: undefined } }
  '/admin/updates/cancel': { post: { body: ServiceBody; answer: undefined } }
  '/admin/updates/proceed': { post: { body: ServiceBody; answer: undefined } }
  '/admin/updates/settings': { put: { body: UpdateSettings; answer: UpdateSettings } }
}

/**
 * The joined interfaces share no path, so the intersection works as one large map. If two of them
 * declared the same path, a call would have to satisfy both entries at once.
 */
export type AdminExchanges = ResourcesExchanges &
  StorageExchanges &
  BackupsExchanges &
  JobsExchanges &
  AlertsExchanges &
  LimitsExchanges &
  ProvidersExchanges &
  UpdatesExchanges
