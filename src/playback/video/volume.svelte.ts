import { local } from '#core/plain/storage.ts'

const KEY = 'orvan.player.volume'
export const VOLUME_STEP = 0.05

function stored(): number {
  const level = Number.parseFloat(local.get(KEY) ?? '1')
  return level >= 0 && level <= 1 ? level : 1
}

/** How loud videos play on this device. Silence by the mute button is not kept. */
class PlayerVolume {
  #level = $state(stored())

  get level(): number {
    return this.#level
  }
  set level(level: number) {
    this.#level = Math.round(Math.min(1, Math.max(0, level)) * 100) / 100
    local.set(KEY, String(this.#level))
  }
}

export const playerVolume = new PlayerVolume()
