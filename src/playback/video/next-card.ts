import type { PlaybackMarker } from '#core/api/records.ts'

/** The last stretch of a title, where what follows may start by itself. */
export const LAST_S = 30
const LONG_TITLE_S = 1200
/** Credits never begin earlier than this, or than half of a shorter title. */
const EARLIEST_S = 120

interface NextCardOptions {
  countdownS: number
  /** Whether it counts down at all. */
  autoplay: boolean
  /** How many seconds before the credits it comes up. */
  leadS: number
}

export interface NextCardInput {
  position: number
  duration: number
  markers: readonly PlaybackMarker[]
  ended: boolean
  /** Seconds watched since the title was opened: a title opened in its credits offers nothing yet. */
  played: number
  /** How long before the end the credits of the season usually begin. */
  seasonOffsetS?: number | undefined
}

/** When the next episode is offered, and how long until it starts. */
export class NextCard {
  #options: NextCardOptions
  #shown = false
  #cancelled = false
  #boundary = false
  #left: number | undefined

  constructor(options: NextCardOptions) {
    this.#options = options
  }

  get up(): boolean {
    return this.#shown && !this.#cancelled
  }
  /** The credits, the last seconds or the end are reached. */
  get atBoundary(): boolean {
    return this.up && this.#boundary
  }
  /** Seconds until it starts; 0 without a countdown. */
  get remaining(): number {
    return this.up ? (this.#left ?? 0) : 0
  }

  /** Answers whether it is up. */
  update(input: NextCardInput): boolean {
    const { position, duration, ended, played } = input
    const credits = input.markers.find(({ kind }) => kind === 'credits')?.start_s
    if (credits === undefined && !ended && duration <= 0) return false
    if (!ended && position < this.#pointOf(input, credits)) {
      this.#shown = this.#cancelled = false
      this.#left = undefined
      return false
    }
    if ((!ended && played <= 0) || this.#cancelled) return false
    this.#boundary = ended || position >= (credits ?? duration - LAST_S)
    if (!this.#boundary) this.#left = undefined
    else if (this.#options.autoplay) this.#left ??= this.#options.countdownS
    this.#shown = true
    return true
  }

  /** A second has passed; true when it was the last one. */
  tick(): boolean {
    if (!this.up || !this.#left) return false
    this.#left--
    return this.#left <= 0
  }

  /** Until the position goes back before the card's point. */
  cancel(): void {
    this.#cancelled = true
  }

  #pointOf({ duration, seasonOffsetS }: NextCardInput, credits: number | undefined): number {
    const { leadS } = this.#options
    if (credits !== undefined) return Math.max(0, credits - leadS)
    const earliest = Math.min(EARLIEST_S, duration / 2)
    const usual = seasonOffsetS && duration - seasonOffsetS >= earliest ? duration - seasonOffsetS - leadS : undefined
    return Math.max(earliest, usual ?? duration - (duration >= LONG_TITLE_S ? 120 : LAST_S))
  }
}
