import type { PlaybackApi } from '../../engine/plan.ts'
import type { MusicState } from '../../music-state.svelte.ts'
import { ToldPlace } from '../../told-place.ts'
import { musicApi } from '../api.ts'
import type { ServerQueue } from '../server-queue.ts'
import type { Slots } from './slots.ts'

const INTERVAL_MS = 10_000

interface Parts {
  state: Readonly<MusicState>
  queue: ServerQueue
  slots: Slots
  api: PlaybackApi
}

const ignore = () => {}

/** Tells the server where the music is, so that every device can go on from there. */
export class Reports {
  /** Where the queue has the music of this page. */
  readonly place = new ToldPlace()
  #parts: Parts
  #last = 0

  constructor(parts: Parts) {
    this.#parts = parts
  }

  /** The page is left for good, or hidden until somebody comes back to it: its last word cannot wait its turn. */
  listen(): () => void {
    const onHide = () => {
      const { state, slots } = this.#parts
      const { plan, entryId, position } = slots.current
      if (!plan) return
      if (!state.local && !this.place.has(position, entryId))
        musicApi().patch({ current_id: entryId, position_s: position }, true).catch(ignore)
      this.#sendProgress(true, true)
    }
    addEventListener('pagehide', onHide)
    return () => removeEventListener('pagehide', onHide)
  }

  send(playing = false): void {
    const { state, queue, slots } = this.#parts
    const { plan, entryId, position } = slots.current
    if (!plan) return
    this.#last = performance.now()
    state.movedTo(position)
    this.#sendProgress(!state.playing)
    const heard = queue.write({ current_id: entryId, position_s: position, ...(playing && { playing }) }, playing)
    void this.place.tell(heard, position, entryId)
  }

  /** Each second of music. */
  tick(now: number): void {
    if (now - this.#last >= INTERVAL_MS && !this.#parts.slots.current.element.paused) this.send(true)
  }

  /** Another entry is the current one. */
  movedOn(entryId: string, position: number): void {
    const heard = this.#parts.queue.write({ current_id: entryId, position_s: position })
    void this.place.tell(heard, position, entryId)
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
