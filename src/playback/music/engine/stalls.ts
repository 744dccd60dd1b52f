import { probeMediaStatus } from '#core/media/server-media.ts'
import { DEFAULT_DEADLINE_MS } from '#core/plain/deadline.ts'
import type { MusicState } from '../../music-state.svelte.ts'
import { musicBandwidth, storeMusicBandwidth } from './bandwidth.ts'
import type { Commands } from './commands.ts'
import { openSource, type Source } from './copies.ts'
import type { Plans } from './plans.ts'
import type { Slots } from './slots.ts'

const PATIENCE_MS = 3500
const ASSUMED_BPS = 400_000
const LOWEST_BPS = 24_000

interface Parts {
  state: Readonly<MusicState>
  slots: Slots
  plans: Plans
  commands: Commands
}

/** Has a track go on in a smaller form when the line does not carry it. */
export class Stalls {
  #parts: Parts
  #stall: { since: number; probe: ReturnType<typeof setTimeout> } | undefined
  /** How often the bit rate was lowered since a track last followed by itself. */
  #lowered = 0

  constructor(parts: Parts) {
    this.#parts = parts
  }

  /** The current track waits for data. */
  begin(): void {
    if (this.#stall) return
    const { slots } = this.#parts
    const { element, token } = slots.current
    const probe = setTimeout(() => {
      // Finds out whether the server is lost.
      if (token === slots.current.token && element.src.startsWith('http')) void probeMediaStatus(element.src)
    }, DEFAULT_DEADLINE_MS)
    this.#stall = { since: performance.now(), probe }
  }

  end(): void {
    clearTimeout(this.#stall?.probe)
    this.#stall = undefined
  }

  /** A track has followed without a gap. */
  overcome(): void {
    this.#lowered = 0
  }

  /** Each second of music. */
  tick(now: number): void {
    if (!this.#stall || now - this.#stall.since < PATIENCE_MS) return
    this.end()
    void this.#lowerBitRate()
  }

  async #lowerBitRate(): Promise<void> {
    const { state, slots, plans, commands } = this.#parts
    const slot = slots.current
    const { itemId, position: from } = slot
    if (!slot.plan || slot.stored) return
    this.#lowered++
    const bandwidth = Math.max(LOWEST_BPS, (musicBandwidth() ?? ASSUMED_BPS) / 2 ** this.#lowered)
    storeMusicBandwidth(bandwidth)
    const isLatest = commands.begin()
    let source: Source
    try {
      source = await openSource(state, itemId, () =>
        plans.ask(itemId, { from, bandwidth, cancelled: () => !isLatest() }),
      )
    } catch {
      return
    }
    if (!isLatest()) return plans.drop(itemId, source)
    slot.closeSession()
    slot.take(source)
    slot.stream(from)
    slots.showQuality()
    if (state.playing) slot.element.play().catch(() => {})
  }
}
