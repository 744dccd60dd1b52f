/*
 * Reads the settings of the providers and makes the second line of each list row from them.
 * Services take that line from the connection in their overview item; the catalogue source and the
 * deployment also come from the overview, so these rows need not wait for `loadProviderSettings`.
 * The rest wait for its result. Lines are returned as message keys with parameters, to be
 * translated where they are shown.
 */
import type { Message, MessageParams } from '#core/api/errors.ts'
import { translate } from '#core/i18n/i18n.svelte.ts'
import type { IntegrationHealth } from '../services/records.ts'
import type { IntegrationsApi } from './api.ts'
import type { CatalogueSource, IntegrationOverview } from './records.ts'
import type { IntegrationListRow } from './rows.ts'
import { catalogueSourceLabels, mailProviderLabels } from './tables.ts'

/** A failure costs only the summary that needed the answer. */
export async function loadProviderSettings(api: IntegrationsApi) {
  // Each promise is caught on its own, since `Promise.all` would otherwise reject as a whole at
  // the first failure.
  const quietly = <T>(answer: Promise<T>) => answer.catch(() => undefined)
  const [tmdb, mail, google, music, push, webhook, feed] = await Promise.all([
    quietly(api.integrationTmdb()),
    quietly(api.integrationMail()),
    quietly(api.integrationGoogle()),
    quietly(api.musicCatalogueContact()),
    quietly(api.webPushSettings()),
    quietly(api.libraryWebhook()),
    quietly(api.integrationFeed()),
  ])
  return { tmdb, mail, google, music, push, webhook, feed }
}

export type ProviderSettings = Partial<Awaited<ReturnType<typeof loadProviderSettings>>>

/** `registry.example:5000/feed` parses too, but as a scheme without a host. */
export function hostOf(url = ''): string {
  try {
    return new URL(url).host || url
  } catch {
    return url
  }
}

export const sourceLine = (source: CatalogueSource): Message => ({
  key: 'admin.integrations.catalogueSource',
  params: { source: translate(catalogueSourceLabels[source]) },
})

const sum = (name: string, params: MessageParams = {}): Message => ({ key: `admin.integrations.sum.${name}`, params })

function serviceSummary(connection: IntegrationHealth | undefined): Message {
  if (!connection) return sum('off')
  const { mode, url, compat } = connection
  // A sentence that ends in "version" looks cut off.
  const version = compat.version ?? '—'
  return mode === 'bundled' ? sum('bundled', { version }) : sum('existing', { host: hostOf(url), version })
}

/** The second line of a row; without settings they are still being read. */
export function rowSummary(
  { item, page }: IntegrationListRow,
  overview: IntegrationOverview,
  settings: ProviderSettings | undefined,
): Message | undefined {
  // Before the settings are read, each of these is undefined, just like one whose own request
  // failed.
  const { mail, google, music, push, webhook, feed } = settings ?? {}
  if (item?.service) return serviceSummary(item.connection)
  switch (page) {
    case 'tmdb':
      return sourceLine(overview.catalogue_source)
    case 'mail':
      // Unread mail settings give no line at all, while `none` gives the line for mail turned off.
      if (!mail || mail.provider === 'none') return mail && sum('mailOff')
      return sum('mail', { provider: translate(mailProviderLabels[mail.provider]), sender: mail.sender_address ?? '' })
    case 'google':
      return google && sum(google.enabled ? 'googleOn' : 'googleOff')
    case 'musicbrainz':
      return settings && (music?.contact ? sum('contact', { contact: music.contact }) : sum('noContact'))
    case 'web_push':
      return push && (push.subject ? sum('push', { subject: push.subject }) : sum('noContact'))
    case 'jellyfin_webhook':
      return webhook && sum(webhook.token_set ? 'tokenSet' : 'tokenMissing')
    case 'update_feed':
      // A feed that is not available gets no line, just like one not yet read.
      if (!feed?.available) return
      return sum(feed.pinned ? 'feedPinned' : 'feed', { channel: feed.channel, host: hostOf(feed.repository) })
    case 'env':
      return sum('env', { url: overview.deployment.public_url })
    default:
      return
  }
}
