import { ApiError } from '#core/api/errors.ts'
import { session } from '#core/app/session.svelte.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { devicesApi } from '../../api/devices.ts'
import type { Device } from '../../records.ts'
import { authErrorMessage } from '../../signin/checks.ts'
import { PanelState } from '../panel.svelte.ts'

/** The hub knows at once who comes and goes; without it the server's list has to do. */
export const isOnline = ({ id, online }: Device): boolean => (hub.status === 'open' ? hub.presence.has(id) : online)

/** The devices the account signed in on. */
export class Devices extends PanelState {
  list = new Reading(async () => (await devicesApi().list()).items)
  /** What is being done to one of them: no two are worked on at a time. */
  open = $state.raw<{ id: string; step: 'rename' | 'remove' }>()
  name = $state('')
  badName = $state(false)

  startRename({ id, name }: Device): void {
    this.#start(id, 'rename')
    this.name = name
    this.badName = false
  }
  startRemoval({ id }: Device): void {
    this.#start(id, 'remove')
  }
  #start(id: string, step: 'rename' | 'remove'): void {
    this.open = { id, step }
    this.clear()
  }
  close(): void {
    this.open = undefined
  }

  async rename({ id }: Device): Promise<void> {
    this.badName = false
    const done = await this.change(
      async () => {
        await devicesApi().rename(id, this.name)
        void this.list.load()
        return { key: 'auth.devices.renamed' }
      },
      (error) => {
        this.badName = error instanceof ApiError && error.status === 422
        return this.badName ? undefined : authErrorMessage(error)
      },
    )
    if (done) this.close()
  }

  async remove({ id, name: device, current }: Device): Promise<boolean> {
    const removed = await this.change(async () => {
      await devicesApi().remove(id)
      return { key: 'auth.devices.removed', params: { device } }
    }, authErrorMessage)
    if (removed) {
      this.close()
      this.list.set((this.list.value ?? []).filter((other) => other.id !== id))
    }
    // It was this page's own sign-in that ended.
    if (removed && current) session.expired()
    else void this.list.load()
    return removed
  }
}
