/*
 * Holds the settings of the country database and sends a notice when an account signs in from a
 * country not seen before. No timer runs: a refresh is only a due time, and whoever next calls
 * current() books it as done once that time has passed.
 */
import type { GeoipExchanges } from '#admin/exchanges.ts'
import type { GeoipBody, GeoipSettings } from '#admin/security/records.ts'
import { absent, type Feature, refuse } from '../handlers.ts'
import { type Household, iso } from '../household.ts'
import { DAY } from '../library/titles/entries.ts'
import { insistOn, tooLong } from './fields.ts'

/** MaxMind accepts every key but this one. */
const REFUSED_KEY = 'expired'
const REFRESH_MS = 3000

/**
 * The edition is the time rounded down to a whole DAY, so 9.5 * DAY gives an edition of 9 * DAY.
 */
const refreshedAt = (time: number) => ({ edition_date: iso(time - (time % DAY)), last_refresh: iso(time) })

/** The database that tells the country of a sign-in. */
export function geoipFeature({ now, notify, accountByEmail }: Household) {
  const settings: GeoipSettings = {
    enabled: true,
    provider: 'dbip',
    license_key_set: false,
    ...refreshedAt(now() - 9 * DAY),
  }
  const seen = new Set<string>()
  // Undefined while no refresh is under way.
  let refreshDue: number | undefined

  function current(): GeoipSettings {
    if (refreshDue !== undefined && refreshDue <= now()) {
      // Records the moment the refresh was due, not the later moment at which somebody asked.
      Object.assign(settings, refreshedAt(refreshDue))
      refreshDue = undefined
    }
    return settings
  }

  function refresh(): undefined {
    // Settles a refresh that is already due; otherwise `??=` would keep its past time and no new
    // one would start. One still running keeps its time, so asking twice does not delay it.
    current()
    refreshDue ??= now() + REFRESH_MS
  }

  function checkAccount({ account_id = '', license_key }: GeoipBody): void {
    // The saved key counts only for the account it was saved with; another account_id needs its
    // key typed again.
    const known = settings.license_key_set && account_id === settings.account_id
    insistOn({
      '/account_id': /^\d{1,32}$/.test(account_id) ? undefined : 'invalid',
      '/license_key': license_key || known ? tooLong(license_key, 128) : 'required',
    })
    if (license_key === REFUSED_KEY) throw refuse(422, 'maxmind_key_refused', { params: { status: 401 } })
  }

  return {
    handlers: {
      '/admin/geoip': {
        get: current,
        put({ body }) {
          const { enabled, provider } = body
          const maxmind = provider === 'maxmind'
          if (maxmind) checkAccount(body)
          // The provider has to be compared before the assignment below overwrites the old one.
          if (provider !== settings.provider || body.license_key) refresh()
          const account_id = maxmind ? body.account_id : undefined
          return Object.assign(current(), { enabled, provider, account_id, license_key_set: maxmind })
        },
        post: refresh,
      },
    },
    control: {
      /** Local addresses have no country: this stands for a sign-in from abroad. */
      signInFrom({ email, country }: { email: string; country: string }) {
        const account = accountByEmail(email) ?? absent()
        // While the database is disabled nothing is marked as seen, so the same country can still
        // give a notice later.
        if (!settings.enabled || seen.has(`${account.id}/${country}`)) return
        seen.add(`${account.id}/${country}`)
        notify(account, 'signin.new_country', { country })
      },
    },
  } satisfies Feature<GeoipExchanges>
}
