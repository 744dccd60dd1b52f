/*
 * Sends arrangements of the queue to the server and brings the answers back into what this page
 * shows and plays. Changes run through the `ServerQueue`, which supplies the version to send; the
 * queue that results goes to the follower. Adding rejects on failure, whereas moving, removing and
 * clearing log the error and resolve.
 */
import { settled } from '#core/api/settled.ts'
import type { MusicState } from '../../music-state.svelte.ts'
import { musicApi } from '../api.ts'
import type { MusicQueue, QueueEntry, QueueSource } from '../records.ts'
import type { ServerQueue } from '../server-queue.ts'
import type { Follower } from './follow.ts'
import type { Player } from './player.ts'

/** How a queue is arranged, wherever it is kept. */
export interface Arrangement {
  /** Rejects when nothing was added, so that nobody is told otherwise. */
  add(source: QueueSource, where: 'next' | 'end'): Promise<void>
  move(entryId: string, to: number): Promise<void>
  remove(entryId: string): Promise<void>
  clear(): Promise<void>
  shuffle(on: boolean): Promise<void>
}

interface Parts {
  state: Readonly<MusicState>
  queue: ServerQueue
  player: Player
  follower: Follower
}

/**
 * Compares the ids of the track, its album and its artists with those of the source: an album
 * source 'x' matches a track whose `album_id` is 'x'. Ids that are missing are passed over.
 */
const isOf = ({ item }: QueueEntry, source: QueueSource): boolean => {
  const ids = source.type === 'tracks' ? source.ids : [source.id]
  return [item.id, item.album_id, ...(item.artists ?? []).map(({ id }) => id)].some((id) => id && ids.includes(id))
}

/** Arranges the server's queue without disturbing what plays. A change that fails leaves everything as it was. */
export class QueueChanges implements Arrangement {
  #parts: Parts

  constructor(parts: Parts) {
    this.#parts = parts
  }

  async add(source: QueueSource, where: 'next' | 'end'): Promise<void> {
    const { state, queue, follower } = this.#parts
    // Taken before anything is sent, so that `find` can tell new entries from old ones.
    const before = state.loaded && new Set(state.entries.map(({ id }) => id))
    const send = async () => {
      const added = await queue.change({
        send: (version) => musicApi().add(source, where, version),
        take: (changed) => follower.take(changed),
      })
      if (!added) throw new Error('the queue was changed elsewhere')
      return added
    }
    const find = async () => {
      if (!before) throw new Error('there is nothing to compare with')
      const { entries } = await musicApi().queue()
      return entries.some((entry) => !before.has(entry.id) && isOf(entry, source)) || undefined
    }
    await settled(send, find)
  }

  async move(entryId: string, to: number): Promise<void> {
    const { state } = this.#parts
    const place = () => state.entries.findIndex(({ id }) => id === entryId)
    // Moves that wait for one another add up: two steps down are two, however fast they were asked for.
    const by = to - place()
    // Worked out when the request is sent, not when the move was asked for. The result stays
    // between 0 and the last index, also if the queue has become shorter by then.
    const target = () => Math.min(Math.max(0, place() + by), state.entries.length - 1)
    await this.#edit((version) => musicApi().move(entryId, target(), version), true)
  }

  async remove(entryId: string): Promise<void> {
    await this.#edit((version) => musicApi().remove(entryId, version), true)
  }

  async clear(): Promise<void> {
    const { queue, player, follower } = this.#parts
    try {
      await queue.change({
        send: (version) => musicApi().clear(version),
        // The player halts only if the clearing was done; otherwise the queue as it now stands
        // goes to the follower.
        take(changed, done) {
          if (!done) return follower.take(changed)
          queue.accept(changed)
          player.halt()
        },
      })
    } catch (error) {
      console.error('music: the queue could not be cleared', error)
    }
  }

  /** The server shuffles, so that every device plays the same order. */
  async shuffle(on: boolean): Promise<void> {
    const { state, queue } = this.#parts
    state.arranged({ shuffle: on })
    await queue.write({ shuffle: on })
    // The write carries just the flag, so the shuffled entries have to be read afterwards.
    await this.#edit(() => queue.read())
  }

  async #edit(send: (version: number) => Promise<MusicQueue>, sameOrder = false): Promise<void> {
    const { queue, follower } = this.#parts
    try {
      await queue.change({ send, sameOrder, take: (changed) => follower.take(changed) })
    } catch (error) {
      console.error('music: the queue could not be changed', error)
    }
  }
}
