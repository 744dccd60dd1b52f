import { serverBase } from '#core/app/server.ts'
import type { LocalPlayback } from '#offline/records.ts'
import type { MusicQuality } from '../../music-state.svelte.ts'
import type { PlaybackPlan } from '../../records.ts'
import type { QueueEntry } from '../records.ts'
import type { Source } from './copies.ts'
import type { Plans } from './plans.ts'
import { qualityOf } from './quality.ts'
import type { SoundLock } from './unlock.ts'

/** Paths lie below the server; stored copies bring whole addresses, whatever their scheme. */
const mediaAddress = (url: string) =>
  /^[a-z][a-z\d+.-]*:/i.test(url) ? url : `${serverBase()}/${url.replace(/^\//, '')}`

export interface SlotParts {
  plans: Plans
  lock: SoundLock
}

/** One of the two places for a track: the one that plays, and the one that is ready to. */
export class MusicSlot {
  readonly element = new Audio()
  entryId = ''
  itemId = ''
  plan: PlaybackPlan | undefined
  /** Loaded far enough to start at once. */
  ready = false
  /** The server keeps a session for the plan. */
  open = false
  /** The file is on this device: nothing has to be asked for to play or seek. */
  stored = false
  /** Seconds of the track before the stream begins. */
  offset = 0
  /** Moves on whenever the slot gets something else to hold; work for an older one stops. */
  token = 0
  #file: string | undefined
  #copy: LocalPlayback | undefined
  #loading: AbortController | undefined
  #parts: SlotParts

  constructor(parts: SlotParts) {
    this.#parts = parts
    this.element.preload = 'auto'
    this.element.setAttribute('playsinline', '')
  }

  /** Makes room for a track; answers the token of the work for it. */
  begin({ id, item }: QueueEntry): number {
    this.clear()
    this.entryId = id
    this.itemId = item.id
    return this.token
  }

  /** Ends with the slot's present content. */
  get signal(): AbortSignal {
    this.#loading ??= new AbortController()
    return this.#loading.signal
  }

  /** A stream that the server made from some place on, and not the file as a whole. */
  get converted(): boolean {
    return this.plan?.mode === 'audio_transcode' && !this.stored
  }

  get quality(): MusicQuality | undefined {
    return this.plan && qualityOf(this.plan, this.#copy !== undefined)
  }

  /** Where the plan has its sound. */
  get address(): string {
    return mediaAddress(this.plan?.url ?? '')
  }

  get position(): number {
    return this.offset + this.element.currentTime
  }

  /** Seconds until the element ends. */
  get rest(): number {
    return this.element.duration - this.element.currentTime
  }

  /** The buffered stretch around a place in the track, in the element's time. */
  buffered(position = this.position): { end: number } | undefined {
    const { buffered } = this.element
    const time = position - this.offset
    for (let i = 0; i < buffered.length; i++) {
      if (time >= buffered.start(i) - 0.1 && time <= buffered.end(i)) return { end: buffered.end(i) }
    }
    return
  }

  /** The server keeps a session for its own plans. */
  take({ plan, copy }: Source): void {
    this.plan = plan
    this.#copy = copy
    this.stored = copy !== undefined
    this.open = !copy
  }

  /** Plays what the slot has taken from a place in the track. */
  stream(from = 0): void {
    this.offset = this.converted ? from : 0
    this.#load(this.address, from - this.offset)
  }

  /** Plays a file that was loaded as a whole; the server need not keep its session. */
  hold(file: Blob): void {
    this.#file = URL.createObjectURL(file)
    this.stored = true
    this.#load(this.#file, 0)
    this.closeSession()
  }

  #load(address: string, time: number): void {
    this.element.src = address
    // Before anything is loaded this is where playback will begin.
    if (time > 0) this.element.currentTime = time
  }

  closeSession(): void {
    if (this.open && this.plan) this.#parts.plans.end(this.itemId, this.plan)
    this.open = false
  }

  clear(): void {
    this.token++
    this.#loading?.abort()
    this.#loading = undefined
    if (this.element.hasAttribute('src') && !this.#parts.lock.holdsClip(this.element)) {
      this.element.pause()
      this.element.removeAttribute('src')
      this.element.load()
    }
    if (this.#file) URL.revokeObjectURL(this.#file)
    this.#copy?.release()
    this.closeSession()
    this.#file = undefined
    this.#copy = undefined
    this.plan = undefined
    this.ready = false
    this.stored = false
    this.offset = 0
    this.entryId = ''
    this.itemId = ''
  }
}
