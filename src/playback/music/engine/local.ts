import { connectivity } from '#core/app/connectivity.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { setMusicFlag } from '#core/shell/music-presence.svelte.ts'
import { setLocalImage } from '#core/ui/images.ts'
import { albumTracks, isReadyTrack } from '#offline/albums.ts'
import type { DownloadRecord } from '#offline/records.ts'
import { localCoverRef, localEntry, restoreOrder, shuffleAfter } from '../../local-queue.ts'
import { musicState } from '../../music-state.svelte.ts'
import { musicApi } from '../api.ts'
import { mediaSessionTrack } from '../media-session.ts'
import { serverQueue } from '../queue.ts'
import type { MusicPlayOptions, MusicQueue, QueueEntry, QueueSource } from '../records.ts'
import { shuffleQueue } from './changes.ts'
import { loadDownloads } from './copies.ts'
import { settle } from './follow.ts'
import { neighbour } from './order.ts'
import { halt, silence, start, takeOver } from './player.ts'
import { preloadSoon } from './preload.ts'
import { slots } from './slots.ts'

/* A queue of downloaded tracks plays without the server, and becomes the server's once there is a network again. */

const ADOPT_EVERY_MS = 30_000

/** Entry ids as the queue was made, before any shuffling. */
let order: string[] = []
let sequence = 0
const covers = new Set<string>()
let clock: ReturnType<typeof setInterval> | undefined

function entryOf(record: DownloadRecord): QueueEntry {
  const { itemId, poster } = record
  const ref = localCoverRef(itemId)
  if (poster && !covers.has(ref)) {
    covers.add(ref)
    setLocalImage(ref, URL.createObjectURL(new Blob([poster.data], { type: poster.type })))
  }
  return localEntry(record, sequence++)
}

function releaseCovers(): void {
  for (const ref of covers) setLocalImage(ref)
  covers.clear()
}

export async function playDownloaded(
  records: readonly DownloadRecord[],
  { shuffle = false, startItemId, startS = 0, paused = false }: MusicPlayOptions = {},
): Promise<void> {
  const tracks = records.filter(isReadyTrack)
  if (tracks.length === 0) return
  takeOver()
  silence()
  releaseCovers()
  sequence = 0
  const entries = tracks.map(entryOf)
  order = entries.map(({ id }) => id)
  const chosen = entries.find(({ item }) => item.id === startItemId)
  const first = chosen ?? entries[shuffle ? Math.floor(Math.random() * entries.length) : 0]
  if (!first) return
  musicState.applyLocal(shuffle ? shuffleAfter(entries, first.id) : entries, shuffle)
  clock ??= setInterval(adopt, ADOPT_EVERY_MS)
  await start(first, startS, !paused)
}

export function leaveLocal(): void {
  if (!musicState.local) return
  clearInterval(clock)
  clock = undefined
  releaseCovers()
  order = []
  musicState.leftLocal()
}

// --- Changing it

async function tracksOf(source: QueueSource): Promise<DownloadRecord[]> {
  const downloads = await loadDownloads()
  await downloads.start()
  if (source.type === 'album') return albumTracks(downloads.ready, source.id)
  const ids = source.type === 'tracks' ? source.ids : source.type === 'track' ? [source.id] : []
  return downloads.ready.filter((record) => isReadyTrack(record) && ids.includes(record.itemId))
}

export async function addLocal(source: QueueSource, where: 'next' | 'end'): Promise<void> {
  const added = (await tracksOf(source)).map(entryOf)
  if (added.length === 0) throw new Error('nothing of it is on this device')
  const { entries, index } = musicState
  const at = where === 'end' ? entries.length : Math.max(index, 0) + 1
  musicState.arranged({ entries: [...entries.slice(0, at), ...added, ...entries.slice(at)] })
  order.push(...added.map(({ id }) => id))
  settle(musicState.current)
}

export function moveLocal(entryId: string, to: number): void {
  const entry = musicState.entries.find(({ id }) => id === entryId)
  if (!entry || to < 0 || to >= musicState.entries.length) return
  const entries = musicState.entries.filter((each) => each !== entry)
  entries.splice(to, 0, entry)
  musicState.arranged({ entries })
  preloadSoon()
}

export function removeLocal(entryId: string): void {
  const { current } = musicState
  const following = neighbour(1)
  musicState.arranged({ entries: musicState.entries.filter(({ id }) => id !== entryId) })
  order = order.filter((id) => id !== entryId)
  if (entryId !== current?.id) settle(current)
  else if (!following || following.id === entryId) clearLocal()
  else void start(following, 0, musicState.wanted)
}

export function clearLocal(): void {
  musicState.arranged({ entries: [], currentId: '' })
  leaveLocal()
  halt()
}

export function shuffleLocal(on: boolean): void {
  const { entries, currentId } = musicState
  musicState.arranged({
    shuffle: on,
    entries: on ? shuffleAfter(entries, currentId) : restoreOrder(entries, order),
  })
  preloadSoon()
}

// --- Handing it over to the server

let adopting = false

/** The server's queue becomes this one, and what plays goes on without a break. */
async function adopt(): Promise<void> {
  // After an outage, the server may take it for somebody else's.
  if (!musicState.local || adopting || connectivity.offline || !viewer.isSure) return
  adopting = true
  try {
    if (musicState.engaged) await handToServer()
    else await returnToServer()
  } catch {
    // Tried again by the clock.
  } finally {
    adopting = false
  }
}

connectivity.onRecovery(() => void viewer.whenSure().then(adopt))

/** A queue that nobody listens to any more must not take the place of what other devices play. */
async function returnToServer(): Promise<void> {
  const queue = await serverQueue.read()
  if (!musicState.local || musicState.engaged) return
  leaveLocal()
  serverQueue.accept(queue)
  musicState.offerBar(false)
}

async function handToServer(): Promise<void> {
  const { entries, current, shuffle, repeat } = musicState
  if (!current) return
  const tracks = restoreOrder(entries, order)
  const queue = await musicApi().replace({
    source: { type: 'tracks', ids: tracks.map(({ item }) => item.id) },
    shuffle: false,
    repeat,
    start_item_id: current.item.id,
  })
  // Whatever was changed here in the meantime is not in the answer.
  const same = musicState.entries === entries && musicState.repeat === repeat
  if (!musicState.local || !musicState.engaged || !same) return
  await goOnWith(queue, tracks)
  if (shuffle) await shuffleQueue(true)
}

/** The entries get the server's ids; what plays and what is loaded ahead stay as they are. */
async function goOnWith(queue: MusicQueue, tracks: QueueEntry[]): Promise<void> {
  const { current: before, position, duration, playing } = musicState
  const counterpart = queue.entries[tracks.findIndex(({ id }) => id === before?.id)]
  leaveLocal()
  if (!counterpart || counterpart.item.id !== before?.item.id) {
    serverQueue.accept(queue)
    return settle(before)
  }
  serverQueue.accept({ ...queue, current_id: counterpart.id })
  musicState.movedTo(position, duration)
  if (!musicState.held) mediaSessionTrack(counterpart)
  slots.current.entryId = counterpart.id
  const following = neighbour(1, true)
  if (following && following.item.id === slots.next.itemId) slots.next.entryId = following.id
  setMusicFlag(musicState.bar)
  await serverQueue.write({ current_id: counterpart.id, position_s: position, ...(playing && { playing }) })
  preloadSoon()
}
