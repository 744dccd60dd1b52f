import type { MusicState } from '../../music-state.svelte.ts'
import {
  type MediaSessionHandlers,
  mediaSessionActions,
  mediaSessionPosition,
  mediaSessionState,
  mediaSessionTrack,
} from '../media-session.ts'
import type { QueueEntry } from '../records.ts'

/** The operating system's media controls; a video has them while it holds the music. */
export class MediaControls {
  #state: Readonly<MusicState>
  #handlers: MediaSessionHandlers
  #unbind: (() => void) | undefined

  constructor(state: Readonly<MusicState>, handlers: MediaSessionHandlers) {
    this.#state = state
    this.#handlers = handlers
  }

  /** They steer this track from here on. */
  take(entry: QueueEntry | undefined): void {
    if (this.#state.held) return
    this.#unbind ??= mediaSessionActions(this.#handlers)
    mediaSessionTrack(entry)
  }

  release(): void {
    this.#unbind?.()
    this.#unbind = undefined
  }

  /** Leaves them to a video. */
  giveAway(): void {
    this.release()
    mediaSessionState('none')
  }

  show(state: MediaSessionPlaybackState): void {
    if (!this.#state.held) mediaSessionState(state)
  }

  showTrack(entry?: QueueEntry): void {
    if (!this.#state.held) mediaSessionTrack(entry)
  }

  showPosition(rate: number): void {
    const { held, duration, position } = this.#state
    if (!held) mediaSessionPosition(duration, position, rate)
  }
}
