import { ApiError } from '#core/api/client.ts'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { probeMediaStatus } from '#core/media/server-media.ts'
import type { MusicState } from '../../music-state.svelte.ts'
import type { QueueEntry } from '../records.ts'
import type { Commands } from './commands.ts'
import { hasSpare } from './copies.ts'
import { isCutOff, neighbour } from './order.ts'

const MAX_TRIES = 3
/** A track that has played this long does not just pretend to. */
const STEADY_MS = 10_000

interface Parts {
  state: Readonly<MusicState>
  commands: Commands
  start(entry: QueueEntry, from: number, play: boolean): Promise<void>
  /** Like `start`, for another entry than the current one. */
  goTo(entry: QueueEntry, play: boolean): Promise<void>
}

/** Decides what a track that does not play means: to try it again, to skip it, or to stop. */
export class Recovery {
  #parts: Parts
  /** Tracks skipped or started again in a row. */
  #tries = 0
  #playingSince: number | undefined

  constructor(parts: Parts) {
    this.#parts = parts
  }

  /** Somebody asks for music, or it goes on as it should. */
  forget(): void {
    this.#tries = 0
  }

  playing(): void {
    this.#playingSince = performance.now()
  }

  interrupted(): void {
    this.#playingSince = undefined
  }

  /** Each second of music. */
  tick(now: number): void {
    if (this.#playingSince !== undefined && now - this.#playingSince >= STEADY_MS) this.forget()
  }

  /** An entry could not be started. */
  async startFailed(error: unknown, entry: QueueEntry, play: boolean): Promise<void> {
    const { state, goTo } = this.#parts
    if (error instanceof ApiError && error.status === 503) {
      if (error.code.startsWith('server_busy')) return state.halted('busy')
      if (error.code === 'updating') return state.halted('updating')
    }
    if (isCutOff(state)) return state.halted('offline')
    const other = neighbour(state, 1)
    const reachable = state.local || !connectivity.unreachable
    if (!reachable || this.#tries >= MAX_TRIES || !other || other.id === entry.id) return state.halted('failed')
    this.#tries++
    return goTo(other, play)
  }

  /** The element could not play on from `src`. */
  async mediaFailed(src: string): Promise<void> {
    const { state, commands, start } = this.#parts
    const { current: entry, wanted: play } = state
    if (!entry) return
    if (state.local) return this.startFailed(new Error('the stored track did not play'), entry, play)
    const isLatest = commands.noneSince()
    const epoch = connectivity.recovered
    const mayBeLost = !connectivity.offline && src.startsWith('http')
    if (mayBeLost && (await probeMediaStatus(src)) === 0) await connectivity.confirmLoss(epoch)
    // The network may return meanwhile.
    const canStart = (await hasSpare(entry.item.id)) || connectivity.online
    if (!isLatest()) return
    if (!canStart && connectivity.offline) return state.halted('offline')
    if (!canStart || this.#tries >= MAX_TRIES) return state.halted('failed')
    this.#tries++
    return start(entry, state.position, play)
  }
}
