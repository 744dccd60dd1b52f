/*
 * Swaps what plays for other music. Both entry points take over the player before they ask the
 * server for anything. `play` then goes straight to `#replace`, while `continueQueue` first reads
 * the server's queue and keeps it if it matches what was sent. On both paths the local queue is
 * left, the server's queue accepted and the reports informed before playback begins, in that
 * order. The abort signal is checked again after waiting, as it may have fired meanwhile.
 */
import type { MusicState } from '../../music-state.svelte.ts'
import { musicApi } from '../api.ts'
import type { MusicPlayOptions, MusicQueue, QueueContinuation, QueueReplace, QueueSource } from '../records.ts'
import type { ServerQueue } from '../server-queue.ts'
import type { Follower } from './follow.ts'
import type { LocalQueue } from './local.ts'
import type { Player } from './player.ts'
import type { Reports } from './reports.ts'

interface Parts {
  state: Readonly<MusicState>
  queue: ServerQueue
  player: Player
  reports: Reports
  follower: Follower
  local: LocalQueue
}

/** Whether the server's queue is the one that another device sent. */
function isSameQueue({ entries, version }: MusicQueue, sent: QueueContinuation): boolean {
  const ids = entries.map(({ item }) => item.id)
  const { itemIds } = sent
  // For another profile versions are not compared: the same tracks in the same order are required.
  if (!sent.sameProfile) return ids.join() === itemIds.join()
  // Later additions do no harm: a and b sent at version 7 match a, x, b at version 9. Order is not
  // checked here.
  if (sent.version) return version >= sent.version && itemIds.every((id) => ids.includes(id))
  // A long queue is sent as the stretch around the current track.
  return ids.some((_, from) => itemIds.every((id, i) => ids[from + i] === id))
}

/** Puts other music in the place of what plays: an album, an artist, or what another device has played. */
export class Replacement {
  #parts: Parts

  constructor(parts: Parts) {
    this.#parts = parts
  }

  async play(source: QueueSource, options: MusicPlayOptions = {}): Promise<void> {
    const { player } = this.#parts
    player.takeOver()
    await this.#replace(source, options, (...args) => player.start(...args))
  }

  /** Goes on with what another device played. */
  async continueQueue(sent: QueueContinuation): Promise<void> {
    const { state, queue, player, reports, local } = this.#parts
    const { itemId, itemIds, positionS, paused, signal } = sent
    if (signal?.aborted) return
    const isStillOurs = player.takeOver()
    const begin: Player['start'] = (...args) => {
      // Halts only while the player is still ours. An already aborted signal would never fire
      // this, so it is checked before each start.
      signal?.addEventListener('abort', () => isStillOurs() && player.halt())
      return player.start(...args)
    }
    // A failed read leaves this undefined, which leads to the replacement below.
    const fresh = await queue.read().catch((error) => console.error('music: the queue could not be read', error))
    if (signal?.aborted) return
    const entry = fresh?.entries.find(({ item }) => item.id === itemId)
    if (!fresh || !entry || !isSameQueue(fresh, sent)) {
      const options = { startItemId: itemId, startS: positionS, paused }
      return this.#replace({ type: 'tracks', ids: [...itemIds] }, options, begin, signal)
    }
    local.leave()
    queue.accept({ ...fresh, current_id: entry.id })
    // When the server already stands at this entry, its place is only noted; otherwise the new
    // entry and position are written to it.
    if (entry.id === fresh.current_id) reports.standsAt(fresh)
    else reports.movedOn(entry.id, positionS)
    if (paused) state.offerBar(true)
    await begin(entry, positionS, !paused)
  }

  async #replace(
    source: QueueSource,
    options: MusicPlayOptions,
    begin: Player['start'],
    signal?: AbortSignal,
  ): Promise<void> {
    const { state, queue, player, reports, follower, local } = this.#parts
    const { shuffle = false, startItemId, startS = 0, paused = false } = options
    const body: QueueReplace = { source, shuffle, ...(startItemId && { start_item_id: startItemId }) }
    let started: Promise<void> | undefined
    try {
      await queue.change({
        send(version) {
          // Throwing here keeps the request from being sent after an abort.
          signal?.throwIfAborted()
          return musicApi().replace(body, version)
        },
        take(answer, done) {
          if (!done) return follower.take(answer)
          // Downloads play on until there is something else to play.
          local.leave()
          queue.accept(answer)
          reports.standsAt(answer)
          const { current } = state
          // An abort this late no longer undoes the replacement: the new queue stays accepted, and
          // only the sound is halted.
          if (!current || signal?.aborted) return player.halt()
          state.offerBar(paused)
          started = begin(current, startS, !paused)
        },
      })
    } catch (error) {
      if (!signal?.aborted) console.error('music: the source could not be played', error)
    }
    // Waits for the start outside the try, so that its failure reaches the caller instead of being
    // logged as a failed replacement.
    await started
  }
}
