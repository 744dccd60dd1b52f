import { probeMediaStatus } from '#core/media/server-media.ts'
import { DEFAULT_DEADLINE_MS } from '#core/plain/deadline.ts'
import { musicState } from '../../music-state.svelte.ts'
import type { PlaybackPlan } from '../../records.ts'
import { musicBandwidth, storeMusicBandwidth } from './bandwidth.ts'
import { planTrack, stopSession } from './plans.ts'
import { showQuality } from './quality.ts'
import { newCommand, slots } from './slots.ts'

const PATIENCE_MS = 3500
const ASSUMED_BPS = 400_000
const LOWEST_BPS = 24_000

let stall: { since: number; probe: ReturnType<typeof setTimeout> } | undefined
/** How often the bit rate was lowered since a track last followed by itself. */
let lowered = 0

export const forgetLowering = (): void => {
  lowered = 0
}

/** The current track waits for data. */
export function beginStall(): void {
  if (stall) return
  const { element, token } = slots.current
  const probe = setTimeout(() => {
    // Finds out whether the server is lost.
    if (token === slots.current.token && element.src.startsWith('http')) void probeMediaStatus(element.src)
  }, DEFAULT_DEADLINE_MS)
  stall = { since: performance.now(), probe }
}

export function endStall(): void {
  clearTimeout(stall?.probe)
  stall = undefined
}

export function lowerWhenStalled(now: number): void {
  if (!stall || now - stall.since < PATIENCE_MS) return
  endStall()
  void lowerBitRate()
}

/** The line does not carry the track: it goes on from here in a smaller form. */
async function lowerBitRate(): Promise<void> {
  const slot = slots.current
  const { itemId, position: from } = slot
  if (!slot.plan || slot.stored) return
  lowered++
  const bandwidth = Math.max(LOWEST_BPS, (musicBandwidth() ?? ASSUMED_BPS) / 2 ** lowered)
  storeMusicBandwidth(bandwidth)
  const isLatest = newCommand()
  let plan: PlaybackPlan
  try {
    plan = await planTrack(itemId, { from, bandwidth, cancelled: () => !isLatest() })
  } catch {
    return
  }
  if (!isLatest()) return stopSession(itemId, plan)
  slot.closeSession()
  slot.openPlan(plan)
  slot.stream(from)
  showQuality(slot)
  if (musicState.playing) slot.element.play().catch(() => {})
}
