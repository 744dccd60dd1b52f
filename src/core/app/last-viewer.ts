import { local } from '../plain/storage.ts'
import { shellLink } from '../platform/native-shell.ts'

const PROFILE_KEY = 'orvan.offline.profile'
/** Not `orvan.offline.accounts`: there, earlier builds could mix up the accounts of a browser. */
const ACCOUNTS_KEY = 'orvan.offline.profiles'

function kept(key: string): unknown {
  try {
    return JSON.parse(local.get(key) ?? 'null')
  } catch {
    return
  }
}

const keep = (key: string, value: unknown) => local.set(key, JSON.stringify(value))

/** The profiles that this device has known, by id, with the account of each. */
function accounts(): Record<string, string> {
  const table = kept(ACCOUNTS_KEY)
  return typeof table === 'object' && table !== null ? (table as Record<string, string>) : {}
}

/** In an app each server has its own last profile; without a server it is the last one of all. */
const profileKey = () => (shellLink.serverId ? `${PROFILE_KEY}.${shellLink.serverId}` : PROFILE_KEY)

/** The profile chosen last on this device, in whatever tab; empty when there was none. */
export function lastProfile(): string {
  const profile = kept(profileKey())
  return typeof profile === 'string' ? profile : ''
}

export function rememberProfile(profile: string): void {
  for (const key of new Set([profileKey(), PROFILE_KEY])) if (kept(key) !== profile) keep(key, profile)
}

export const accountOf = (profile: string): string | undefined => accounts()[profile]

/** Notes the profiles that an account has now. Answers those that it has had on this device, and has no more. */
export function noteProfiles(account: string, profiles: readonly { id: string }[]): string[] {
  const known = accounts()
  const now = Object.fromEntries(profiles.map(({ id }) => [id, account]))
  if (profiles.some(({ id }) => known[id] !== account)) keep(ACCOUNTS_KEY, { ...known, ...now })
  return Object.keys(known).filter((id) => known[id] === account && !(id in now))
}
