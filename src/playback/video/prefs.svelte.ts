import { local } from '#core/plain/storage.ts'

const AUTO_NEXT_KEY = 'orvan.player.autoNext'
const LEAD_KEY = 'orvan.player.creditsLead'
export const LEAD_MAX_S = 30
const LEAD_S = 5

function storedLead(): number {
  const lead = Number(local.get(LEAD_KEY) ?? LEAD_S)
  return Number.isInteger(lead) && lead >= 0 && lead <= LEAD_MAX_S ? lead : LEAD_S
}

/** How the next episode comes up on this device. */
class PlayerPrefs {
  #autoNext = $state(local.get(AUTO_NEXT_KEY) !== '0')
  #creditsLead = $state(storedLead())

  /** It starts by itself. */
  get autoNext(): boolean {
    return this.#autoNext
  }
  set autoNext(on: boolean) {
    this.#autoNext = on
    local.set(AUTO_NEXT_KEY, on ? '1' : '0')
  }

  /** How many seconds before the credits it is offered. */
  get creditsLead(): number {
    return this.#creditsLead
  }
  set creditsLead(seconds: number) {
    this.#creditsLead = Math.min(LEAD_MAX_S, Math.max(0, Math.round(seconds)))
    local.set(LEAD_KEY, String(this.#creditsLead))
  }
}

export const playerPrefs = new PlayerPrefs()
