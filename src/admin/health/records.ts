import type { MessageParams } from '#core/api/errors.ts'

/** An address whose forwarded clients the server does not believe. */
export interface ProxyPeer {
  peer: string
  requests: number
  forwarded?: string
  /** Of a trusted proxy: `none` when it names no client, else the header it sends instead of the configured one. */
  sends?: string
}

export interface ProxyWarning {
  peers: ProxyPeer[]
}

export interface RecentError {
  at: string
  code: string
  source: string
  count: number
  message_key: string
  params?: MessageParams
}

export interface HealthReport {
  queue: { pending: number; failed_24h: number }
  proxy_warning?: ProxyWarning
  recent_errors: RecentError[]
}
