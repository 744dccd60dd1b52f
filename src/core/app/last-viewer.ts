import { keep, readKept } from '../plain/storage.ts'
import { shellLink } from '../platform/native-shell.ts'

const PROFILE_KEY = 'orvan.offline.profile'
const ACCOUNTS_KEY = 'orvan.offline.profiles'

const isText = (value: unknown) => typeof value === 'string'
const isTable = (value: unknown): value is Record<string, string> => typeof value === 'object' && value !== null

/** The profiles that this device has known, by id, with the account of each. */
const accounts = () => readKept(ACCOUNTS_KEY, isTable) ?? {}

/** In an app each server has its own last profile; without a server it is the last one of all. */
const profileKey = () => (shellLink.serverId ? `${PROFILE_KEY}.${shellLink.serverId}` : PROFILE_KEY)

/** The profile chosen last on this device, in whatever tab; empty when there was none. */
export const lastProfile = (): string => readKept(profileKey(), isText) ?? ''

export function rememberProfile(profile: string): void {
  for (const key of new Set([profileKey(), PROFILE_KEY])) if (readKept(key, isText) !== profile) keep(key, profile)
}

export const accountOf = (profile: string): string | undefined => accounts()[profile]

/** Notes the profiles that an account has now. Answers those that it has had on this device, and has no more. */
export function noteProfiles(account: string, profiles: readonly { id: string }[]): string[] {
  const known = accounts()
  const now = Object.fromEntries(profiles.map(({ id }) => [id, account]))
  if (profiles.some(({ id }) => known[id] !== account)) keep(ACCOUNTS_KEY, { ...known, ...now })
  return Object.keys(known).filter((id) => known[id] === account && !(id in now))
}
