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

/** What every view of the music shows. Only the engine and the queue's own functions write it. */
class MusicState {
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
}

export const musicState = new MusicState()

/** Shows the server's queue. While music plays, position and duration are the player's. */
export function applyQueue(queue: MusicQueue): void {
  if (!queue.current_id) musicState.bar = false
  musicPresence.on = queue.entries.length > 0
  musicState.entries = queue.entries
  musicState.currentId = queue.current_id ?? ''
  musicState.shuffle = queue.shuffle
  musicState.repeat = queue.repeat
  musicState.loaded = true
  musicState.version = queue.version
  if (musicState.playing) return
  musicState.position = queue.position_s
  musicState.duration = musicState.current?.item.runtime_s ?? 0
}

const DISMISSED_KEY = 'orvan.music.dismissed'

/** The entry whose bar was closed here while the server has not heard of it yet. */
export const musicDismissed = (): string | null => local.get(DISMISSED_KEY)
export const setMusicDismissed = (entryId?: string): void => local.set(DISMISSED_KEY, entryId)
