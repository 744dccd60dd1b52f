import type { Device } from '#accounts/records.ts'
import { holdFocus } from '#core/ui/in-place.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { offlineApi } from './api.ts'
import { offline } from './offline.svelte.ts'
import type { OfflinePresets } from './records.ts'

/** What a sheet reads about the device that it is aimed at. Without a target that is this one. */
export class Aimed<T> {
  target = $state.raw<Device>()
  readonly reading: Reading<T>

  constructor(read: (target: Device | undefined, signal: AbortSignal) => Promise<T>) {
    this.reading = new Reading((signal) => read(this.target, signal))
  }

  async aim(target?: Device): Promise<void> {
    // The list of devices is disabled meanwhile.
    const giveBackFocus = holdFocus()
    this.target = target
    this.reading.reset()
    await this.reading.load()
    giveBackFocus()
  }
}

/** Only this device knows its free space. */
export const freeOn = async (target: Device | undefined): Promise<number | undefined> =>
  target ? undefined : offline.free()

export const presetsFor = async (itemId: string, target: Device | undefined, free?: number): Promise<OfflinePresets> =>
  offlineApi().presets(itemId, target?.capabilities.media ?? (await offline.caps()), free)
