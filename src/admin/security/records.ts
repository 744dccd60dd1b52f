export type GeoipProvider = 'dbip' | 'maxmind'
export type GeoipRefreshError = 'none' | 'cache' | 'download' | 'invalid' | 'install' | 'maxmind_refused'

interface GeoipChoice {
  /** Owners are told of a sign-in from a new country. */
  enabled: boolean
  provider: GeoipProvider
  account_id?: string | undefined
}

export interface GeoipBody extends GeoipChoice {
  /** Absent: the stored one stays. */
  license_key?: string
}

/** The licence key never comes back. */
export interface GeoipSettings extends GeoipChoice {
  license_key_set: boolean
  edition_date?: string
  last_refresh?: string
  refresh_error?: GeoipRefreshError
  /** What MaxMind answered when it refused the key. */
  provider_status?: number
}
