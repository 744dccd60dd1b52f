import { ApiError, createPageClient } from '#core/api/client.ts'
import { settled } from '#core/api/settled.ts'
import { createViewerChain } from '#core/app/begun.ts'
import { Listeners } from '#core/plain/listeners.ts'
import type { MusicState } from '../music-state.svelte.ts'
import { musicApi } from './api.ts'
import type { MusicQueue, QueuePatch } from './records.ts'

interface PositionWrite {
  patch: QueuePatch
  keepalive: boolean
  sent?: Promise<unknown>
}

interface Change {
  send(version: number): Promise<MusicQueue>
  /** It names an entry and its place, which mean the same only in the same order. */
  sameOrder?: boolean
  /** Called with the answer, or with the queue as another device left it. */
  take(queue: MusicQueue, done: boolean): void
}

export const isOutdated = (error: unknown): boolean =>
  error instanceof ApiError && (error.status === 409 || error.status === 412)

/**
 * Reads and writes the queue of the server. Every change raises its version, and a change made for another version is
 * refused.
 */
export class ServerQueue {
  #state: Readonly<MusicState>
  #writes = createViewerChain()
  /** The last in line, while that is a position which has not left yet. */
  #waiting: PositionWrite | undefined
  /** Settings on their way to the server; an answer that left before them must not undo them. */
  #unsaved = { shuffle: 0, repeat: 0 }
  #impatient: ReturnType<typeof musicApi> | undefined
  #accepted = new Listeners<[MusicQueue]>()

  constructor(state: Readonly<MusicState>) {
    this.#state = state
  }

  /** Called with every queue that was taken over. */
  onAccept(fn: (queue: MusicQueue) => void): () => void {
    return this.#accepted.add(fn)
  }

  /** Takes over what the server says, but for settings that are on their way there. */
  accept(queue: MusicQueue): void {
    const { version, shuffle, repeat } = this.#state
    const older = queue.version < version
    this.#state.applyQueue({
      ...queue,
      shuffle: older || this.#unsaved.shuffle ? shuffle : queue.shuffle,
      repeat: older || this.#unsaved.repeat ? repeat : queue.repeat,
    })
    this.#accepted.call(queue)
  }

  /** Like `accept`, while nothing plays here that it could disturb. */
  show(queue: MusicQueue): void {
    this.accept(queue)
    if (queue.resume_here !== true) this.#state.offerBar(false)
  }

  /** Never waits for a lost server: the other writes stand in line behind it. */
  read(): Promise<MusicQueue> {
    this.#impatient ??= musicApi(createPageClient(false))
    return this.#impatient.queue()
  }

  // Writing

  /** Settles when everything that was asked for by now is written. */
  written(): Promise<unknown> {
    return this.#writes.soFar()
  }

  /** Position and settings; whether the server has them. A write that fails is not missed: the next one says more. */
  async write(patch: QueuePatch, keepalive = false): Promise<boolean> {
    if (this.#state.local) return false
    const settings = (['shuffle', 'repeat'] as const).filter((name) => patch[name] !== undefined)
    for (const name of settings) this.#unsaved[name]++
    try {
      await (settings.length > 0
        ? this.#inTurn(() => this.#send(patch, keepalive))
        : this.#writePosition(patch, keepalive))
      return true
    } catch {
      return false
    } finally {
      for (const name of settings) this.#unsaved[name]--
    }
  }

  /** Changes what is in the queue; false when another device was first and the change was given up. */
  change({ send, sameOrder = false, take }: Change): Promise<boolean> {
    const state = this.#state
    /** Every change raises the version, and this one alone was asked for. */
    const newerThan = (version: number) => async () => {
      if (!state.loaded) throw new Error('there is nothing to compare with')
      const fresh = await this.read()
      return fresh.version > version ? fresh : undefined
    }
    const order = () => state.entries.map(({ id }) => id).join()
    return this.#inTurn(async () => {
      state.setConflict(false)
      const before = order()
      for (let tries = 1, { version } = state; ; tries++) {
        try {
          take(await settled(() => send(version), newerThan(version), false), true)
          return true
        } catch (error) {
          if (!isOutdated(error)) throw error
        }
        try {
          const fresh = await this.read()
          take(fresh, false)
          version = fresh.version
        } catch (error) {
          console.error('music: the queue could not be read', error)
          return false
        }
        if (tries === 2 || (sameOrder && order() !== before)) {
          state.setConflict(true)
          return false
        }
      }
    })
  }

  /** Withdraws the offer to go on, once everything before it is written and if `stands` still says so. */
  dismiss(stands: () => boolean): Promise<MusicQueue | undefined> {
    return this.#inTurn(async () => (stands() ? musicApi().dismiss(this.#state.version) : undefined))
  }

  /** One write after another, or this page's own writes would refuse each other. */
  #inTurn<T>(write: () => Promise<T>): Promise<T> {
    this.#waiting = undefined
    return this.#writes(write)
  }

  async #send(patch: QueuePatch, keepalive: boolean): Promise<void> {
    const { version } = await musicApi().patch(patch, keepalive)
    // Any other number: somebody else's change came between, and the hub tells of it.
    if (version === this.#state.version + 1) this.#state.saved(version)
  }

  /** Positions that wait go as one, the newest: a slow server must not let them pile up in front of a change. */
  #writePosition(patch: QueuePatch, keepalive: boolean): Promise<unknown> | undefined {
    const waiting = this.#waiting
    if (waiting) {
      waiting.patch = { ...waiting.patch, ...patch }
      waiting.keepalive ||= keepalive
      return waiting.sent
    }
    const own: PositionWrite = { patch, keepalive }
    void this.written().then(() => {
      if (this.#waiting === own) this.#waiting = undefined
    })
    own.sent = this.#inTurn(() => this.#send(own.patch, own.keepalive))
    this.#waiting = own
    return own.sent
  }
}
