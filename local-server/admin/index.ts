/*
 * Builds the admin features and returns them as one list. Some features work on others, so the
 * order of creation matters: jobs and storage come before alerts, jobs before resources, and
 * backups before updates. The household is the state they share.
 */
import type { AdminJob } from '#admin/jobs/records.ts'
import type { Provider } from '../accounts/sign-in/providers.ts'
import type { Household } from '../household.ts'
import type { Library } from '../library/library.ts'
import type { PlaySession } from '../playback/sessions.ts'
import type { Links } from '../social/links.ts'
import { alertsFeature } from './alerts.ts'
import { backupsFeature } from './backups.ts'
import { geoipFeature } from './geoip.ts'
import { guestFeature } from './guest.ts'
import { jobsFeature } from './jobs.ts'
import { limitsFeature } from './limits.ts'
import { providersFeature } from './providers.ts'
import { resourcesFeature } from './resources.ts'
import { storageFeature } from './storage.ts'
import { updatesFeature } from './updates/index.ts'

/** The server's own operations, a feature for each subject of the console. */
export function adminFeatures(
  household: Household,
  library: Library,
  playing: () => PlaySession[],
  cleanups: () => AdminJob[],
  links: Links,
  providers: Map<string, Provider>,
) {
  const jobs = jobsFeature(household, library, cleanups)
  const storage = storageFeature(household, library)
  const backups = backupsFeature(household)
  const resources = resourcesFeature(household, library, jobs, playing)
  const alerts = alertsFeature(household, storage, jobs)
  const guest = guestFeature(household, library, links)
  // Passes a function rather than a number, so the count of sessions is taken when updates asks
  // for it and not at start.
  const updates = updatesFeature(household, backups, () => playing().length)
  const settings = [limitsFeature(household), providersFeature(providers), guest, geoipFeature(household)] as const
  // `as const` keeps a tuple, so the type of each feature survives instead of merging into one
  // union.
  return [resources, storage, jobs, backups, alerts, updates, ...settings] as const
}
