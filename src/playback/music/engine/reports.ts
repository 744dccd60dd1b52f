import { musicState } from '../../music-state.svelte.ts'
import { ToldPlace } from '../../told-place.ts'
import { musicApi } from '../api.ts'
import { serverQueue } from '../queue.ts'
import { playback } from './plans.ts'
import { slots } from './slots.ts'

const INTERVAL_MS = 10_000

let last = 0
/** Where the queue has the music of this page. */
export const queuePlace = new ToldPlace()

const ignore = () => {}

function sendProgress(paused: boolean, keepalive = false): void {
  const { open, plan, itemId, position } = slots.current
  if (!open || !plan) return
  const progress = {
    session_id: plan.session_id,
    position_s: position,
    duration_s: musicState.duration,
    paused,
    at: new Date().toISOString(),
  }
  playback().progress(itemId, progress, keepalive).catch(ignore)
}

/** Tells the server where the music is, so that every device can go on from there. */
export function report(playing = false): void {
  const { plan, entryId, position } = slots.current
  if (!plan) return
  last = performance.now()
  musicState.movedTo(position)
  sendProgress(!musicState.playing)
  const heard = serverQueue.write({ current_id: entryId, position_s: position, ...(playing && { playing }) }, playing)
  void queuePlace.tell(heard, position, entryId)
}

export function reportWhenDue(now: number): void {
  if (now - last >= INTERVAL_MS && !slots.current.element.paused) report(true)
}

/** The page is left for good, or hidden until somebody comes back to it: its last word cannot wait its turn. */
addEventListener('pagehide', () => {
  const { plan, entryId, position } = slots.current
  if (!plan) return
  if (!musicState.local && !queuePlace.has(position, entryId))
    musicApi().patch({ current_id: entryId, position_s: position }, true).catch(ignore)
  sendProgress(true, true)
})
