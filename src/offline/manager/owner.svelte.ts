import { connectivity } from '#core/app/connectivity.svelte.ts'
import { noteProfiles } from '#core/app/last-viewer.ts'
import { serverMeta } from '#core/app/meta.svelte.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { keep, readKept } from '#core/plain/storage.ts'
import { shellLink } from '#core/platform/native-shell.ts'
import type { DownloadRecord } from '../records.ts'

const SERVER_KEY = 'orvan.offline.server'

/** Whose downloads the page shows, and for whom it may speak to the server. */
export class Owner {
  #serverId = $state(shellLink.serverId ?? readKept(SERVER_KEY, (value) => typeof value === 'string') ?? '')

  get serverId(): string {
    return this.#serverId
  }

  get profileId(): string {
    return viewer.profile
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

  /** The profile for which the server would take a request now; nothing when it cannot be asked. */
  speaker(): string | undefined {
    const isHeard = connectivity.online && session.status === 'signedIn' && viewer.isSure
    return (isHeard && viewer.profile) || undefined
  }

  speaksFor(profileId: string): boolean {
    return this.speaker() === profileId
  }

  /**
   * Before the server's word takes something from the device: whether it was said about this profile. A list that was
   * asked for in a moment when somebody else had signed in would lack everything.
   */
  async isMeant(profileId: string): Promise<boolean> {
    return (await profileState.confirm()) && this.speaksFor(profileId)
  }

  /** For what the user asks for here: another profile must not get it. */
  async demandSpeaker(): Promise<void> {
    const isCurrent = viewer.asking()
    if ((viewer.isDoubted && !(await profileState.confirm())) || !isCurrent())
      throw new Error('another profile was chosen in another tab')
  }

  /** The profiles that the account has had on this device and has no more. Those of other accounts are none of these. */
  goneProfiles(): string[] {
    const { items } = profileState
    return viewer.isSure && viewer.account && items.length > 0 ? noteProfiles(viewer.account, items) : []
  }

  /** Not an import from another server. */
  isOfServer({ serverId }: DownloadRecord): boolean {
    return !serverId || !this.#serverId || serverId === this.#serverId
  }
}
