/*
 * Loads subtitle files and answers which of their lines belong to a given position. Tracks that
 * are to be shown each get an entry keyed by index, which moves from loading to ready or failed.
 * Reading and parsing happen in the background, and the owner hears through its callbacks when a
 * load has ended. Dropping an entry aborts its read, and an aborted load ends without calling
 * back.
 */
import { activeCues, nextCueChange, parseSubtitles, type SubtitleCue } from '#core/media/cues.ts'
import { withDeadline } from '#core/plain/deadline.ts'
import type { PlanSubtitleTrack } from '../records.ts'

/**
 * How long one file may take to be read, in milliseconds.
 */
const LIMIT_MS = 35_000

/**
 * `cues` stays empty until the state is `ready`, so the lines can be asked for at any time.
 */
interface Sidecar {
  state: 'loading' | 'ready' | 'failed'
  cues: SubtitleCue[]
  abort: AbortController
}

export interface SidecarEnv {
  read(url: string, signal: AbortSignal): Promise<string>
  /**
   * Called when a load ends, in success or failure, but not for one that was dropped.
   */
  onEnd(): void
  onFailure(index: number, error: unknown): void
}

/** The subtitle files that are drawn over the picture, by the index of their track. */
export class Sidecars {
  #files = new Map<number, Sidecar>()
  #env: SidecarEnv

  constructor(env: SidecarEnv) {
    this.#env = env
  }

  /** Drops all but these tracks, and loads those that are missing. */
  show(tracks: PlanSubtitleTrack[]): void {
    const indexes = tracks.map(({ index }) => index)
    // Deleting from a Map while its keys are walked is allowed in JavaScript and skips none of the
    // others.
    for (const index of this.#files.keys()) if (!indexes.includes(index)) this.#drop(index)
    // A failed file still has its entry, so it is not loaded again here; that takes `retry`, or
    // `clear` before `show`. An entry is set before the load first waits, so a track listed twice
    // is read once.
    for (const track of tracks) if (!this.#files.has(track.index)) void this.#load(track)
  }

  clear(): void {
    this.show([])
  }

  retry(tracks: PlanSubtitleTrack[]): void {
    for (const track of tracks) if (this.#files.get(track.index)?.state === 'failed') void this.#load(track)
  }

  /**
   * Index 0 is a valid track, hence the comparison with undefined. Without a file the list is
   * empty.
   */
  cues(index: number | undefined, position: number): SubtitleCue[] {
    return activeCues((index !== undefined && this.#files.get(index)?.cues) || [], position)
  }

  /** When the lines of one of these tracks change next. */
  nextChange(indexes: number[], position: number): number {
    // With no indexes this is Infinity: no change is to come.
    return Math.min(...indexes.map((index) => nextCueChange(this.#files.get(index)?.cues ?? [], position)))
  }

  status(indexes: number[]): 'failed' | 'loading' | undefined {
    const states = indexes.map((index) => this.#files.get(index)?.state)
    // One failed file outweighs another that still loads. Undefined means that neither state
    // occurs.
    return (['failed', 'loading'] as const).find((state) => states.includes(state))
  }

  #drop(index: number): void {
    this.#files.get(index)?.abort.abort()
    this.#files.delete(index)
  }

  async #load({ index, delivery, url, format }: PlanSubtitleTrack): Promise<void> {
    if (delivery !== 'sidecar' || !url) return
    // On a retry this removes the failed entry, so two loads never write for the same index.
    this.#drop(index)
    const file: Sidecar = { state: 'loading', cues: [], abort: new AbortController() }
    this.#files.set(index, file)
    try {
      const text = await withDeadline((signal) => this.#env.read(url, signal), LIMIT_MS, file.abort.signal)
      // The file may have been dropped while it was read, and its index may belong to a newer load
      // by now.
      if (file.abort.signal.aborted) return
      file.cues = parseSubtitles(text, format)
      file.state = 'ready'
    } catch (error) {
      // An abort makes the read fail as well, which is no failure to report.
      if (file.abort.signal.aborted) return
      file.state = 'failed'
      this.#env.onFailure(index, error)
    }
    this.#env.onEnd()
  }
}
