/*
 * Keeps a pair of slots that trade roles: `swap` turns the prepared one into the current one
 * without touching what either has loaded. Volume and muting go to both elements, so a swap does
 * not change the loudness.
 */
import type { MusicState } from '../../music-state.svelte.ts'
import { MusicSlot, type SlotParts } from './slot.ts'

/** Gapless playback: one plays; the other one holds the next track in memory, so that it follows without a gap. */
export class Slots {
  current: MusicSlot
  next: MusicSlot
  #state: Readonly<MusicState>

  constructor(state: Readonly<MusicState>, parts: SlotParts) {
    this.#state = state
    this.current = new MusicSlot(parts)
    this.next = new MusicSlot(parts)
    this.followVolume()
  }

  get elements(): HTMLAudioElement[] {
    return [this.current.element, this.next.element]
  }

  swap(): void {
    const { current, next } = this
    this.current = next
    this.next = current
  }

  clear(): void {
    this.current.clear()
    this.next.clear()
  }

  followVolume(): void {
    for (const element of this.elements) {
      element.volume = this.#state.volume
      element.muted = this.#state.muted
    }
  }

  showQuality(): void {
    const { quality } = this.current
    if (quality) this.#state.playsAs(quality)
  }

  /**
   * Buffered up to 200 s while at 50 s, with a ready next track of 180 s, gives 330 s. A duration
   * that is not yet known, or infinite, counts as 0.
   */
  measureAhead(): void {
    const { current, next } = this
    const ahead = (current.buffered()?.end ?? 0) - current.element.currentTime
    const { duration } = next.element
    const following = next.ready && Number.isFinite(duration) ? duration : 0
    this.#state.loadedAhead(Math.round(Math.max(0, ahead) + following))
  }
}
