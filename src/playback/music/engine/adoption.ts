import { connectivity } from '#core/app/connectivity.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { setMusicFlag } from '#core/shell/music-presence.svelte.ts'
import type { MusicState } from '../../music-state.svelte.ts'
import { musicApi } from '../api.ts'
import type { MusicQueue, QueueEntry } from '../records.ts'
import type { ServerQueue } from '../server-queue.ts'
import type { QueueChanges } from './changes.ts'
import type { MediaControls } from './controls.ts'
import type { Follower } from './follow.ts'
import { neighbour } from './order.ts'
import type { Preload } from './preload.ts'
import type { Reports } from './reports.ts'
import type { Slots } from './slots.ts'

const EVERY_MS = 30_000

export interface AdoptionParts {
  state: Readonly<MusicState>
  queue: ServerQueue
  slots: Slots
  preload: Preload
  controls: MediaControls
  reports: Reports
  follower: Follower
  changes: QueueChanges
}

/** The queue of downloads that is to be handed over. */
interface Handed {
  /** Its entries as it was made, before any shuffling. */
  inOrder(): QueueEntry[]
  leave(): void
}

/** Makes a queue of downloads the server's once there is a network again; what plays goes on without a break. */
export class Adoption {
  #parts: AdoptionParts
  #handed: Handed
  #clock: ReturnType<typeof setInterval> | undefined
  #adopting = false

  constructor(parts: AdoptionParts, handed: Handed) {
    this.#parts = parts
    this.#handed = handed
  }

  listen(): () => void {
    return connectivity.onRecovery(() => void viewer.whenSure().then(() => this.#adopt()))
  }

  /** From here on there is a queue to hand over. */
  start(): void {
    this.#clock ??= setInterval(() => this.#adopt(), EVERY_MS)
  }

  stop(): void {
    clearInterval(this.#clock)
    this.#clock = undefined
  }

  async #adopt(): Promise<void> {
    const { state } = this.#parts
    // After an outage, the server may take it for somebody else's.
    if (!state.local || this.#adopting || connectivity.offline || !viewer.isSure) return
    this.#adopting = true
    try {
      if (state.engaged) await this.#handToServer()
      else await this.#returnToServer()
    } catch {
      // Tried again by the clock.
    } finally {
      this.#adopting = false
    }
  }

  /** A queue that nobody listens to any more must not take the place of what other devices play. */
  async #returnToServer(): Promise<void> {
    const { state, queue } = this.#parts
    const fresh = await queue.read()
    if (!state.local || state.engaged) return
    this.#handed.leave()
    queue.accept(fresh)
    state.offerBar(false)
  }

  async #handToServer(): Promise<void> {
    const { state, changes } = this.#parts
    const { entries, current, shuffle, repeat } = state
    if (!current) return
    const tracks = this.#handed.inOrder()
    const queue = await musicApi().replace({
      source: { type: 'tracks', ids: tracks.map(({ item }) => item.id) },
      shuffle: false,
      repeat,
      start_item_id: current.item.id,
    })
    // Whatever was changed here in the meantime is not in the answer.
    const same = state.entries === entries && state.repeat === repeat
    if (!state.local || !state.engaged || !same) return
    await this.#goOnWith(queue, tracks)
    if (shuffle) await changes.shuffle(true)
  }

  /** The entries get the server's ids; what plays and what is loaded ahead stay as they are. */
  async #goOnWith(answer: MusicQueue, tracks: QueueEntry[]): Promise<void> {
    const { state, queue, slots, preload, controls, reports, follower } = this.#parts
    const { current: before, position, duration, playing } = state
    const counterpart = answer.entries[tracks.findIndex(({ id }) => id === before?.id)]
    this.#handed.leave()
    if (!counterpart || counterpart.item.id !== before?.item.id) {
      queue.accept(answer)
      return follower.settle(before)
    }
    queue.accept({ ...answer, current_id: counterpart.id })
    state.movedTo(position, duration)
    controls.showTrack(counterpart)
    slots.current.entryId = counterpart.id
    const following = neighbour(state, 1, true)
    if (following && following.item.id === slots.next.itemId) slots.next.entryId = following.id
    setMusicFlag(state.bar)
    reports.standsAt(answer)
    await reports.send(playing)
    preload.soon()
  }
}
