import { musicState } from '../../music-state.svelte.ts'
import { queueWatch, serverQueue } from '../queue.ts'
import type { MusicQueue, QueueEntry } from '../records.ts'
import { halt, start } from './player.ts'
import { preloadSoon } from './preload.ts'
import { queuePlace } from './reports.ts'

/** Plays what the queue now says, `before` being the entry that was current. */
export function settle(before: QueueEntry | undefined): void {
  const { current, engaged, bar } = musicState
  if (!current) halt()
  else if (!engaged && !bar) return
  else if (current.id !== before?.id) void start(current, 0, musicState.wanted)
  else preloadSoon()
}

/**
 * Takes over a queue that was changed. What plays here stays the current entry as long as it is there: the server
 * may not have heard of it yet.
 */
export function takeQueue(queue: MusicQueue): void {
  if (musicState.local) return
  const { current: before, engaged, position, duration } = musicState
  const stays = engaged && queue.entries.some(({ id }) => id === before?.id)
  serverQueue.accept(stays ? { ...queue, current_id: before?.id } : queue)
  if (stays) musicState.movedTo(position, duration)
  else queuePlace.known(0, queue.current_id)
  settle(before)
}

/** Another device changed the queue. */
export function followQueue(queue: MusicQueue): void {
  const { engaged, entries, local } = musicState
  if (local) return
  if (!engaged) {
    serverQueue.show(queue)
    return
  }
  const known = new Set(entries.map(({ id }) => id))
  const holds = queue.entries.some(({ id }) => id === musicState.currentId)
  // A queue of nothing but new entries is what another device plays instead.
  const replaced = !queue.entries.some(({ id }) => known.has(id))
  if (!holds && (replaced || !queue.resume_here)) halt()
  takeQueue(queue)
}

queueWatch.followWith(followQueue)

/** Whoever comes back to the page sees the queue as it is now. */
document.addEventListener('visibilitychange', async () => {
  if (document.hidden || musicState.playing || !musicState.loaded || musicState.local) return
  const queue = await serverQueue.read().catch(() => undefined)
  if (queue && !musicState.playing && queue.version > musicState.version) followQueue(queue)
})
