/*
 * Holds the public links that the server knows and narrows them to those of one title or list.
 * `load` fills the whole set together with the guest policy, and `links` is derived from it, so a
 * change has to touch the set alone. Each change runs through `#change`, which lets one through at
 * a time and turns a failure into a flag. The set is altered after the server has agreed, so a
 * failed change leaves it as it was.
 */
import { serverMeta } from '#core/app/meta.svelte.ts'
import { serverBase } from '#core/app/server.ts'
import { socialApi } from './api.ts'
import { linksOf, publicLinkUrl, withLink } from './links.ts'
import type { GuestPolicy, PublicLink, PublicLinkCreate } from './records.ts'

export interface LinkSubject {
  readonly kind: PublicLink['kind']
  readonly id: string
  /** What guests may be let watch of a title. */
  readonly parts: readonly { id: string; name: string }[]
}

/**
 * The server's own public address goes first; the base that this app uses stands in while the meta
 * data or that field is absent.
 */
export const linkAddress = (token: string): string => publicLinkUrl(token, serverMeta.meta?.public_url ?? serverBase())

/** The public links of a title or a list. One change at a time. */
export class PublicLinks {
  /**
   * Raw state notices a new array, not a change inside the old one, so each change must assign a
   * fresh one.
   */
  #all = $state.raw<PublicLink[]>()
  guest = $state.raw<GuestPolicy>()
  busy = $state(false)
  failed = $state(false)

  /** Absent until the server has answered. */
  readonly links = $derived.by(() => {
    const { kind, id, parts } = this.subject
    return this.#all && linksOf(this.#all, kind, id, parts)
  })

  constructor(readonly subject: LinkSubject) {}

  async load(): Promise<void> {
    try {
      const { links, guest } = await socialApi().publicLinks()
      this.guest = guest
      this.#all = links
    } catch {
      // Empty instead of absent, so that `links` no longer reads as waiting; `failed` tells the
      // difference.
      this.#all = []
      this.failed = true
    }
  }

  create(link: PublicLinkCreate): Promise<PublicLink | undefined> {
    return this.#change(async () => {
      const made = await socialApi().createPublicLink(link)
      // A link can be made before `load` has answered, and then starts the set.
      this.#all = withLink(this.#all ?? [], made)
      return made
    })
  }

  revoke(link: PublicLink): Promise<PublicLink | undefined> {
    return this.#change(async () => {
      await socialApi().revokePublicLink(link.id)
      this.#all = this.#all?.filter(({ id }) => id !== link.id)
      return link
    })
  }

  removeDevice(link: PublicLink, deviceId: string): Promise<PublicLink | undefined> {
    const devices = link.devices?.filter(({ id }) => id !== deviceId) ?? []
    return this.#patch(link, { devices }, () => socialApi().removeGuestDevice(link.id, deviceId))
  }

  unlockPin(link: PublicLink): Promise<PublicLink | undefined> {
    // The same call as in `setPin`, but with no PIN given.
    return this.#patch(link, { pin_locked: false }, () => socialApi().changeGuestPin(link.id))
  }

  setPin(link: PublicLink, pin: string): Promise<PublicLink | undefined> {
    const set = { pin_set: true, pin_locked: false, pin_short: false }
    return this.#patch(link, set, () => socialApi().changeGuestPin(link.id, pin))
  }

  #patch(link: PublicLink, changes: Partial<PublicLink>, work: () => Promise<unknown>) {
    return this.#change(async () => {
      await work()
      // Built on the link that the caller passed, not on the one in the set, so callers should
      // pass the current one.
      const next = { ...link, ...changes }
      this.#all = this.#all?.map((each) => (each.id === link.id ? next : each))
      return next
    })
  }

  /** Answers the link that it was about; nothing when it did not work. */
  async #change(work: () => Promise<PublicLink>): Promise<PublicLink | undefined> {
    // A second change is dropped, not queued. The caller gets undefined as after a failure, but
    // `failed` is left alone.
    if (this.busy) return
    this.busy = true
    this.failed = false
    try {
      return await work()
    } catch {
      this.failed = true
      return
    } finally {
      this.busy = false
    }
  }
}
