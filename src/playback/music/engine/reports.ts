import { connectivity } from '#core/app/connectivity.svelte.ts'
import type { PlaybackApi } from '../../engine/plan.ts'
import type { MusicState } from '../../music-state.svelte.ts'
import { ToldPlace } from '../../told-place.ts'
import { musicApi } from '../api.ts'
import type { MusicQueue } from '../records.ts'
import type { ServerQueue } from '../server-queue.ts'
import type { Slots } from './slots.ts'

const INTERVAL_MS = 10_000

interface Parts {
  state: Readonly<MusicState>
  queue: ServerQueue
  slots: Slots
  api: PlaybackApi
  /** Reads the queue, and follows it to where another device has come. */
  catchUp(): Promise<void>
}

const ignore = () => {}

/** Alone tells the server where the music is, so that every device can go on from there. */
export class Reports {
  /** Where the queue has the music of this page. */
  readonly told = new ToldPlace()
  #parts: Parts
  /** By the clock: whoever wakes up is late. */
  #last = 0
  #catchingUp: Promise<void> | undefined

  constructor(parts: Parts) {
    this.#parts = parts
  }

  /** The page is left for good, or hidden until somebody comes back to it: its last word cannot wait its turn. */
  listen(): () => void {
    const onHide = () => {
      const { state, slots } = this.#parts
      const { plan, entryId, position } = slots.current
      if (!plan || state.local || this.told.isOld) return
      if (!this.told.has(position, entryId))
        musicApi().patch({ current_id: entryId, position_s: position }, true).catch(ignore)
      this.#sendProgress(true, true)
    }
    addEventListener('pagehide', onHide)
    return () => removeEventListener('pagehide', onHide)
  }

  /** The door for all that goes on from where the music stands: after a long silence the queue is read first. */
  goOn(task: () => unknown): unknown {
    const { state, catchUp } = this.#parts
    if (state.local || !this.told.isOld || !connectivity.online) return task()
    this.#catchingUp ??= catchUp().finally(() => {
      this.#catchingUp = undefined
    })
    return this.#catchingUp.then(task)
  }

  /** The server says where the music is. */
  standsAt({ current_id, position_s }: MusicQueue): void {
    this.told.known(position_s, current_id)
  }

  /** Settles when the server has heard, or will not. */
  async send(playing = false): Promise<void> {
    const { state, queue, slots } = this.#parts
    const { plan, entryId, position } = slots.current
    if (!plan) return
    this.#last = Date.now()
    state.movedTo(position)
    if (state.local || this.told.isOld) return
    this.#sendProgress(!state.playing)
    if (!playing && this.told.has(position, entryId)) return
    const heard = queue.write({ current_id: entryId, position_s: position, ...(playing && { playing }) }, playing)
    await this.told.tell(heard, position, entryId)
  }

  /** Each second of music. */
  tick(): void {
    if (Date.now() - this.#last >= INTERVAL_MS && !this.#parts.slots.current.element.paused)
      void this.goOn(() => this.send(true))
  }

  /** Another entry is the current one. */
  movedOn(entryId: string, position: number): void {
    if (this.told.isOld) return
    const heard = this.#parts.queue.write({ current_id: entryId, position_s: position })
    void this.told.tell(heard, position, entryId)
  }

  #sendProgress(paused: boolean, keepalive = false): void {
    const { state, slots, api } = this.#parts
    const { open, plan, itemId, position } = slots.current
    if (!open || !plan) return
    const progress = {
      session_id: plan.session_id,
      position_s: position,
      duration_s: state.duration,
      paused,
      at: new Date().toISOString(),
    }
    api.progress(itemId, progress, keepalive).catch(ignore)
  }
}
