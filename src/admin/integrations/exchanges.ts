/*
 * Describes the integration endpoints as types: under each path its methods, and under each method
 * what goes in and what is answered. `integrationsApi` gives the combined map to its client, so
 * that its requests are checked against these entries. Nothing here exists at run time, so a
 * change has to match what the server really does.
 */
import type { CursorPage } from '#core/api/records.ts'
import type {
  GoogleBody,
  GoogleSettings,
  IntegrationHealth,
  ServiceCheck,
  ServiceConnectionBody,
  ServiceId,
  ServiceSettings,
} from '../services/records.ts'
import type {
  AuditEntry,
  IntegrationOverview,
  MailBody,
  MailSettings,
  MailTest,
  MusicContact,
  TmdbSettings,
  UpdateFeedBody,
  UpdateFeedSettings,
  WebhookSettings,
  WebPushSettings,
} from './records.ts'

/**
 * Intersected into each method whose path contains `{service}`, so that the parameter is part of
 * the request's type.
 */
type Service = { path: { service: ServiceId } }
/**
 * For settings read and replaced at one path. The PUT answers with the same type as the GET, so a
 * caller can take the answer as its new state without reading again.
 */
type Settings<Answer, Body> = { get: { answer: Answer }; put: { body: Body; answer: Answer } }

/**
 * `Settings` does not fit the services: their GET lies under `/settings`, while the PUT goes to
 * the service's own path.
 */
export interface ServiceExchanges {
  '/admin/integrations': { get: { answer: { items: IntegrationHealth[] } } }
  '/admin/integrations/{service}': { put: Service & { body: ServiceConnectionBody; answer: ServiceSettings } }
  '/admin/integrations/{service}/settings': { get: Service & { answer: ServiceSettings } }
  '/admin/integrations/{service}/test': { post: Service & { body: ServiceConnectionBody; answer: ServiceCheck } }
  '/admin/integrations/{service}/check': { post: Service & { answer: IntegrationHealth } }
  '/admin/integrations/{service}/version': { put: Service & { body: { version: string }; answer: IntegrationHealth } }
  '/admin/integrations/{service}/reveal': { post: Service & { answer: { credential: string } } }
}

/**
 * These paths name the provider literally, so none of them takes a path parameter.
 */
export interface ProviderExchanges {
  '/admin/integrations/mail': Settings<MailSettings, MailBody>
  '/admin/integrations/mail/test': { post: { body: MailBody; answer: MailTest } }
  '/admin/integrations/tmdb': Settings<TmdbSettings, { api_key: string }>
  '/admin/integrations/tmdb/test': { post: { body: { api_key?: string } | undefined; answer: ServiceCheck } }
  '/admin/integrations/google': Settings<GoogleSettings, GoogleBody>
  '/admin/integrations/music-catalog': Settings<MusicContact, { contact: string }>
  '/admin/integrations/web-push': Settings<WebPushSettings, { subject: string }>
  '/admin/integrations/web-push/regenerate': { post: { answer: WebPushSettings } }
  '/admin/integrations/webhook': { get: { answer: WebhookSettings } }
  '/admin/integrations/webhook/reveal': { post: { answer: { token: string } } }
  '/admin/integrations/webhook/rotate': { post: { answer: { token: string } } }
  '/admin/integrations/update-feed': Settings<UpdateFeedSettings, UpdateFeedBody>
}

/**
 * Paths declared in both parents would have to agree in type, otherwise this interface does not
 * compile.
 */
export interface IntegrationsExchanges extends ServiceExchanges, ProviderExchanges {
  '/admin/integrations/overview': { get: { answer: IntegrationOverview } }
  '/admin/integrations/audit': {
    /**
     * `cursor` admits undefined explicitly because `integrationAudit` passes the key even when it
     * has no cursor.
     */
    get: { query: { service: string; cursor?: string | undefined; limit: number }; answer: CursorPage<AuditEntry> }
  }
}
