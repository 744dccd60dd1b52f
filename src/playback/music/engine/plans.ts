import { ApiError, createPageClient } from '#core/api/client.ts'
import { browserMediaProbe } from '#core/media/browser-probe.ts'
import { probeMediaCaps } from '#core/media/capabilities.ts'
import type { MediaCaps } from '#core/media/records.ts'
import { sleep } from '#core/plain/sleep.ts'
import { playbackApi } from '../../api.ts'
import { type PlaybackApi, startRequest } from '../../engine/plan.ts'
import type { PlaybackPlan } from '../../records.ts'
import { musicBandwidth } from './bandwidth.ts'

const BUSY_REPEATS = 3
const BUSY_WAIT_S = 2
const BUSY_MAX_WAIT_S = 10

let current: PlaybackApi | undefined
let background: PlaybackApi | undefined

/** The sessions of what plays. */
export const playback = (): PlaybackApi => {
  current ??= playbackApi()
  return current
}

/** Plans for later: their failures must not count as a lost server. */
const quietly = (): PlaybackApi => {
  background ??= playbackApi(createPageClient(false))
  return background
}

let caps: Promise<MediaCaps> | undefined

function deviceCaps(): Promise<MediaCaps> {
  const { canPlay } = browserMediaProbe(new Audio())
  // The picture does not matter, but the record has one.
  caps ??= probeMediaCaps({ canPlay, screenPixels: () => ({ long: 1920, short: 1080 }) })
  return caps
}

export interface PlanOptions {
  from?: number
  /** Converts the track so that it fits. */
  bandwidth?: number
  /** The track is for later. */
  ahead?: boolean
  /** Nobody waits any more. */
  cancelled: () => boolean
}

const wait = (seconds: number) => sleep(seconds * 1000)

/** Asks the server how to play a track. A server that is asked too often says when to come back. */
export async function planTrack(itemId: string, options: PlanOptions): Promise<PlaybackPlan> {
  const { from = 0, bandwidth, ahead = false, cancelled } = options
  const request = startRequest({
    caps: await deviceCaps(),
    choice: {},
    bandwidthBps: bandwidth ?? musicBandwidth(),
    forceTranscode: bandwidth !== undefined,
    startS: from > 0 ? from : undefined,
  })
  for (let repeats = 0; ; repeats++) {
    try {
      return await (ahead ? quietly() : playback()).start(itemId, request)
    } catch (error) {
      if (!(error instanceof ApiError) || error.status !== 429 || repeats === BUSY_REPEATS) throw error
      const { retry_after_s: after } = error.params
      await wait(Math.min(typeof after === 'number' ? after : BUSY_WAIT_S, BUSY_MAX_WAIT_S))
      if (cancelled()) throw error
    }
  }
}

/** Closes the session of a plan that is not played, or not any more. */
export const stopSession = (itemId: string, { session_id }: PlaybackPlan): void =>
  void playback()
    .stop(itemId, { session_id })
    .catch(() => {})
