import { musicState } from '../../music-state.svelte.ts'
import { serverQueue } from '../queue.ts'
import type { MusicQueue } from '../records.ts'
import { takeQueue } from './follow.ts'

/** Changes the queue without disturbing what plays. A change that fails leaves everything as it was. */
export async function edit(send: (version: number) => Promise<MusicQueue>, sameOrder = false): Promise<void> {
  try {
    await serverQueue.change({ send, sameOrder, take: takeQueue })
  } catch (error) {
    console.error('music: the queue could not be changed', error)
  }
}

/** The server shuffles, so that every device plays the same order. */
export async function shuffleQueue(on: boolean): Promise<void> {
  musicState.arranged({ shuffle: on })
  await serverQueue.write({ shuffle: on })
  await edit(() => serverQueue.read())
}
