import type { PlaybackPlan, PlaybackProgress } from '../records.ts'
import type { PlaybackApi } from './plan.ts'
import type { Log } from './playback.ts'

export interface Progress {
  position: number
  duration: number
  paused: boolean
}

/** A picture that is paused may still move a little. */
const SAME_PLACE_S = 1

/** Tells the server how far an item was played, and when its sessions end. */
export class Reports {
  #api: PlaybackApi
  #itemId: string
  #log: Log
  #private = false
  #last = ''
  /** Where the title was paused, once the server has heard of it. */
  #restsAt = Number.NaN
  #stopped = new Set<string>()

  constructor(api: PlaybackApi, itemId: string, log: Log) {
    this.#api = api
    this.#itemId = itemId
    this.#log = log
  }

  /** True when it changed: the next report then goes out whatever it says. */
  setPrivate(value: boolean): boolean {
    const changed = value !== this.#private
    this.#private = value
    if (changed) {
      this.#last = ''
      this.#restsAt = Number.NaN
    }
    return changed
  }

  /** A report that says nothing new is not sent. */
  progress(plan: PlaybackPlan, progress: Progress, keepalive = false): void {
    const key = `${plan.session_id} ${progress.position.toFixed(1)} ${progress.paused}`
    if (key === this.#last) return
    this.#last = key
    this.#restsAt = Number.NaN
    this.#api
      .progress(this.#itemId, this.#body(plan, progress), keepalive)
      .then((heard) => {
        if (heard !== false && progress.paused && key === this.#last) this.#restsAt = progress.position
      })
      .catch((error) => this.#log('progress-failed', { message: String(error) }))
  }

  /** The last word about a session; both requests outlive the page. */
  async end(plan: PlaybackPlan, progress: Omit<Progress, 'paused'>): Promise<void> {
    const session_id = plan.session_id
    if (this.#stopped.has(session_id)) return
    this.#stopped.add(session_id)
    // Said again, it would undo a mark given since, and take the title back from where another device has come to.
    if (Math.abs(progress.position - this.#restsAt) < SAME_PLACE_S) {
      await this.#api.stop(this.#itemId, { session_id }, true).catch(() => {})
      return
    }
    const body = this.#body(plan, { ...progress, paused: true })
    await Promise.allSettled([
      this.#api.progress(this.#itemId, body, true),
      this.#api.stop(this.#itemId, { session_id, position_s: body.position_s, at: body.at }, true),
    ])
  }

  /** A session that never played, or whose viewer the server no longer takes reports for. */
  discard({ session_id }: PlaybackPlan): void {
    this.#api.stop(this.#itemId, { session_id }).catch(() => {})
  }

  #body(plan: PlaybackPlan, { position, duration, paused }: Progress): PlaybackProgress {
    return {
      session_id: plan.session_id,
      position_s: position,
      duration_s: duration,
      paused,
      at: new Date().toISOString(),
      private: this.#private || undefined,
    }
  }
}
