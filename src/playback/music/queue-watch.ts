import { viewer } from '#core/app/viewer.svelte.ts'
import { setMusicFlag } from '#core/shell/music-presence.svelte.ts'
import { type MusicState, musicDismissed, setMusicDismissed } from '../music-state.svelte.ts'
import { musicApi } from './api.ts'
import type { MusicQueue } from './records.ts'
import type { ServerQueue } from './server-queue.ts'

type Follow = (queue: MusicQueue) => void

/** Reads the queue of the viewer once, and again whenever another device has changed it. */
export class QueueWatch {
  #state: Readonly<MusicState>
  #queue: ServerQueue
  #follow: Follow | undefined

  /** The version that the hub has told of. */
  #wanted = 0
  #forced = false
  #reading = false

  #first: Promise<void> | undefined
  /** Somebody wants the queue of this viewer. */
  #asked = false

  constructor(state: Readonly<MusicState>, queue: ServerQueue) {
    this.#state = state
    this.#queue = queue
    queue.onAccept(({ version }) => {
      if (this.#wanted > version) void this.#readNewer()
    })
  }

  /** The player decides what a change elsewhere means for what it plays; answers how to stop asking it. */
  followWith(follow: Follow): () => void {
    this.#follow = follow
    return () => {
      this.#follow = undefined
    }
  }

  /** The hub tells of a change, this page's own included. */
  changed(version: number): void {
    this.#wanted = Math.max(this.#wanted, version)
    void this.#readNewer()
  }

  /** Changes may have been missed. */
  refresh(): void {
    if (this.#state.loaded) {
      this.#forced = true
      void this.#readNewer()
    } else if (this.#asked) void this.load()
  }

  /** Somebody else's queue will be read. */
  forget(): void {
    this.#first = undefined
    this.#asked = false
    this.#wanted = 0
    this.#forced = false
  }

  #isDue(): boolean {
    const { loaded, local, version } = this.#state
    return loaded && !local && (this.#forced || this.#wanted > version)
  }

  async #readNewer(): Promise<void> {
    if (this.#reading) return
    this.#reading = true
    try {
      if (!this.#state.loaded) await this.load()
      for (let reads = 0; reads < 3 && this.#isDue(); reads++) {
        // The change may be this page's own, and its answer on the way.
        await this.#queue.written()
        if (!this.#isDue()) return
        this.#forced = false
        const isCurrent = viewer.asking()
        const queue = await musicApi().queue()
        if (!isCurrent() || this.#state.local || queue.version <= this.#state.version) return
        if (this.#follow) this.#follow(queue)
        else this.#queue.show(queue)
        this.#state.setConflict(false)
      }
    } catch {
      // The next notice reads again.
    } finally {
      this.#reading = false
    }
  }

  // The first load

  /** Reads the queue once per viewer; always resolves, and a load that failed is forgotten. */
  load(): Promise<void> {
    this.#asked = true
    if (this.#first) return this.#first
    const own = this.#load().catch(() => {
      if (this.#first === own) this.#first = undefined
    })
    this.#first = own
    return own
  }

  async #load(): Promise<void> {
    const state = this.#state
    const isCurrent = viewer.asking()
    let queue = await musicApi().queue()
    if (isCurrent() && queue.current_id && queue.current_id === musicDismissed()) {
      if (queue.resume_here) queue = await dismissLate(queue)
      else setMusicDismissed()
    }
    if (!isCurrent() || state.loaded) return
    state.applyQueue(queue)
    state.offerBar(queue.resume_here === true && state.active)
    setMusicFlag(state.bar)
  }
}

/** The bar was closed, but the server has not heard of it. */
async function dismissLate(queue: MusicQueue): Promise<MusicQueue> {
  try {
    const answer = await musicApi().dismiss(queue.version)
    if (musicDismissed() === queue.current_id) setMusicDismissed()
    return answer
  } catch {
    return { ...queue, resume_here: false }
  }
}
