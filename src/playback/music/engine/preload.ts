import { fetchServerMedia } from '#core/media/server-media.ts'
import { DeadlineError, withDeadline } from '#core/plain/deadline.ts'
import { localTrackPlan } from '../../local-queue.ts'
import { musicState } from '../../music-state.svelte.ts'
import { sampleMusicBandwidth } from './bandwidth.ts'
import { openCopy } from './copies.ts'
import { isCutOff, neighbour } from './order.ts'
import { planTrack, stopSession } from './plans.ts'
import type { Slot } from './slot.ts'
import { measureAhead, slots } from './slots.ts'

const DELAY_MS = 400
const RETRY_MS = 5000

const CHUNK_MS = 15_000
/** Larger files are streamed. */
const MAX_BYTES = 150 * 1024 * 1024
const PLAYABLE_MS = 10_000

/** A browser that loads nothing before it plays is not waited for: the file is in memory all the same. */
async function untilPlayable({ element, signal }: Slot): Promise<void> {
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

/** Loads a track into its slot, far enough to start at once. Stops when the slot gets something else to hold. */
async function load(slot: Slot, itemId: string): Promise<void> {
  const { token, signal } = slot
  if (musicState.local) {
    const copy = await openCopy(itemId)
    if (token !== slot.token) return copy.release()
    slot.playCopy(copy, localTrackPlan(copy))
  } else {
    const plan = await planTrack(itemId, { ahead: true, cancelled: () => signal.aborted })
    if (token !== slot.token) return stopSession(itemId, plan)
    slot.openPlan(plan)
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

let timer: ReturnType<typeof setTimeout> | undefined

/** Gets the next track ready once the queue has settled. */
export function preloadSoon(delay = DELAY_MS): void {
  clearTimeout(timer)
  timer = setTimeout(preload, delay)
}

async function preload(): Promise<void> {
  const { current, next } = slots
  const entry = neighbour(1, true)
  if (next.entryId && next.entryId === entry?.id) return
  next.clear()
  measureAhead()
  if (!entry || entry.id === musicState.currentId || isCutOff()) return
  // The current track comes first; once it can play on, this is asked for again.
  if (!current.plan || current.element.readyState < HTMLMediaElement.HAVE_FUTURE_DATA) return
  const token = next.begin(entry)
  try {
    await load(next, entry.item.id)
    if (token === next.token) measureAhead()
  } catch {
    if (token !== next.token) return
    next.clear()
    preloadSoon(RETRY_MS)
  }
}
