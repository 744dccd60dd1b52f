import type { MusicState } from '../../music-state.svelte.ts'
import type { QueueWatch } from '../queue-watch.ts'
import type { MusicQueue, QueueEntry } from '../records.ts'
import type { ServerQueue } from '../server-queue.ts'
import type { MediaControls } from './controls.ts'
import type { Player } from './player.ts'
import type { Preload } from './preload.ts'
import type { Reports } from './reports.ts'

interface Parts {
  state: Readonly<MusicState>
  queue: ServerQueue
  player: Player
  preload: Preload
  reports: Reports
  controls: MediaControls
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
    const { state } = this.#parts
    if (!document.hidden && !state.playing && state.loaded && !state.local) await this.catchUp()
  }

  /** Goes to where the server has the queue now; settles also when it does not answer. */
  async catchUp(): Promise<void> {
    const { state, queue } = this.#parts
    const fresh = await queue.read().catch(() => undefined)
    if (fresh && fresh.version >= state.version) this.follow(fresh)
  }

  /** Another device changed the queue. */
  follow(queue: MusicQueue): void {
    const { state, player, reports } = this.#parts
    const { engaged, entries, local } = state
    if (local) return
    if (!engaged) {
      this.#parts.queue.show(queue)
      reports.standsAt(queue)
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
   * may not have heard of it yet. What stands still, or has heard nothing for long, follows another device.
   */
  take(queue: MusicQueue): void {
    const { state, reports } = this.#parts
    if (state.local) return
    const { current: before, engaged, position, duration, wanted } = state
    const isFromHere = reports.told.isFromHere(queue.position_s, queue.current_id)
    if (engaged && queue.current_id && !isFromHere && (!wanted || reports.told.isOld)) {
      this.#goWith(queue)
      return
    }
    const stays = engaged && queue.entries.some(({ id }) => id === before?.id)
    this.#parts.queue.accept(stays ? { ...queue, current_id: before?.id } : queue)
    if (stays) state.movedTo(position, duration)
    if (stays && isFromHere) reports.told.confirmed()
    if (!stays) reports.standsAt(queue)
    this.settle(before)
  }

  /** Another device has gone on: from there it goes on here, too. */
  #goWith(queue: MusicQueue): void {
    const { state, player, reports, controls } = this.#parts
    const { wanted } = state
    player.silence()
    this.#parts.queue.accept(queue)
    reports.standsAt(queue)
    const { current, position } = state
    if (wanted && current) void player.start(current, position)
    else controls.showTrack(current)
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
