import { fetchServerMedia } from '#core/media/server-media.ts'
import { DeadlineError, withDeadline } from '#core/plain/deadline.ts'
import type { MusicState } from '../../music-state.svelte.ts'
import { sampleMusicBandwidth } from './bandwidth.ts'
import { hasSpare, openSource } from './copies.ts'
import { isCutOff, neighbour } from './order.ts'
import type { Plans } from './plans.ts'
import type { MusicSlot } from './slot.ts'
import type { Slots } from './slots.ts'

const DELAY_MS = 400
const RETRY_MS = 5000

const CHUNK_MS = 15_000
/** Larger files are streamed. */
const MAX_BYTES = 150 * 1024 * 1024
const PLAYABLE_MS = 10_000

/** A browser that loads nothing before it plays is not waited for: the file is in memory all the same. */
async function untilPlayable({ element, signal }: MusicSlot): Promise<void> {
  const listening = new AbortController()
  const loaded = new Promise<void>((resolve, reject) => {
    if (element.readyState >= HTMLMediaElement.HAVE_FUTURE_DATA) return resolve()
    element.addEventListener('canplay', () => resolve(), listening)
    element.addEventListener('error', () => reject(new Error('the track did not load')), listening)
  })
  try {
    await withDeadline(() => loaded, PLAYABLE_MS, signal)
  } catch (error) {
    if (!(error instanceof DeadlineError)) throw error
  } finally {
    listening.abort()
  }
}

/** The whole file, or nothing when it is too large for the memory. */
async function download(address: string, signal: AbortSignal): Promise<Blob | undefined> {
  const start = performance.now()
  const file = await fetchServerMedia(
    address,
    (answer) => {
      if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
      return Number(answer.headers.get('Content-Length')) > MAX_BYTES ? undefined : answer.blob()
    },
    { deadlineMs: CHUNK_MS, confirm: false, signal },
  )
  if (file) sampleMusicBandwidth(file.size, performance.now() - start)
  return file
}

interface Parts {
  state: Readonly<MusicState>
  slots: Slots
  plans: Plans
}

/** Prefetch: gets the next track ready while the current one plays. */
export class Preload {
  #parts: Parts
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(parts: Parts) {
    this.#parts = parts
  }

  /** Once the queue has settled. */
  soon(delay = DELAY_MS): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#run(), delay)
  }

  async #run(): Promise<void> {
    const { state, slots } = this.#parts
    const { current, next } = slots
    const entry = neighbour(state, 1, true)
    if (next.entryId && next.entryId === entry?.id) return
    next.clear()
    slots.measureAhead()
    if (!entry || entry.id === state.currentId) return
    // The current track comes first; once it can play on, this is asked for again.
    if (!current.plan || current.element.readyState < HTMLMediaElement.HAVE_FUTURE_DATA) return
    const token = next.begin(entry)
    try {
      await this.#load(next, entry.item.id)
      if (token === next.token) slots.measureAhead()
    } catch {
      if (token !== next.token) return
      next.clear()
      // The return of the network asks again for what is not on this device.
      if (!isCutOff(state) || (await hasSpare(entry.item.id))) this.soon(RETRY_MS)
    }
  }

  /** Loads a track into its slot, far enough to start at once. Stops when the slot gets something else to hold. */
  async #load(slot: MusicSlot, itemId: string): Promise<void> {
    const { state, plans } = this.#parts
    const { token, signal } = slot
    const source = await openSource(state, itemId, () =>
      plans.ask(itemId, { ahead: true, cancelled: () => signal.aborted }),
    )
    if (token !== slot.token) return plans.drop(itemId, source)
    slot.take(source)
    if (source.copy) slot.stream()
    else {
      const file = await download(slot.address, signal)
      if (token !== slot.token) return
      if (!file) {
        slot.stream()
        slot.ready = true
        return
      }
      slot.hold(file)
    }
    await untilPlayable(slot)
    if (token === slot.token) slot.ready = true
  }
}
