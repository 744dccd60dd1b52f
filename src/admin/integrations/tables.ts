/*
 * Holds the fixed lists of pages, groups, statuses and providers, with the translation keys that
 * belong to them. Types are derived from the lists where possible, so a new page or group is added
 * in one place. `labels` and `stops` build keys by pattern, which means that each entry needs a
 * text under exactly that key.
 */
import type { Tone } from '../parts/tones.ts'
import type { MailProvider, ServiceId } from '../services/records.ts'
import { serviceIds } from '../services/tables.ts'
import type { CatalogueSource, IntegrationStatus } from './records.ts'

/**
 * `labels('channel', ['beta'])` gives `beta` the key `admin.integrations.channel.beta`. The cast
 * is needed because `Object.fromEntries` forgets the names of the keys.
 */
const labels = <Key extends string>(family: string, keys: readonly Key[]) =>
  Object.fromEntries(keys.map((key) => [key, `admin.integrations.${family}.${key}`])) as Record<Key, string>

export const integrationPages = [
  ...serviceIds,
  ...(['tmdb', 'mail', 'google', 'musicbrainz', 'web_push', 'jellyfin_webhook', 'update_feed', 'env'] as const),
]

export type IntegrationPage = (typeof integrationPages)[number]

/**
 * The list shows its groups in this order.
 */
export const integrationGroups = ['services', 'catalogue', 'signin', 'updates'] as const

export type IntegrationGroup = (typeof integrationGroups)[number]

export const LIST_PATH = '/admin/integrations'
/** Custom sign-in providers are edited in a tab of their own. */
export const PROVIDERS_PATH = '/admin?tab=signin'

/**
 * As a `Record` it must name every status, so a new one fails to compile until its tone is chosen.
 * The status labels take their keys from here.
 */
export const integrationStatusTones: Record<IntegrationStatus, Tone | undefined> = {
  connected: 'ok',
  configured: 'ok',
  not_checked: undefined,
  unreachable: 'bad',
  disconnected: undefined,
  unavailable: 'warn',
}

export const integrationStatusLabels = labels('status', Object.keys(integrationStatusTones) as IntegrationStatus[])

/**
 * The compiler does not notice a provider left out here; its label would then be undefined.
 */
export const mailProviders: readonly MailProvider[] = ['resend', 'smtp', 'postmark', 'mailgun', 'sendgrid', 'none']
export const mailProviderLabels = labels('provider', mailProviders)

export const catalogueSourceLabels = labels<CatalogueSource>('source', ['tmdb', 'seerr', 'none'])

/** The names of the connections that are no companion services. */
export const nameKeys = new Map([
  ['tmdb', 'admin.integrations.tmdb'],
  ['musicbrainz', 'admin.integrations.musicbrainz'],
  ['cover_art_archive', 'admin.integrations.coverArt'],
  ['mail', 'admin.integrations.mail'],
  ['google', 'admin.integrations.google'],
  ['web_push', 'admin.integrations.webPush'],
  ['jellyfin_webhook', 'admin.integrations.webhook'],
  ['update_feed', 'admin.integrations.feed'],
  ['updater', 'admin.integrations.updater'],
  ['env', 'admin.integrations.deployment'],
])

/**
 * Numbered from one: `stops('prowlarr', 1)` gives `admin.integrations.off.prowlarr.1`. The length
 * must be raised along with the texts, or the last ones are not shown.
 */
const stops = (list: string, length: number) =>
  Array.from({ length }, (_, i) => `admin.integrations.off.${list}.${i + 1}`)

/** What stops working without each service. */
export const serviceStops: Record<ServiceId, string[]> = {
  engine: [],
  transcoder: [],
  requests: stops('requests', 4),
  radarr: stops('radarr', 3),
  sonarr: stops('sonarr', 3),
  lidarr: stops('lidarr', 3),
  prowlarr: stops('prowlarr', 1),
  download_client: stops('download_client', 2),
}

export const mailStops = stops('mail', 5)

/**
 * Spread after the mail providers in `auditDetailLabels`, so for `none`, which both have, this
 * label wins.
 */
export const modeLabels = {
  bundled: 'admin.integrations.modeBundled',
  existing: 'admin.integrations.modeExisting',
  none: 'admin.integration.notConfigured',
}

export const channelLabels = labels('channel', ['stable', 'beta'])

/** Of the detail of an audit entry. */
export const auditDetailLabels = new Map(
  Object.entries({
    ...mailProviderLabels,
    ...modeLabels,
    ...channelLabels,
    ...labels('audit', ['enabled', 'disabled', 'key']),
  }),
)
