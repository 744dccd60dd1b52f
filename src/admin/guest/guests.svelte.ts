/*
 * Holds the guest settings and links as one reading and sends changes to them. A save or a revoke
 * runs through the shared `attempt`, and once the server has answered, `#keep` merges the changed
 * half into the reading instead of fetching both again.
 */
import { Attempt } from '#core/ui/attempt.svelte.ts'
import type { Draft } from '#core/ui/draft.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { guestAdminApi } from './api.ts'
import type { GuestSettings, WatchableLink } from './records.ts'

/** What guests may do, and the links that let them. */
export class Guests {
  /** Both or neither. */
  readonly reading = new Reading(async () => {
    const [settings, { links }] = await Promise.all([this.#api.settings(), this.#api.links()])
    return { settings, links }
  })
  readonly attempt = new Attempt(() => ({ key: 'admin.guest.error' }))

  #api = guestAdminApi()

  save(draft: Draft<GuestSettings, GuestSettings>): Promise<boolean> {
    return this.attempt.change(async () => {
      this.#keep({ settings: await draft.save(this.#api.settings, this.#api.putSettings) })
      return { key: 'admin.guest.saved' }
    })
  }

  revoke(id: string): Promise<boolean> {
    return this.attempt.run(async () => {
      await this.#api.revoke(id)
      // Filters the links as they stand after the answer, so a reading that was replaced during
      // the request is not undone.
      this.#keep({ links: this.reading.value?.links.filter((link) => link.id !== id) ?? [] })
    })
  }

  #keep(part: { settings: GuestSettings } | { links: WatchableLink[] }): void {
    const { value } = this.reading
    // Without a loaded value there is no other half to merge with, so the part is dropped.
    if (value) this.reading.set({ ...value, ...part })
  }
}
