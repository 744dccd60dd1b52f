import type { PlaybackPlan, PlaybackProgress } from '../records.ts'
import { ToldPlace } from '../told-place.ts'
import type { PlaybackEnv } from './playback.ts'

export interface Progress {
  position: number
  duration: number
  paused: boolean
}

/** Alone tells the server how far an item was played, and when its sessions end. */
export class Reports {
  /** Where the server has the title. */
  readonly told: ToldPlace
  #env: PlaybackEnv
  #itemId: string
  #last = ''
  #stopped = new Set<string>()

  /** Friends do not see what is watched. */
  private: boolean

  constructor(env: PlaybackEnv, itemId: string, hidden: boolean) {
    this.#env = env
    this.#itemId = itemId
    this.private = hidden
    this.told = new ToldPlace(this.#state(true), env.freshMs)
  }

  /** The server has it as watched: to stand still at a place here is no news, and would undo that. */
  watched(position: number): void {
    this.told.known(position, this.#state(true))
  }

  /** A report that says nothing new is not sent, nor one that may be older than what the server has. */
  progress(plan: PlaybackPlan, progress: Progress): void {
    const { position, paused } = progress
    const state = this.#state(paused)
    const key = `${plan.session_id} ${position.toFixed(1)} ${state}`
    if (key === this.#last || !this.#isNews(position, state)) return
    this.#last = key
    const heard = this.#env.api.progress(this.#itemId, this.#body(plan, progress))
    void this.told.tell(heard, position, state)
    heard.catch((error) => this.#env.log?.('progress-failed', { message: String(error) }))
  }

  /** The last word about a session; both requests outlive the page. */
  async end(plan: PlaybackPlan, { position, duration }: Omit<Progress, 'paused'>): Promise<void> {
    const session_id = plan.session_id
    if (this.#stopped.has(session_id)) return
    this.#stopped.add(session_id)
    const state = this.#state(true)
    if (!this.#isNews(position, state)) {
      await this.#env.api.stop(this.#itemId, { session_id }, true).catch(() => {})
      return
    }
    const body = this.#body(plan, { position, duration, paused: true })
    await Promise.allSettled([
      this.told.tell(this.#env.api.progress(this.#itemId, body, true), position, state),
      this.#env.api.stop(this.#itemId, { session_id, position_s: position, at: body.at }, true),
    ])
  }

  /** A session that never played, or whose viewer the server no longer takes reports for. */
  discard({ session_id }: PlaybackPlan): void {
    this.#env.api.stop(this.#itemId, { session_id }).catch(() => {})
  }

  #isNews(position: number, state: string): boolean {
    return !this.told.isOld && !this.told.has(position, state)
  }

  /** What is told besides the place, and is news as well. */
  #state(paused: boolean): string {
    return `${paused ? 'paused' : 'playing'}${this.private ? ' privately' : ''}`
  }

  #body(plan: PlaybackPlan, { position, duration, paused }: Progress): PlaybackProgress {
    return {
      session_id: plan.session_id,
      position_s: position,
      duration_s: duration,
      paused,
      at: new Date().toISOString(),
      private: this.private || undefined,
    }
  }
}
