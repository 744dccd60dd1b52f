/** The server itself, the companions it drives, and the two parts of its update service. */
export type ProductId =
  | 'orvan'
  | 'jellyfin'
  | 'rendvik'
  | 'seerr'
  | 'radarr'
  | 'sonarr'
  | 'lidarr'
  | 'prowlarr'
  | 'qbittorrent'
  | 'orvan-updater'
  | 'updater-proxy'

/** Names that are the same in every language; the server and its update service are named by the catalogues. */
export const productNames: Partial<Record<ProductId, string>> = {
  jellyfin: 'Jellyfin',
  rendvik: 'Rendvik',
  seerr: 'Seerr',
  radarr: 'Radarr',
  sonarr: 'Sonarr',
  lidarr: 'Lidarr',
  prowlarr: 'Prowlarr',
  qbittorrent: 'qBittorrent',
}
