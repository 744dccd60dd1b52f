import type { ServiceId, ServiceMode, SmtpSecurity } from './records.ts'

/** In the order in which they are shown and saved. */
export const serviceIds: readonly ServiceId[] = [
  'engine',
  'transcoder',
  'requests',
  'radarr',
  'sonarr',
  'lidarr',
  'prowlarr',
  'download_client',
]

export const isServiceId = (id: string): id is ServiceId => serviceIds.includes(id as ServiceId)

/** The services that the server can do without. */
export const noneAllowedServices: readonly ServiceId[] = ['download_client']

export const modesOf = (service: ServiceId): ServiceMode[] =>
  noneAllowedServices.includes(service) ? ['bundled', 'existing', 'none'] : ['bundled', 'existing']

/** It signs in with a user name and a password; all others take an API key. */
export const takesPassword = (service: ServiceId): boolean => service === 'download_client'

/** The product that fills each role, and its usual port. */
export const serviceProducts: Record<ServiceId, { product: string; port: number }> = {
  engine: { product: 'Jellyfin', port: 8096 },
  transcoder: { product: 'Rendvik', port: 7666 },
  requests: { product: 'Seerr', port: 5055 },
  radarr: { product: 'Radarr', port: 7878 },
  sonarr: { product: 'Sonarr', port: 8989 },
  lidarr: { product: 'Lidarr', port: 8686 },
  prowlarr: { product: 'Prowlarr', port: 9696 },
  download_client: { product: 'qBittorrent', port: 8080 },
}

export const serviceLabelKeys = Object.fromEntries(serviceIds.map((id) => [id, `admin.service.${id}`])) as Record<
  ServiceId,
  string
>

export const smtpSecurities: readonly SmtpSecurity[] = ['starttls', 'tls', 'none']
