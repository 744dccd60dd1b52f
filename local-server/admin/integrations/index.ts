/*
 * Puts together the admin routes for companion services and other integrations, with controls that
 * set their state directly. The state lives in the shared integrations object, which is seeded
 * here before any handler is returned. Routes with a fixed path for mail, keys and feeds come from
 * providerHandlers, and those with a service in their path hand over to services. Saving, or
 * revealing a credential, also leaves an entry in the audit log.
 */
import type { IntegrationsExchanges } from '#admin/integrations/exchanges.ts'
import type { IntegrationItem, UpdateFeedSettings } from '#admin/integrations/records.ts'
import type { ServiceConnectionBody, ServiceId } from '#admin/services/records.ts'
import { serviceIds } from '#admin/services/tables.ts'
import { absent, type Feature, invalid, refuse } from '../../handlers.ts'
import type { Household } from '../../household.ts'
import { page } from '../../library/pages.ts'
import { providerHandlers } from './providers.ts'
import { seedIntegrations } from './seed.ts'
import type { Integrations } from './state.ts'

export function integrationsFeature(household: Household, integrations: Integrations, renewPushKey: () => void) {
  const { settings, mail } = household
  const { services, audit, saved } = integrations
  seedIntegrations(household, integrations)

  // A service without health data has no connection. One that has it is listed with the connection
  // even when it cannot be reached, so the reason stays visible.
  function serviceItem(service: ServiceId): IntegrationItem {
    const connection = services.health(service)
    if (!connection) return { id: service, service, status: 'disconnected' }
    return { id: service, service, status: connection.reachable ? 'connected' : 'unreachable', connection }
  }

  // Goes by truthiness: an empty key or a provider with enabled set to false both read as
  // disconnected.
  const item = (id: string, set: unknown): IntegrationItem => ({ id, status: set ? 'configured' : 'disconnected' })

  // Built anew for each request, so a saved key or a deleted provider shows at once. Custom
  // providers get the prefix `oidc:`, which keeps their ids apart from the fixed ones such as
  // `google`.
  const otherItems = (): IntegrationItem[] => [
    item('tmdb', saved.tmdb_key),
    item('mail', mail.configured),
    { id: 'musicbrainz', status: 'not_checked' },
    { id: 'cover_art_archive', status: 'not_checked' },
    item('google', settings.google_signin),
    ...integrations
      .customProviders()
      .map(({ id, display_name: name, enabled }) => ({ ...item(`oidc:${id}`, enabled), name })),
    item('web_push', true),
    item('jellyfin_webhook', saved.webhook_token),
    { id: 'update_feed', status: saved.feed.available ? 'configured' : 'unavailable' },
    { id: 'updater', status: 'connected' },
  ]

  return {
    handlers: {
      ...providerHandlers(household, integrations, renewPushKey),
      '/admin/integrations': { get: () => ({ items: services.list() }) },
      '/admin/integrations/overview': {
        get: ({ root }) => ({
          items: [...serviceIds.map(serviceItem), ...otherItems()],
          deployment: {
            public_url: settings.public_url ?? root,
            trusted_proxies: ['127.0.0.1', '::1'],
            cookie_domain: '',
          },
          catalogue_source: integrations.catalogueSource(),
        }),
      },
      '/admin/integrations/audit': {
        get: ({ query }) =>
          page(
            audit.of(query.text('service') ?? ''),
            ({ id }) => id,
            query.number('limit') ?? 10,
            query.text('cursor'),
          ),
      },
      '/admin/integrations/{service}': {
        put({ path: { service }, body, session }) {
          // Tests exactly what was sent and stops before the audit entry and the save, so a failed
          // attempt changes nothing. An untested newer version still passes, because testService
          // reports it as ok.
          if (!services.test(service, body).ok) throw refuse(409, 'conflict')
          audit.add(service, session.account.display_name, 'saved', body.mode)
          return services.save(service, body)
        },
      },
      '/admin/integrations/{service}/settings': { get: ({ path }) => services.settings(path.service) },
      '/admin/integrations/{service}/test': { post: ({ path, body }) => services.test(path.service, body) },
      '/admin/integrations/{service}/check': { post: ({ path }) => services.check(path.service) },
      '/admin/integrations/{service}/version': {
        put({ path: { service }, body: { version } }) {
          // Needs at least two numbers joined by a dot: `4.6` passes and `4` does not. The end is
          // left open, so `4.6.1-beta` passes too.
          if (!/^\d+(\.\d+)+/.test(version)) throw invalid({ '/version': 'invalid' })
          // What the service says itself cannot be overruled.
          if (services.testSaved(service)?.reason !== 'version_unknown') throw refuse(409, 'conflict')
          return services.check(service, version)
        },
      },
      '/admin/integrations/{service}/reveal': {
        post({ path: { service }, session }) {
          // `||` treats an empty credential like a missing one. The lookup comes before the audit
          // entry, so only a credential that exists is logged as revealed.
          const credential = services.credential(service) || absent()
          audit.add(service, session.account.display_name, 'revealed')
          return { credential }
        },
      },
    },
    control: {
      /** Connects a service without asking whether it works; see `samples.ts` for the addresses. */
      setService: ({ service, ...body }: { service: ServiceId } & ServiceConnectionBody) =>
        services.save(service, body),
      /** Without a TMDB key the catalogue comes from Seerr: lets that answer, or not. */
      connectCatalogue(on: boolean) {
        // The key has to go first, since the catalogue turns to the requests service only without
        // one. The host `down` is one that samples.ts reports as unreachable.
        saved.tmdb_key = ''
        services.save('requests', { mode: 'existing', url: `http://${on ? 'attic' : 'down'}.lan:5055` })
      },
      /** Pins the update feed, or takes its settings away. */
      setFeed: (changes: Partial<UpdateFeedSettings>) => void Object.assign(saved.feed, changes),
    },
  } satisfies Feature<IntegrationsExchanges>
}
