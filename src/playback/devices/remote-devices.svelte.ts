import { devicesApi } from '#accounts/api/devices.ts'
import type { Device } from '#accounts/records.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { hub, type NowPlayingInfo } from '#core/hub/hub.svelte.ts'

/** Another device of the account that takes commands and playback. */
export interface RemoteTarget {
  device: Device
  playing: NowPlayingInfo | undefined
  /** When it last told, in the time of `performance.now()`. */
  heardAt: number
}

export interface PlayingDevice extends RemoteTarget {
  playing: NowPlayingInfo
}

class RemoteDevices {
  #devices = $state.raw<readonly Device[]>([])
  /** The hub's count of changes at the last read. */
  #seen: number | undefined
  #reading = false

  readonly items: RemoteTarget[] = $derived.by(() => {
    return this.#devices.flatMap((device) => {
      const presence = hub.presence.get(device.id)
      const ready = presence && !device.current && device.signed_in && device.capabilities.remote_target === true
      if (!ready || (!viewer.isGrownUp && device.profile_id !== viewer.profile)) return []
      return { device, playing: presence.now_playing, heardAt: hub.heardAt.get(device.id) ?? performance.now() }
    })
  })

  readonly playing: PlayingDevice[] = $derived(
    this.items.flatMap((target) => (target.playing ? { ...target, playing: target.playing } : [])),
  )

  /** Empty for a device that is not known. */
  name(id: string): string {
    return this.#find(id)?.name ?? ''
  }

  /** It plays from the same profile's queue as this page. */
  sharesProfile(id: string): boolean {
    return viewer.known === 'profile' && this.#find(id)?.profile_id === viewer.profile
  }

  #find(id: string): Device | undefined {
    return this.#devices.find((device) => device.id === id)
  }

  /** Reads the list when there may be somebody new to know. */
  async refresh(): Promise<void> {
    // Asked last: an effect that stopped there would hear of no further change.
    if (hub.status !== 'open' || hub.presence.size < 2 || hub.changes === this.#seen || this.#reading) return
    this.#reading = true
    this.#seen = hub.changes
    try {
      this.#devices = (await devicesApi().list()).items
    } catch {
      // The next change asks again.
      this.#seen = undefined
      return
    } finally {
      this.#reading = false
    }
    await this.refresh()
  }

  /** They belong to an account that signed out. */
  reset(): void {
    this.#devices = []
    this.#seen = undefined
  }
}

export const remoteDevices = new RemoteDevices()
