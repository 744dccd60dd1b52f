import type { Message, MessageParams } from '#core/api/errors.ts'
import type { ProductId } from '../products.ts'

export type CheckTone = 'ok' | 'warn' | 'bad'

export type ServiceId =
  'engine' | 'transcoder' | 'requests' | 'radarr' | 'sonarr' | 'lidarr' | 'prowlarr' | 'download_client'

/** Run by the server itself, reached at an address, or done without. */
export type ServiceMode = 'bundled' | 'existing' | 'none'

export type IntegrationFeature =
  | 'adaptive-hls'
  | 'engine-hls'
  | 'import-exclusions'
  | 'indexer-sync'
  | 'items-api'
  | 'movie-api'
  | 'music-api'
  | 'playback-info'
  | 'queue-status'
  | 'remove-with-data'
  | 'requests-api'
  | 'series-api'
  | 'shared-sessions'
  | 'subtitle-extraction'
  | 'torrent-api'
  | 'user-permissions'
  | 'trickplay'

/** A credential that is left out stays as the server holds it. */
export interface ServiceConnectionBody {
  mode: ServiceMode
  url?: string
  api_key?: string
  username?: string
  password?: string
}

/** A saved connection. Credentials never come back with it. */
export interface ServiceSettings {
  /** Absent while the service was never saved. */
  mode?: ServiceMode
  url?: string
  username?: string
  api_key_set: boolean
  password_set: boolean
}

export type CompatStatus = 'ok' | 'untested' | 'below_min' | 'known_bad' | 'unknown'

/** What a companion service's version means for the server. */
export interface CompatInfo {
  status?: CompatStatus
  version?: string
  known_bad_reason?: string
  min?: string
  max?: string
  recommended?: string
  message_key?: string
  params?: MessageParams
  disabled_features?: string[]
}

/** The server's result of testing the connection to a companion service. */
export interface ServiceCheck {
  ok: boolean
  reason?: string
  version?: string
  message_key?: string
  params?: MessageParams
  compat?: CompatInfo
}

export interface HardwareCheck {
  status: 'usable' | 'not_reachable' | 'unverified'
  message_key?: string
  params?: MessageParams
}

/** Of the version that an administrator confirms for a service that cannot report its own. */
export type AdminVersionState = 'needed' | 'stale' | 'active' | 'ignored'

/** How a connected service was at its last check. */
export interface IntegrationHealth {
  service: ServiceId
  product: ProductId
  mode: Exclude<ServiceMode, 'none'>
  url?: string
  reachable: boolean
  compat: CompatInfo & { status: CompatStatus; disabled_features: IntegrationFeature[] }
  message_key?: string
  params?: MessageParams
  checked_at?: string
  admin_version?: string
  admin_version_state?: AdminVersionState
}

/** The result of a check that needs no title. */
export interface SimpleResult {
  ok: boolean
  tone?: CheckTone
  message: Message
}

export type MailProvider = 'resend' | 'smtp' | 'postmark' | 'mailgun' | 'sendgrid' | 'none'
export type SmtpSecurity = 'starttls' | 'tls' | 'none'

export interface GoogleSettings {
  enabled: boolean
  client_id?: string
  client_secret_set: boolean
  redirect_uri: string
}

export interface GoogleBody {
  enabled: boolean
  client_id?: string
  client_secret?: string
}
