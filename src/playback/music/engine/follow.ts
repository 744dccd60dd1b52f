import type { MusicState } from '../../music-state.svelte.ts'
import type { QueueWatch } from '../queue-watch.ts'
import type { MusicQueue, QueueEntry } from '../records.ts'
import type { ServerQueue } from '../server-queue.ts'
import type { Player } from './player.ts'
import type { Preload } from './preload.ts'
import type { Reports } from './reports.ts'

interface Parts {
  state: Readonly<MusicState>
  queue: ServerQueue
  player: Player
  preload: Preload
  reports: Reports
}

/** Decides what a changed queue means for what plays. */
export class Follower {
  #parts: Parts

  constructor(parts: Parts) {
    this.#parts = parts
  }

  /** Follows the other devices; answers how to stop. */
  listen(watch: QueueWatch): () => void {
    const unfollow = watch.followWith((queue) => this.follow(queue))
    const onSeen = () => void this.#look()
    document.addEventListener('visibilitychange', onSeen)
    return () => {
      unfollow()
      document.removeEventListener('visibilitychange', onSeen)
    }
  }

  /** Whoever comes back to the page sees the queue as it is now. */
  async #look(): Promise<void> {
    const { state, queue } = this.#parts
    if (document.hidden || state.playing || !state.loaded || state.local) return
    const fresh = await queue.read().catch(() => undefined)
    if (fresh && !state.playing && fresh.version > state.version) this.follow(fresh)
  }

  /** Another device changed the queue. */
  follow(queue: MusicQueue): void {
    const { state, player } = this.#parts
    const { engaged, entries, local } = state
    if (local) return
    if (!engaged) {
      this.#parts.queue.show(queue)
      return
    }
    const known = new Set(entries.map(({ id }) => id))
    const holds = queue.entries.some(({ id }) => id === state.currentId)
    // A queue of nothing but new entries is what another device plays instead.
    const replaced = !queue.entries.some(({ id }) => known.has(id))
    if (!holds && (replaced || !queue.resume_here)) player.halt()
    this.take(queue)
  }

  /**
   * Takes over a queue that was changed. What plays here stays the current entry as long as it is there: the server
   * may not have heard of it yet.
   */
  take(queue: MusicQueue): void {
    const { state, reports } = this.#parts
    if (state.local) return
    const { current: before, engaged, position, duration } = state
    const stays = engaged && queue.entries.some(({ id }) => id === before?.id)
    this.#parts.queue.accept(stays ? { ...queue, current_id: before?.id } : queue)
    if (stays) state.movedTo(position, duration)
    else reports.place.known(0, queue.current_id)
    this.settle(before)
  }

  /** Plays what the queue now says, `before` being the entry that was current. */
  settle(before: QueueEntry | undefined): void {
    const { state, player, preload } = this.#parts
    const { current, engaged, bar } = state
    if (!current) player.halt()
    else if (!engaged && !bar) return
    else if (current.id !== before?.id) void player.start(current, 0, state.wanted)
    else preload.soon()
  }
}
