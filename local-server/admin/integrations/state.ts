/*
 * Joins services, mail, audit and provider secrets into one object whose parts are shared by
 * reference. Whether Google sign-in is on lives in the household's settings, while its id and
 * secret live in `saved`, so `google` and `saveGoogle` bridge the two. Callers also write to
 * `saved` directly.
 */
import type { CatalogueSource, UpdateFeedSettings } from '#admin/integrations/records.ts'
import type { GoogleBody, GoogleSettings } from '#admin/services/records.ts'
import { randomToken } from '../../accounts/secrets.ts'
import type { Provider } from '../../accounts/sign-in/providers.ts'
import { invalid } from '../../handlers.ts'
import type { Household } from '../../household.ts'
import { createAudit } from './audit.ts'
import { createDelivery } from './mail.ts'
import { createServices } from './services.ts'

export type Integrations = ReturnType<typeof createIntegrations>

/** What the providers were given, secrets included. */
interface Saved {
  tmdb_key: string
  google: Omit<GoogleBody, 'enabled'>
  music_contact: string
  push_subject: string
  webhook_token: string
  feed: UpdateFeedSettings
}

/**
 * A function, not a constant: `saveGoogle` changes the nested `google` object, and a shared one
 * would carry the old id through a reset.
 */
const nothingSaved = (): Saved => ({
  tmdb_key: '',
  google: {},
  music_contact: '',
  push_subject: 'mailto:admin@orvan.test',
  webhook_token: '',
  feed: { available: true, pinned: false, channel: 'stable', repository: 'updates.orvan.test/orvan/releases' },
})

/** One state behind the wizard, the editors, the overview and the health list. */
export function createIntegrations(household: Household, providers: Map<string, Provider>) {
  const { settings } = household
  const services = createServices(household)
  const delivery = createDelivery(household)
  const audit = createAudit(household)
  const saved = nothingSaved()

  const google = (root: string): GoogleSettings => ({
    enabled: settings.google_signin,
    ...(saved.google.client_id && { client_id: saved.google.client_id }),
    client_secret_set: !!saved.google.client_secret,
    redirect_uri: `${settings.public_url ?? root}/api/v1/auth/oidc/google/callback`,
  })

  /** Those of the sign-in tab; Google has an item of its own. */
  const customProviders = () => [...providers.values()].filter(({ id }) => id !== 'google')

  return {
    customProviders,
    services,
    delivery,
    audit,
    saved,
    google,
    saveGoogle({ enabled, client_id, client_secret }: GoogleBody): void {
      // Checked before anything is written, so a refused body changes nothing. Further down, an
      // empty id or secret leaves the saved one as it was.
      if (enabled && !client_id) throw invalid({ '/client_id': 'required' })
      if (client_id) saved.google.client_id = client_id
      if (client_secret) saved.google.client_secret = client_secret
      settings.google_signin = enabled
    },
    catalogueSource(): CatalogueSource {
      // A saved key settles it without looking at `requests`, whose health counts only when there
      // is no key.
      if (saved.tmdb_key) return 'tmdb'
      return services.health('requests')?.reachable ? 'seerr' : 'none'
    },
    rotateWebhook(): string {
      saved.webhook_token = randomToken()
      return saved.webhook_token
    },
    /** As on a server that was just installed. */
    clear(): void {
      services.clear()
      audit.clear()
      // `customProviders` builds a new array, so deleting from the map while looping skips nobody.
      // Google's entry stays and is turned off below.
      for (const { id } of customProviders()) providers.delete(id)
      delivery.save({ provider: 'none' })
      // Refilled in place, because others hold a reference to this same object.
      Object.assign(saved, nothingSaved())
      settings.google_signin = false
    },
  }
}
