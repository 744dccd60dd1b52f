import { createViewerChain } from '#core/app/begun.ts'
import { keep, readKept } from '#core/plain/storage.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import type { Owner } from './owner.svelte.ts'
import { background } from './server.ts'

const KEY = 'orvan.offline.deletes'

interface Deletion {
  profileId: string
  itemId: string
}

/** Tombstones: downloads that were deleted here, kept until the server has deleted them too. */
export class Deletions {
  readonly #owner: Owner
  readonly #inTurn = createViewerChain()
  /** When the server confirmed, by `<profile>/<item>`. */
  readonly #confirmed = new Map<string, number>()

  constructor(owner: Owner) {
    this.#owner = owner
  }

  deletes(): Deletion[] {
    return (readKept(KEY, Array.isArray) ?? []).filter((entry) => entry?.itemId)
  }

  queueDelete(profileId: string, itemId: string): void {
    this.#cancel(profileId, [itemId])
    keep(KEY, [...this.deletes(), { profileId, itemId }])
  }

  /** Whether a list that was asked for at that time may still name an item that the user has deleted. */
  outdates(askedAt: number, profileId: string, itemId: string): boolean {
    return this.#isPending(profileId, itemId) || (this.#confirmed.get(`${profileId}/${itemId}`) ?? 0) >= askedAt
  }

  /** Each in its own turn, so that a new download waits for one of them at most. */
  async sendDeletes(): Promise<void> {
    for (const deletion of this.deletes()) await this.#inTurn(() => this.#send(deletion))
  }

  /** Gets items anew while no deletion is on its way, and calls off those that wait for them. */
  supersede<T>(profileId: string, get: () => Promise<T>, itemIds: (got: T) => string[]): Promise<T> {
    return this.#inTurn(async () => {
      const got = await get()
      this.#cancel(profileId, itemIds(got))
      return got
    })
  }

  /** One that fails stays for the next time. */
  async #send({ profileId, itemId }: Deletion): Promise<void> {
    if (!this.#owner.speaksFor(profileId) || !this.#isPending(profileId, itemId)) return
    const removed = await background()
      .remove(itemId)
      .then(() => true, ignore)
    if (!removed) return
    this.#confirmed.set(`${profileId}/${itemId}`, Date.now())
    this.#cancel(profileId, [itemId])
  }

  #isPending(profileId: string, itemId: string): boolean {
    return this.deletes().some((entry) => entry.profileId === profileId && entry.itemId === itemId)
  }

  #cancel(profileId: string, itemIds: string[]): void {
    keep(
      KEY,
      this.deletes().filter((entry) => entry.profileId !== profileId || !itemIds.includes(entry.itemId)),
    )
  }
}
