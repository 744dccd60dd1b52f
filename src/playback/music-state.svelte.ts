import type { Message } from '#core/api/errors.ts'
import { local } from '#core/plain/storage.ts'
import { musicPresence } from '#core/shell/music-presence.svelte.ts'
import type { MusicQueue, QueueEntry, RepeatMode } from './music/records.ts'

/** Why the music stopped: the track does not play, no network, no free stream, a server that updates itself. */
export type MusicErrorKind = 'failed' | 'offline' | 'busy' | 'updating'

/** How the current track plays. */
export interface MusicQuality {
  /** False for a converted stream. */
  original: boolean
  /** It plays from this device. */
  downloaded?: boolean
  codec?: string | undefined
  bitrateKbps?: number | undefined
  reason: Message
  /** What forced a conversion. */
  causes: Message[]
}

/** What every view of the music shows. The engine and the queue's own functions tell it what happens. */
export class MusicState {
  entries = $state.raw<readonly QueueEntry[]>([])
  currentId = $state('')
  shuffle = $state(false)
  repeat = $state<RepeatMode>('off')
  /** Somebody wants to hear music, also while it waits for the network to return. */
  wanted = $state(false)
  /** It goes, or begins to. */
  playing = $state(false)
  /** It waits for data. */
  buffering = $state(false)
  position = $state(0)
  duration = $state(0)
  /** Sound that would still play without a network, the next track included. */
  loadedAheadS = $state(0)
  quality = $state.raw<MusicQuality>()
  error = $state<MusicErrorKind>()
  /** Of the server's queue as last seen; 0 before that and in a local queue. */
  version = $state(0)
  /** Another device changed the queue first, so the last change here was not made. */
  conflict = $state(false)
  /** The queue is one of downloaded tracks that the server does not know. */
  local = $state(false)
  /** This page started a track: the playback is its own. */
  engaged = $state(false)
  /** The music bar is offered. */
  bar = $state(false)
  loaded = $state(false)
  volume = $state(1)
  muted = $state(false)
  /** A video plays, and music waits. */
  held = $state(false)

  readonly index = $derived(this.entries.findIndex(({ id }) => id === this.currentId))
  readonly current: QueueEntry | undefined = $derived(this.entries[this.index])
  readonly active = $derived(this.current !== undefined)

  // --- The queue

  /** Shows the server's queue. While music plays, position and duration are the player's. */
  applyQueue(queue: MusicQueue): void {
    if (!queue.current_id) this.bar = false
    musicPresence.on = queue.entries.length > 0
    this.entries = queue.entries
    this.currentId = queue.current_id ?? ''
    this.shuffle = queue.shuffle
    this.repeat = queue.repeat
    this.loaded = true
    this.version = queue.version
    if (!this.playing) this.#standAt(queue.position_s)
  }

  /** Downloads take the place of the server's queue. */
  applyLocal(entries: readonly QueueEntry[], shuffle: boolean): void {
    musicPresence.on = true
    this.entries = entries
    this.shuffle = shuffle
    this.loaded = true
    this.local = true
    this.version = 0
    this.conflict = false
    this.bar = false
  }

  leftLocal(): void {
    this.local = false
  }

  /** Somebody changed the queue here. */
  arranged(changes: Partial<Pick<MusicState, 'entries' | 'currentId' | 'shuffle' | 'repeat'>>): void {
    Object.assign(this, changes)
  }

  /** The server took a change that leaves the entries as they are. */
  saved(version: number): void {
    this.version = version
  }

  setConflict(on: boolean): void {
    this.conflict = on
  }

  offerBar(on: boolean): void {
    this.bar = on
  }

  // --- What plays

  started(entry: QueueEntry, from: number, aloud: boolean): void {
    this.engaged = true
    this.currentId = entry.id
    this.error = undefined
    this.wanted = aloud
    this.playing = aloud
    this.buffering = aloud
    this.#standAt(from, entry)
  }

  resumed(): void {
    this.error = undefined
    this.wanted = true
    this.playing = true
  }

  waiting(): void {
    this.buffering = true
  }

  sounding(): void {
    this.buffering = false
    this.bar = true
  }

  movedTo(position: number, duration = this.duration): void {
    this.position = position
    this.duration = duration
  }

  loadedAhead(seconds: number): void {
    this.loadedAheadS = seconds
  }

  playsAs(quality: MusicQuality): void {
    this.quality = quality
  }

  /** It does not sound any more; only without a network it is still wanted. */
  halted(error?: MusicErrorKind): void {
    this.playing = false
    this.buffering = false
    if (error !== 'offline') this.wanted = false
    if (!error) return
    this.error = error
    // Leads to the reason, also when nothing has sounded yet.
    this.bar = true
  }

  /** The player holds nothing any more; it can go on from the same place. */
  silenced(): void {
    this.halted()
    this.engaged = false
    this.loadedAheadS = 0
  }

  /** Nothing is left to play, or somebody else plays it. */
  over(): void {
    this.silenced()
    this.bar = false
    this.position = 0
    this.duration = 0
    this.quality = undefined
  }

  /** Its bar was closed: the queue stays, at the place where it was. */
  closed(position: number): void {
    this.#standAt(position)
    this.error = undefined
  }

  /** The music belonged to somebody else. */
  reset(): void {
    this.over()
    musicPresence.on = false
    this.error = undefined
    this.entries = []
    this.currentId = ''
    this.loaded = false
    this.local = false
    this.version = 0
    this.conflict = false
  }

  #standAt(position: number, entry = this.current): void {
    this.position = position
    this.duration = entry?.item.runtime_s ?? 0
  }

  // --- The sound

  setVolume(volume: number, muted = this.muted): void {
    this.volume = Math.min(1, Math.max(0, volume))
    this.muted = muted
  }

  hold(on: boolean): void {
    this.held = on
  }
}

export const musicState: Readonly<MusicState> = new MusicState()

const DISMISSED_KEY = 'orvan.music.dismissed'

/** The entry whose bar was closed here while the server has not heard of it yet. */
export const musicDismissed = (): string | null => local.get(DISMISSED_KEY)
export const setMusicDismissed = (entryId?: string): void => local.set(DISMISSED_KEY, entryId)
