import type { PlanRendition } from '../records.ts'

const DOWN_BUFFER_S = 10
const DOWN_HOLD_MS = 10_000
const UP_FACTOR = 1.5
const UP_HOLD_MS = 30_000
const UP_INTERVAL_MS = 60_000

/**
 * Adaptive bitrate, with hysteresis: moves a stream that is converted at one size a step down or up its ladder while
 * the connection stays slow or fast. Every step interrupts the film, so it takes its time, above all upwards.
 */
export class RenditionStepper {
  #ladder: PlanRendition[]
  #index: number
  #lowSince: number | undefined
  #highSince: number | undefined
  #lastSwitch = Number.NEGATIVE_INFINITY

  /** The ladder goes from the highest to the lowest. */
  constructor(ladder: PlanRendition[], playing: PlanRendition) {
    this.#ladder = ladder
    this.#index = this.#indexOf(playing)
  }

  /** The stream now plays at another size, or still at the old one; `asked` is the height that was wanted. */
  switched(playing: PlanRendition, now: number, asked = 0): void {
    // The server does not make that size after all.
    if (asked > playing.height) this.#ladder = this.#ladder.filter(({ height }) => height !== asked)
    this.#index = this.#indexOf(playing)
    this.#lastSwitch = now
    this.reset()
  }

  /** What was seen of the connection no longer counts. */
  reset(): void {
    this.#lowSince = this.#highSince = undefined
  }

  /** Told once a second; answers the size to change to. */
  sample(now: number, bufferAheadS: number, estimateBps: number | undefined): PlanRendition | undefined {
    const current = this.#ladder[this.#index]
    if (!current || estimateBps === undefined) {
      this.reset()
      return
    }
    const lower = this.#ladder[this.#index + 1]
    const higher = this.#ladder[this.#index - 1]

    const slow = lower && bufferAheadS < DOWN_BUFFER_S && estimateBps < current.bitrate_bps
    this.#lowSince = slow ? (this.#lowSince ?? now) : undefined
    if (this.#lowSince !== undefined && now - this.#lowSince >= DOWN_HOLD_MS) return lower

    const fast = higher && estimateBps > UP_FACTOR * higher.bitrate_bps
    this.#highSince = fast ? (this.#highSince ?? now) : undefined
    const settled = now - this.#lastSwitch >= UP_INTERVAL_MS
    return settled && this.#highSince !== undefined && now - this.#highSince >= UP_HOLD_MS ? higher : undefined
  }

  #indexOf({ height }: PlanRendition): number {
    const index = this.#ladder.findIndex((rung) => rung.height <= height)
    return index < 0 ? this.#ladder.length - 1 : index
  }
}
