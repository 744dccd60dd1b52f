import { setMusicFlag } from '#core/shell/music-presence.svelte.ts'
import { musicDismissed, musicState, setMusicDismissed } from '../../music-state.svelte.ts'
import { musicApi } from '../api.ts'
import { serverQueue } from '../queue.ts'
import type { MusicPlayOptions, MusicQueue, QueueContinuation, QueueReplace, QueueSource } from '../records.ts'
import { isOutdated } from '../server-queue.ts'
import { edit, shuffleQueue } from './changes.ts'
import { takeQueue } from './follow.ts'
import { addLocal, clearLocal, leaveLocal, moveLocal, removeLocal, shuffleLocal } from './local.ts'
import { halt, releaseSession, start, takeOver } from './player.ts'
import { preloadSoon } from './preload.ts'
import { queuePlace } from './reports.ts'
import { noCommandSince, slots } from './slots.ts'

/* The commands of the music player. */

export { playDownloaded } from './local.ts'
export { hold, jumpTo, next, pause, previous, resume, seek, setVolume, stop, toggle } from './player.ts'

export async function play(source: QueueSource, options: MusicPlayOptions = {}): Promise<void> {
  takeOver()
  await replaceQueue(source, options, start)
}

async function replaceQueue(
  source: QueueSource,
  options: MusicPlayOptions,
  begin: typeof start,
  signal?: AbortSignal,
): Promise<void> {
  const { shuffle = false, startItemId, startS = 0, paused = false } = options
  const body: QueueReplace = { source, shuffle, ...(startItemId && { start_item_id: startItemId }) }
  let started: Promise<void> | undefined
  try {
    await serverQueue.change({
      send(version) {
        signal?.throwIfAborted()
        return musicApi().replace(body, version)
      },
      take(queue, done) {
        if (!done) return takeQueue(queue)
        // Downloads play on until there is something else to play.
        leaveLocal()
        serverQueue.accept(queue)
        const { current } = musicState
        if (!current || signal?.aborted) return halt()
        musicState.offerBar(paused)
        started = begin(current, startS, !paused)
      },
    })
  } catch (error) {
    if (!signal?.aborted) console.error('music: the source could not be played', error)
  }
  await started
}

/** Rejects when nothing was added, so that nobody is told otherwise. */
async function add(source: QueueSource, where: 'next' | 'end'): Promise<void> {
  if (musicState.local) return addLocal(source, where)
  const send = (version: number) => musicApi().add(source, where, version)
  if (!(await serverQueue.change({ send, take: takeQueue }))) throw new Error('the queue was changed elsewhere')
}

export const addNext = (source: QueueSource): Promise<void> => add(source, 'next')
export const addToEnd = (source: QueueSource): Promise<void> => add(source, 'end')

export async function move(entryId: string, to: number): Promise<void> {
  if (musicState.local) return moveLocal(entryId, to)
  const place = () => musicState.entries.findIndex(({ id }) => id === entryId)
  // Moves that wait for one another add up: two steps down are two, however fast they were asked for.
  const by = to - place()
  const target = () => Math.min(Math.max(0, place() + by), musicState.entries.length - 1)
  await edit((version) => musicApi().move(entryId, target(), version), true)
}

export async function remove(entryId: string): Promise<void> {
  if (musicState.local) return removeLocal(entryId)
  await edit((version) => musicApi().remove(entryId, version), true)
}

export async function clear(): Promise<void> {
  if (musicState.local) return clearLocal()
  try {
    await serverQueue.change({
      send: (version) => musicApi().clear(version),
      take(queue, done) {
        if (!done) return takeQueue(queue)
        serverQueue.accept(queue)
        halt()
      },
    })
  } catch (error) {
    console.error('music: the queue could not be cleared', error)
  }
}

export async function setShuffle(on: boolean): Promise<void> {
  if (musicState.local) shuffleLocal(on)
  else await shuffleQueue(on)
}

export async function cycleRepeat(): Promise<void> {
  const { repeat: before } = musicState
  const repeat = before === 'off' ? 'all' : before === 'all' ? 'one' : 'off'
  musicState.arranged({ repeat })
  preloadSoon()
  await serverQueue.write({ repeat })
}

/** Closes the music bar: the music ends here, and no device offers to go on with it. */
export async function dismiss(): Promise<void> {
  const { current: entry, local } = musicState
  if (!entry) return
  const { plan, position: played } = slots.current
  const position = plan ? played : musicState.position
  if (plan) void serverQueue.write({ current_id: entry.id, position_s: position })
  setMusicFlag(false)
  halt()
  releaseSession()
  musicState.closed(position)
  if (local) return

  const isLatest = noCommandSince()
  setMusicDismissed(entry.id)
  let queue: MusicQueue | undefined
  try {
    queue = await serverQueue.dismiss(isLatest)
  } catch (error) {
    if (!isOutdated(error)) throw error
    const fresh = await serverQueue.read()
    if (!isLatest() || !fresh.resume_here || fresh.current_id !== entry.id) return
    queue = await musicApi().dismiss(fresh.version)
  }
  if (!queue) return
  if (musicDismissed() === entry.id) setMusicDismissed()
  if (isLatest() && queue.version >= musicState.version) serverQueue.accept(queue)
}

/** Whether the server's queue is the one that another device sent. */
function isSameQueue({ entries, version }: MusicQueue, sent: QueueContinuation): boolean {
  const ids = entries.map(({ item }) => item.id)
  const { itemIds } = sent
  if (!sent.sameProfile) return ids.join() === itemIds.join()
  if (sent.version) return version >= sent.version && itemIds.every((id) => ids.includes(id))
  // A long queue is sent as the stretch around the current track.
  return ids.some((_, from) => itemIds.every((id, i) => ids[from + i] === id))
}

/** Goes on with what another device played. */
export async function continueQueue(sent: QueueContinuation): Promise<void> {
  const { itemId, itemIds, positionS, paused, signal } = sent
  if (signal?.aborted) return
  const isStillOurs = takeOver()
  const begin: typeof start = (...args) => {
    signal?.addEventListener('abort', () => isStillOurs() && halt())
    return start(...args)
  }
  const queue = await serverQueue.read().catch((error) => console.error('music: the queue could not be read', error))
  if (signal?.aborted) return
  const entry = queue?.entries.find(({ item }) => item.id === itemId)
  if (!queue || !entry || !isSameQueue(queue, sent)) {
    const options = { startItemId: itemId, startS: positionS, paused }
    return replaceQueue({ type: 'tracks', ids: [...itemIds] }, options, begin, signal)
  }
  leaveLocal()
  serverQueue.accept({ ...queue, current_id: entry.id })
  if (entry.id === queue.current_id) queuePlace.known(queue.position_s, entry.id)
  else void queuePlace.tell(serverQueue.write({ current_id: entry.id, position_s: positionS }), positionS, entry.id)
  if (paused) musicState.offerBar(true)
  await begin(entry, positionS, !paused)
}

/** The music belonged to somebody else. */
export function reset(): void {
  leaveLocal()
  halt()
  releaseSession()
}
