import type { PlaybackPlan, PlaybackProgress } from '../records.ts'
import { ToldPlace } from '../told-place.ts'
import type { PlaybackApi } from './plan.ts'
import type { Log } from './playback.ts'

export interface Progress {
  position: number
  duration: number
  paused: boolean
}

/** Tells the server how far an item was played, and when its sessions end. */
export class Reports {
  /** Where the server has the title. */
  readonly place = new ToldPlace()
  #api: PlaybackApi
  #itemId: string
  #log: Log
  #private = false
  #last = ''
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
    if (changed) this.#last = ''
    return changed
  }

  /** A report that says nothing new is not sent. */
  progress(plan: PlaybackPlan, progress: Progress): void {
    const key = `${plan.session_id} ${progress.position.toFixed(1)} ${progress.paused}`
    if (key === this.#last) return
    this.#last = key
    const heard = this.#api.progress(this.#itemId, this.#body(plan, progress))
    void this.place.tell(heard, progress.position)
    heard.catch((error) => this.#log('progress-failed', { message: String(error) }))
  }

  /** The last word about a session; both requests outlive the page. */
  async end(plan: PlaybackPlan, progress: Omit<Progress, 'paused'>): Promise<void> {
    const session_id = plan.session_id
    if (this.#stopped.has(session_id)) return
    this.#stopped.add(session_id)
    if (this.place.has(progress.position)) {
      await this.#api.stop(this.#itemId, { session_id }, true).catch(() => {})
      return
    }
    const body = this.#body(plan, { ...progress, paused: true })
    await Promise.allSettled([
      this.place.tell(this.#api.progress(this.#itemId, body, true), progress.position),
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
