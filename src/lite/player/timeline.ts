import type { PlaybackPlan } from '#playback/records.ts'
import { listen } from '../dom.ts'
import { createTimer, type Scope, type Timer } from '../scope.ts'

/** Skips that follow each other within this time cost one new stream. */
const SETTLE_MS = 500

const reaches = (ranges: TimeRanges, time: number) => ranges.length > 0 && time < ranges.end(ranges.length - 1)

/**
 * Where in the title the video is, and how it gets elsewhere. A progressive stream begins somewhere in the title
 * and holds only what has arrived; for any other place a new one is asked for.
 */
export class Timeline {
  #video: HTMLVideoElement
  #onReload: () => void
  #settling: Timer
  /** Stands in for the video's own time until the video has been taken there. */
  #start: number | undefined
  #pending: number | undefined
  #progressiveAddress: string | undefined
  #offset = 0

  constructor(scope: Scope, video: HTMLVideoElement, start: number, onReload: () => void) {
    this.#video = video
    this.#start = start
    this.#onReload = onReload
    this.#settling = createTimer(scope)
    scope.own(listen(video, 'loadedmetadata', () => this.#goToStart()))
  }

  get position(): number {
    return this.#start ?? (this.#video.currentTime + this.#offset || 0)
  }

  /** Where the viewer is heading. */
  get target(): number {
    return this.#pending ?? this.position
  }

  load(address: string, { mode, start_s }: PlaybackPlan): void {
    if (mode === 'progressive') {
      this.#progressiveAddress = address
      this.#offset = start_s || 0
    }
    this.#video.src = address
  }

  seek(target: number): void {
    this.#settling.clear()
    this.#pending = target
    if (this.#start !== undefined) return
    const time = target - this.#offset
    const { buffered, seekable } = this.#video
    // Some engines cannot move in a stream that takes no ranges, not even in what they have of it.
    if (!this.#progressiveAddress || (time >= 0 && reaches(buffered, time) && reaches(seekable, time))) {
      this.#pending = undefined
      this.#video.currentTime = time
    } else this.#settling.set(SETTLE_MS, () => this.#reloadAt(target))
  }

  #goToStart(): void {
    if (this.#start === undefined) return
    this.#video.currentTime = Math.max(0, this.#start - this.#offset)
    this.#start = undefined
    if (this.#pending !== undefined) this.seek(this.#pending)
  }

  #reloadAt(target: number): void {
    this.#offset = target
    this.#pending = undefined
    this.#video.src = `${this.#progressiveAddress}?t=${target}`
    this.#onReload()
  }
}
