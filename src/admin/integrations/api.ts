/*
 * Turns the administration endpoints for connected services and providers into plain functions
 * over one typed client. Each function assembles parameters and body and passes the request
 * through `call`, while `IntegrationsExchanges` ties path, body and answer together. Requests that
 * make the server try a connection also carry `testing`.
 */
import { type ApiClient, api, call } from '#core/api/client.ts'
import { within } from '#core/api/traits.ts'
import type { GoogleBody, ServiceConnectionBody, ServiceId } from '../services/records.ts'
import type { IntegrationsExchanges } from './exchanges.ts'
import type { MailBody, UpdateFeedBody } from './records.ts'

const AUDIT_PAGE = 10

/**
 * `params` stands at the top level of the result, so it can serve as the whole options or be
 * spread beside a body.
 */
const of = (service: ServiceId) => ({ params: { path: { service } } })

/** The server waits for the service that it tries. */
const testing = within(20_000)

/** Everything the server is connected to. */
export const integrationsApi = (client: ApiClient<IntegrationsExchanges> = api()) => ({
  integrations: () => call(client.GET('/admin/integrations')),
  integrationOverview: () => call(client.GET('/admin/integrations/overview')),
  // Asks for 10 entries at a time; without a cursor it starts at the first page. `service` is a
  // plain string here, so the log can also be asked about integrations that are no `ServiceId`.
  integrationAudit: (service: string, cursor?: string) =>
    call(client.GET('/admin/integrations/audit', { params: { query: { service, cursor, limit: AUDIT_PAGE } } })),

  integrationSettings: (service: ServiceId) => call(client.GET('/admin/integrations/{service}/settings', of(service))),
  putIntegration: (service: ServiceId, body: ServiceConnectionBody) =>
    call(client.PUT('/admin/integrations/{service}', { ...of(service), body })),
  // Takes the same body as `putIntegration`, so a form can be tried before it is saved.
  testIntegration: (service: ServiceId, body: ServiceConnectionBody) =>
    call(client.POST('/admin/integrations/{service}/test', { ...testing, ...of(service), body })),
  // Sends no body, unlike `testIntegration`, and answers with a whole health record, which
  // `ServiceChecks` puts in place of the old one in its list.
  checkIntegration: (service: ServiceId) =>
    call(client.POST('/admin/integrations/{service}/check', { ...testing, ...of(service) })),
  // Answers with the whole health record like `checkIntegration`, so the caller treats both
  // results alike. `ServiceChecks` takes a 409 from here as a sign that its list is outdated.
  setIntegrationVersion: (service: ServiceId, version: string) =>
    call(client.PUT('/admin/integrations/{service}/version', { ...of(service), body: { version } })),
  revealIntegration: (service: ServiceId) => call(client.POST('/admin/integrations/{service}/reveal', of(service))),

  integrationMail: () => call(client.GET('/admin/integrations/mail')),
  putIntegrationMail: (body: MailBody) => call(client.PUT('/admin/integrations/mail', { body })),
  testIntegrationMail: (body: MailBody) => call(client.POST('/admin/integrations/mail/test', { ...testing, body })),

  integrationTmdb: () => call(client.GET('/admin/integrations/tmdb')),
  /** The empty key removes the saved one. */
  putIntegrationTmdb: (api_key: string) => call(client.PUT('/admin/integrations/tmdb', { body: { api_key } })),
  /** Without a key the saved one is tested. */
  testIntegrationTmdb: (api_key?: string) =>
    call(
      client.POST('/admin/integrations/tmdb/test', {
        ...testing,
        body: api_key === undefined ? undefined : { api_key },
      }),
    ),

  integrationGoogle: () => call(client.GET('/admin/integrations/google')),
  putIntegrationGoogle: (body: GoogleBody) => call(client.PUT('/admin/integrations/google', { body })),

  musicCatalogueContact: () => call(client.GET('/admin/integrations/music-catalog')),
  putMusicCatalogueContact: (contact: string) =>
    call(client.PUT('/admin/integrations/music-catalog', { body: { contact } })),

  webPushSettings: () => call(client.GET('/admin/integrations/web-push')),
  // Takes the bare subject and builds the body itself, as `putMusicCatalogueContact` does, which
  // lets `contactKinds` use both in the same way.
  putWebPushSettings: (subject: string) => call(client.PUT('/admin/integrations/web-push', { body: { subject } })),
  regenerateWebPush: () => call(client.POST('/admin/integrations/web-push/regenerate')),

  libraryWebhook: () => call(client.GET('/admin/integrations/webhook')),
  revealLibraryWebhook: () => call(client.POST('/admin/integrations/webhook/reveal')),
  // Answers in the same shape as `revealLibraryWebhook`, so the caller has a token to show without
  // a second request.
  rotateLibraryWebhook: () => call(client.POST('/admin/integrations/webhook/rotate')),

  integrationFeed: () => call(client.GET('/admin/integrations/update-feed')),
  putIntegrationFeed: (body: UpdateFeedBody) => call(client.PUT('/admin/integrations/update-feed', { body })),
})

/**
 * Derived from the factory, so a function added above belongs to the type at once.
 */
export type IntegrationsApi = ReturnType<typeof integrationsApi>
