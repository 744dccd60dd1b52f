/*
 * Translates between the stored country lookup settings and their form, and picks the texts for
 * its button and failures. `toGeoipForm` opens the form and `geoipBody` makes the request from it,
 * while the last two functions word a failed refresh and a failed change.
 */
import { hasCode, type Message } from '#core/api/errors.ts'
import type { GeoipBody, GeoipProvider, GeoipRefreshError, GeoipSettings } from './records.ts'

export interface GeoipForm {
  provider: GeoipProvider
  account: string
  key: string
}

export const providerKeys: Record<GeoipProvider, { label: string; hint: string; credit: string }> = {
  dbip: { label: 'admin.geoip.dbip', hint: 'admin.geoip.dbipHint', credit: 'admin.geoip.credit.dbip' },
  maxmind: { label: 'admin.geoip.maxmind', hint: 'admin.geoip.maxmindHint', credit: 'admin.geoip.credit.maxmind' },
}

/**
 * A refusal shares the download text, which is used when no status came with it.
 */
const refreshErrorKeys: Record<GeoipRefreshError, string> = {
  none: 'admin.geoip.error.none',
  cache: 'admin.geoip.error.cache',
  download: 'admin.geoip.error.download',
  invalid: 'admin.geoip.error.invalid',
  install: 'admin.geoip.error.install',
  maxmind_refused: 'admin.geoip.error.download',
}

/**
 * The key starts empty because the server never returns it.
 */
export const toGeoipForm = ({ provider, account_id = '' }: GeoipSettings): GeoipForm => ({
  provider,
  account: account_id,
  key: '',
})

/**
 * `enabled` comes from the settings, so saving the form doesn't switch the alerts. An empty key is
 * left out, which keeps the stored one.
 */
export const geoipBody = ({ enabled }: GeoipSettings, { provider, account, key }: GeoipForm): GeoipBody =>
  provider === 'maxmind'
    ? { enabled, provider, account_id: account, ...(key && { license_key: key }) }
    : { enabled, provider }

/** A stored key belongs to the stored account. */
export const needsKey = (settings: GeoipSettings, { account }: GeoipForm): boolean =>
  !settings.license_key_set || account !== (settings.account_id ?? '')

export function submitKey({ license_key_set }: GeoipSettings, { provider, key }: GeoipForm): string {
  if (provider !== 'maxmind' || !key) return 'admin.geoip.save'
  return license_key_set ? 'admin.geoip.replace' : 'admin.geoip.check'
}

const keyRefused = (status: number): Message => ({ key: 'error.maxmind_key_refused', params: { status } })

/**
 * A missing error counts as 'none'; a code that the table lacks gets the download text.
 */
export function lastError({ refresh_error = 'none', provider_status }: GeoipSettings): Message {
  if (refresh_error === 'maxmind_refused' && provider_status) return keyRefused(provider_status)
  return { key: refreshErrorKeys[refresh_error] ?? refreshErrorKeys.download }
}

/**
 * `status` is `false` for any other error, so the type check covers that case and a missing number
 * alike.
 */
export function changeFailure(error: unknown): Message {
  const status = hasCode(error, 'maxmind_key_refused') && error.params?.status
  return typeof status === 'number' ? keyRefused(status) : { key: 'admin.geoip.changeFailed' }
}
