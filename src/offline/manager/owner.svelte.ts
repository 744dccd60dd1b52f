import { connectivity } from '#core/app/connectivity.svelte.ts'
import { serverMeta } from '#core/app/meta.svelte.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { shellLink } from '#core/platform/native-shell.ts'
import type { DownloadRecord } from '../records.ts'
import { keep, readKept } from './tools.ts'

const PROFILE_KEY = 'orvan.offline.profile'
const SERVER_KEY = 'orvan.offline.server'

const ACCOUNTS_KEY = 'orvan.offline.accounts'

const isTable = (value: unknown): value is Record<string, string> => typeof value === 'object' && value !== null

const keptText = (key: string) => readKept(key, (value) => typeof value === 'string') ?? ''

/** In an app with several servers each has its own last profile. */
const profileKey = () => (shellLink.serverId ? `${PROFILE_KEY}.${shellLink.serverId}` : PROFILE_KEY)
const keptProfile = () => keptText(profileKey()) || keptText(PROFILE_KEY)

/** Whose downloads the page shows, and for whom it may speak to the server. */
export class Owner {
  #serverId = $state(shellLink.serverId ?? keptText(SERVER_KEY))
  // No state: a getter writes it.
  #lastProfile = keptProfile()

  get serverId(): string {
    return this.#serverId
  }

  /** The chosen profile, else the last one: its downloads stay within reach without a network or a sign-in. */
  get profileId(): string {
    const chosen = profileState.current?.id
    if (chosen && chosen !== this.#lastProfile) this.noteChoice()
    return this.#lastProfile
  }

  noteChoice(): void {
    const chosen = profileState.current?.id
    if (!chosen) return
    this.#lastProfile = chosen
    keep(profileKey(), chosen)
  }

  /** Whether the server is known now. */
  learnServer(): boolean {
    const id = serverMeta.meta?.instance_id
    if (id && id !== this.#serverId) {
      this.#serverId = id
      keep(SERVER_KEY, id)
    }
    return !!id
  }

  /**
   * The profile for which the server would take a request now; nothing when it cannot be asked. All tabs share the
   * server's choice, so a tab that still shows the profile before must keep silent.
   */
  speaker(): string | undefined {
    if (!connectivity.online || session.status !== 'signedIn' || !profileState.current) return
    return this.#isLeftBehind() ? undefined : this.profileId
  }

  /** For what the user asks for here: another profile must not get it. */
  demandSpeaker(): void {
    if (this.#isLeftBehind()) throw new Error('another profile was chosen in another tab')
  }

  /** Another tab has chosen a profile since. */
  #isLeftBehind(): boolean {
    const { profileId } = this
    return (keptProfile() || profileId) !== profileId
  }

  speaksFor(profileId: string): boolean {
    return this.speaker() === profileId
  }

  /** The profiles that the account has had on this device and has no more. Those of other accounts are none of these. */
  goneProfiles(): string[] {
    const account = session.account?.id
    const ids = profileState.items.map(({ id }) => id)
    if (!account || ids.length === 0) return []
    const accounts = readKept(ACCOUNTS_KEY, isTable) ?? {}
    keep(ACCOUNTS_KEY, { ...accounts, ...Object.fromEntries(ids.map((id) => [id, account])) })
    return Object.keys(accounts).filter((id) => accounts[id] === account && !ids.includes(id))
  }

  /** Not an import from another server. */
  isOfServer({ serverId }: DownloadRecord): boolean {
    return !serverId || !this.#serverId || serverId === this.#serverId
  }
}
