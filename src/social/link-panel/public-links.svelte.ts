import { ApiError, isLost, type Message } from '#core/api/errors.ts'
import { serverMeta } from '#core/app/meta.svelte.ts'
import { serverBase } from '#core/app/server.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { socialApi } from '../api.ts'
import { linksFor, publicLinkUrl, upsertLink } from '../links.ts'
import type { GuestPolicy, PublicLink, PublicLinkCreate } from '../records.ts'

/** What the links show, and who wants to hear of them. */
export interface LinkHost {
  kind: PublicLink['kind']
  id: string
  /** What guests may be let watch of a title. */
  scope?: readonly { id: string; name: string }[]
  /** There is something in it to watch. */
  watchable?: boolean
  /** Holds a change back until those of the host are through. */
  inTurn?: (change: () => Promise<void>) => Promise<void>
  oncreated?: (link: PublicLink) => void
  onrevoked?: (link: PublicLink) => void
}

type Edit = (links: PublicLink[]) => PublicLink[]

const isGone = (error: unknown) => error instanceof ApiError && error.status === 404

const FAILURE = { key: 'social.share.error' }

export const linkAddress = (token: string): string => publicLinkUrl(token, serverMeta.meta?.public_url ?? serverBase())

/** The public links of a title or a list. One change at a time. */
export class PublicLinks {
  readonly attempt = new Attempt((error) => {
    // A link that nobody sees would go on letting people in, and one that has ended lets nobody in.
    if (isLost(error) || isGone(error)) void this.load()
    return FAILURE
  })

  /** The id of the link that was made last. */
  made = $state<string>()

  /** Kept apart from the reading, which may answer after them and still be older. */
  #edits = $state.raw<Edit[]>([])
  readonly #reading = new Reading(async () => {
    const known = this.#edits.length
    return { ...(await socialApi().publicLinks()), known }
  })

  /** Absent until the server has answered. */
  readonly links = $derived.by(() => {
    const { value, failed } = this.#reading
    if (!value && !failed && this.#edits.length === 0) return undefined
    const { kind, id, scope = [] } = this.host
    const since = this.#edits.slice(value?.known)
    const all = since.reduce((links, edit) => edit(links), value?.links ?? [])
    return linksFor(all, kind, id, scope)
  })

  constructor(readonly host: LinkHost) {}

  get guest(): GuestPolicy | undefined {
    return this.#reading.value?.guest
  }

  get failure(): Message | undefined {
    const isUnread = this.#reading.failed && !this.#reading.value
    return this.attempt.failure ?? (isUnread ? FAILURE : undefined)
  }

  load(): Promise<void> {
    return this.#reading.load()
  }

  create(wanted: PublicLinkCreate): Promise<boolean> {
    return this.#change(async () => {
      const link = await socialApi().createPublicLink(wanted)
      this.made = link.id
      this.#edit((links) => upsertLink(links, link))
      this.host.oncreated?.(link)
    })
  }

  revoke(link: PublicLink): Promise<boolean> {
    return this.#change(async () => {
      await socialApi().revokePublicLink(link.id)
      this.#edit((links) => links.filter(({ id }) => id !== link.id))
      this.host.onrevoked?.(link)
    })
  }

  removeDevice(link: PublicLink, deviceId: string): Promise<boolean> {
    const devices = link.devices?.filter(({ id }) => id !== deviceId) ?? []
    return this.#patch(link, { devices }, () => socialApi().removeGuestDevice(link.id, deviceId))
  }

  unlockPin(link: PublicLink): Promise<boolean> {
    return this.#patch(link, { pin_locked: false }, () => socialApi().changeGuestPin(link.id))
  }

  async setPin(link: PublicLink, pin: string): Promise<boolean> {
    const set = { pin_set: true, pin_locked: false, pin_short: false }
    const isSet = await this.#patch(link, set, () => socialApi().changeGuestPin(link.id, pin))
    // Who watches already goes on: the owner has to see them, to remove them.
    if (isSet) void this.load()
    return isSet
  }

  #patch({ id }: PublicLink, changes: Partial<PublicLink>, send: () => Promise<unknown>): Promise<boolean> {
    return this.#change(async () => {
      await send()
      this.#edit((links) => links.map((link) => (link.id === id ? { ...link, ...changes } : link)))
    })
  }

  #change(change: () => Promise<void>): Promise<boolean> {
    return this.attempt.run(() => this.host.inTurn?.(change) ?? change())
  }

  #edit(edit: Edit): void {
    this.#edits = [...this.#edits, edit]
  }
}
