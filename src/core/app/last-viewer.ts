import { keep, readKept } from '../plain/storage.ts'
import { shellLink } from '../platform/native-shell.ts'

const PROFILE_KEY = 'orvan.offline.profile'
/** Holds what `PROFILE_KEY` does, unless that is a child's. */
const GROWN_UP_KEY = 'orvan.offline.grownup'
const ACCOUNTS_KEY = 'orvan.offline.profiles'

const isText = (value: unknown) => typeof value === 'string'
const isTable = (value: unknown): value is Record<string, string> => typeof value === 'object' && value !== null

/** The profiles that this device has known, by id, with the account of each. */
const accounts = () => readKept(ACCOUNTS_KEY, isTable) ?? {}

/** In an app each server has its own last profile; without a server it is the last one of all. */
const own = (key: string) => (shellLink.serverId ? `${key}.${shellLink.serverId}` : key)

/** The profile chosen last on this device, in whatever tab; empty when there was none. */
export const lastProfile = (): string => readKept(own(PROFILE_KEY), isText) ?? ''

/** Whether that was certainly no child's. */
export const wasGrownUp = (): boolean => lastProfile() !== '' && readKept(own(GROWN_UP_KEY), isText) === lastProfile()

function note(name: string, profile: string): void {
  for (const key of new Set([own(name), name])) if (readKept(key, isText) !== profile) keep(key, profile)
}

export function rememberProfile({ id, kids }: { id: string; kids: boolean }): void {
  note(PROFILE_KEY, id)
  note(GROWN_UP_KEY, kids ? '' : id)
}

export const accountOf = (profile: string): string | undefined => accounts()[profile]

/** Those that an account has, or has had, as far as this device knows. */
export const profilesOf = (account: string | undefined): string[] =>
  Object.entries(accounts()).flatMap(([profile, of]) => (of === account ? profile : []))

/** Notes the profiles that an account has now. Answers those that it has had on this device, and has no more. */
export function noteProfiles(account: string, profiles: readonly { id: string }[]): string[] {
  const known = accounts()
  const now = Object.fromEntries(profiles.map(({ id }) => [id, account]))
  if (profiles.some(({ id }) => known[id] !== account)) keep(ACCOUNTS_KEY, { ...known, ...now })
  return profilesOf(account).filter((id) => !(id in now))
}
