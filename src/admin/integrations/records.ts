import type { IntegrationHealth, MailProvider, ServiceCheck, ServiceId, SmtpSecurity } from '../services/records.ts'
import type { UpdateChannel } from '../updates/records.ts'

export type IntegrationStatus =
  'connected' | 'configured' | 'not_checked' | 'unreachable' | 'disconnected' | 'unavailable'

/** Where the catalogue of Discover comes from. */
export type CatalogueSource = 'tmdb' | 'seerr' | 'none'

export interface IntegrationItem {
  id: string
  /** Only for a companion service. */
  service?: ServiceId
  name?: string
  status: IntegrationStatus
  connection?: IntegrationHealth
}

export interface DeploymentInfo {
  public_url: string
  trusted_proxies: string[]
  cookie_domain: string
}

export interface IntegrationOverview {
  items: IntegrationItem[]
  deployment: DeploymentInfo
  catalogue_source: CatalogueSource
}

export type AuditAction = 'saved' | 'revealed' | 'rotated' | 'regenerated'

export interface AuditEntry {
  id: string
  at: string
  /** The administrator's name; may be empty. */
  actor: string
  action: AuditAction
  /** A detail of the change: the new mode, provider or channel. */
  mode?: string
}

interface MailFields {
  provider: MailProvider
  sender_name?: string
  sender_address?: string
  reply_to?: string
  host?: string
  security?: SmtpSecurity
  username?: string
  /** Mailgun's sending domain. */
  domain?: string
}

export interface MailSettings extends MailFields {
  port?: number
  /** For the saved provider. */
  secret_set: boolean
}

export interface MailBody extends MailFields {
  port?: number | null
  api_key?: string
  password?: string
}

export interface MailTest {
  connection: ServiceCheck
  /** The provider's own words. */
  provider_error?: string
}

export interface TmdbSettings {
  key_saved: boolean
  /** A key is in use, possibly one from the server's configuration. */
  key_configured: boolean
  catalogue_source: CatalogueSource
}

export interface MusicContact {
  contact: string
  user_agent: string
}

export interface WebPushSettings {
  subject: string
  key_set: boolean
}

export interface WebhookSettings {
  url: string
  token_set: boolean
}

export interface UpdateFeedBody {
  channel: UpdateChannel
  repository?: string
  signing_key?: string
}

export interface UpdateFeedSettings extends UpdateFeedBody {
  available: boolean
  /** Repository and key come from the start-up configuration. */
  pinned: boolean
}
