/*
 * Fills one household's integrations with sample connections, mail, Google and audit data. Most of
 * it goes through the ordinary save methods, so their validation applies to it too, while the TMDB
 * key and the music contact are written straight into the shared `saved` object. The audit entries
 * come last, with times counted back from the household's clock.
 */
import type { ServiceId } from '#admin/services/records.ts'
import { serviceProducts } from '#admin/services/tables.ts'
import type { Household } from '../../household.ts'
import type { Integrations } from './state.ts'

const DAY = 86_400_000

/** See `samples.ts` for what each host means. There is no download client. */
const ownServices: [ServiceId, string][] = [
  ['transcoder', 'silent.lan'],
  ['requests', 'attic.lan'],
  ['sonarr', 'new.lan'],
  ['lidarr', 'down.lan'],
  ['prowlarr', 'old.lan'],
]

/** A household with something of everything. */
export function seedIntegrations({ now }: Household, integrations: Integrations): void {
  const { services, delivery, audit, saved } = integrations
  for (const service of ['engine', 'radarr'] as const) services.save(service, { mode: 'bundled' })
  for (const [service, host] of ownServices) {
    const url = `http://${host}:${serviceProducts[service].port}`
    services.save(service, { mode: 'existing', url, api_key: `sample-${service}-key` })
  }
  delivery.save({ provider: 'resend', sender_name: 'Orvan', sender_address: 'home@orvan.test', api_key: 'sample-key' })
  integrations.saveGoogle({ enabled: true, client_id: 'sample.apps.orvan.test', client_secret: 'sample-secret' })
  integrations.rotateWebhook()
  saved.tmdb_key = '0123456789abcdef'.repeat(2)
  saved.music_contact = 'anna@orvan.test'

  const anna = 'Anna Morozova'
  // More than a page of them, the oldest by somebody whose account is gone.
  for (let weeks = 12; weeks > 0; weeks--) {
    // Runs from 85.2 days ago (12 × 7.1) to 7.1 days ago, so these entries are added oldest first.
    const at = now() - weeks * 7.1 * DAY
    // Weeks 10, 7, 4 and 1 land here whatever their age, which leaves the blank name to weeks 12,
    // 11 and 9.
    if (weeks % 3 === 1) audit.add('sonarr', anna, 'revealed', undefined, at)
    else audit.add('sonarr', weeks > 8 ? '' : anna, 'saved', weeks === 12 ? 'bundled' : 'existing', at)
  }
  audit.add('mail', anna, 'saved', 'resend', now() - 40 * DAY)
  audit.add('tmdb', anna, 'saved', 'key', now() - 33 * DAY)
  audit.add('google', anna, 'saved', 'enabled', now() - 21 * DAY)
  audit.add('jellyfin_webhook', anna, 'rotated', undefined, now() - 9 * DAY)
}
