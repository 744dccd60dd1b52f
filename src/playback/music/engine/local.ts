/*
 * Keeps a queue of downloads in the shared music state and changes it without asking the server.
 * Playing turns records into entries, makes the state local and starts the adoption, which ends
 * the local queue through `leave` when the server takes over. Changes write a new list of entries
 * to the state, then play another entry or have the next one preloaded again. The order from
 * before shuffling is kept beside the state, so additions and removals must reach both.
 */
import { setLocalImage } from '#core/ui/images.ts'
import { albumTracks, isReadyTrack } from '#offline/albums.ts'
import type { DownloadRecord } from '#offline/records.ts'
import { localCoverRef, localEntry, restoreOrder, shuffleAfter } from '../../local-queue.ts'
import type { MusicPlayOptions, QueueEntry, QueueSource } from '../records.ts'
import { Adoption, type AdoptionParts } from './adoption.ts'
import type { Arrangement } from './changes.ts'
import { loadDownloads } from './copies.ts'
import { neighbour } from './order.ts'
import type { Player } from './player.ts'

interface Parts extends AdoptionParts {
  player: Player
}

/**
 * The store must have started before `ready` is read. Tracks asked for by id come in the order of
 * the downloads, not of the ids, and a source of another type gives an empty list.
 */
async function tracksOf(source: QueueSource): Promise<DownloadRecord[]> {
  const downloads = await loadDownloads()
  await downloads.start()
  if (source.type === 'album') return albumTracks(downloads.ready, source.id)
  const ids = source.type === 'tracks' ? source.ids : source.type === 'track' ? [source.id] : []
  return downloads.ready.filter((record) => isReadyTrack(record) && ids.includes(record.itemId))
}

/** A queue of downloaded tracks, which plays without the server. */
export class LocalQueue implements Arrangement {
  #parts: Parts
  #adoption: Adoption
  /** Entry ids as the queue was made, before any shuffling. */
  #order: string[] = []
  /**
   * Numbers the entries, so that a track added twice still gets two different numbers.
   */
  #sequence = 0
  /**
   * Covers registered for this queue; several entries of one track share one.
   */
  #covers = new Set<string>()

  constructor(parts: Parts) {
    this.#parts = parts
    this.#adoption = new Adoption(parts, {
      inOrder: () => restoreOrder(parts.state.entries, this.#order),
      leave: () => this.leave(),
    })
  }

  /** Waits for the network; answers how to stop. */
  listen(): () => void {
    return this.#adoption.listen()
  }

  /**
   * Without a ready track it returns before anything is touched, and what plays goes on. A
   * `startItemId` that is not among the tracks counts as none: then the first one starts, or a
   * random one when shuffling.
   */
  async play(
    records: readonly DownloadRecord[],
    { shuffle = false, startItemId, startS = 0, paused = false }: MusicPlayOptions = {},
  ): Promise<void> {
    const { state, player } = this.#parts
    const tracks = records.filter(isReadyTrack)
    if (tracks.length === 0) return
    player.takeOver()
    player.silence()
    // Has to come before the new entries are made, or it would take away their covers as well.
    this.#releaseCovers()
    this.#sequence = 0
    const entries = tracks.map((track) => this.#entryOf(track))
    this.#order = entries.map(({ id }) => id)
    const chosen = entries.find(({ item }) => item.id === startItemId)
    const first = chosen ?? entries[shuffle ? Math.floor(Math.random() * entries.length) : 0]
    if (!first) return
    state.applyLocal(shuffle ? shuffleAfter(entries, first.id) : entries, shuffle)
    this.#adoption.start()
    await player.start(first, startS, !paused)
  }

  /**
   * Does nothing when the queue is not local, so it may be called twice.
   */
  leave(): void {
    const { state } = this.#parts
    if (!state.local) return
    this.#adoption.stop()
    this.#releaseCovers()
    this.#order = []
    state.leftLocal()
  }

  async add(source: QueueSource, where: 'next' | 'end'): Promise<void> {
    const { state, follower, changes } = this.#parts
    const tracks = await tracksOf(source)
    // Handed over to the server meanwhile.
    if (!state.local) return changes.add(source, where)
    const added = tracks.map((track) => this.#entryOf(track))
    if (added.length === 0) throw new Error('nothing of it is on this device')
    const { entries, index } = state
    // With index 1 in abc, 'next' gives 2 and the result is abdc. A negative index counts as 0.
    const at = where === 'end' ? entries.length : Math.max(index, 0) + 1
    state.arranged({ entries: [...entries.slice(0, at), ...added, ...entries.slice(at)] })
    this.#order.push(...added.map(({ id }) => id))
    // The current entry is the same as before, so this only preloads what may now come next.
    follower.settle(state.current)
  }

  /**
   * `to` is the index the entry has afterwards: a moved to 2 in abc gives bca. An unknown entry or
   * an index out of range changes nothing.
   */
  async move(entryId: string, to: number): Promise<void> {
    const { state, preload } = this.#parts
    const entry = state.entries.find(({ id }) => id === entryId)
    if (!entry || to < 0 || to >= state.entries.length) return
    const entries = state.entries.filter((each) => each !== entry)
    entries.splice(to, 0, entry)
    state.arranged({ entries })
    preload.soon()
  }

  async remove(entryId: string): Promise<void> {
    const { state, player, follower } = this.#parts
    const { current } = state
    // Must be read while the entry is still in the list, as it is found from the current index. If
    // nothing follows, or repeating leads back to the removed entry itself, the queue is cleared.
    const following = neighbour(state, 1)
    state.arranged({ entries: state.entries.filter(({ id }) => id !== entryId) })
    this.#order = this.#order.filter((id) => id !== entryId)
    if (entryId !== current?.id) follower.settle(current)
    else if (!following || following.id === entryId) await this.clear()
    else void player.start(following, 0, state.wanted)
  }

  async clear(): Promise<void> {
    const { state, player } = this.#parts
    state.arranged({ entries: [], currentId: '' })
    this.leave()
    player.halt()
  }

  /**
   * What plays is not touched; only the entry after it may be another one, hence the preload.
   */
  async shuffle(on: boolean): Promise<void> {
    const { state, preload } = this.#parts
    const { entries, currentId } = state
    state.arranged({
      shuffle: on,
      entries: on ? shuffleAfter(entries, currentId) : restoreOrder(entries, this.#order),
    })
    preload.soon()
  }

  #entryOf(record: DownloadRecord): QueueEntry {
    const { itemId, poster } = record
    const ref = localCoverRef(itemId)
    if (poster && !this.#covers.has(ref)) {
      this.#covers.add(ref)
      setLocalImage(ref, URL.createObjectURL(new Blob([poster.data], { type: poster.type })))
    }
    return localEntry(record, this.#sequence++)
  }

  /**
   * The set must be emptied too, or `#entryOf` would take the covers for registered and not set
   * them again.
   */
  #releaseCovers(): void {
    for (const ref of this.#covers) setLocalImage(ref)
    this.#covers.clear()
  }
}
