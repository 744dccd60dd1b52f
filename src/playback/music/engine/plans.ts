import { ApiError } from '#core/api/client.ts'
import { browserMediaProbe } from '#core/media/browser-probe.ts'
import { probeMediaCaps } from '#core/media/capabilities.ts'
import type { MediaCaps } from '#core/media/records.ts'
import { sleep } from '#core/plain/sleep.ts'
import { type PlaybackApi, startRequest } from '../../engine/plan.ts'
import type { PlaybackPlan } from '../../records.ts'
import { musicBandwidth } from './bandwidth.ts'
import type { Source } from './copies.ts'

const BUSY_REPEATS = 3
const BUSY_WAIT_S = 2
const BUSY_MAX_WAIT_S = 10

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

/** Asks the server how to play a track. */
export class Plans {
  #api: PlaybackApi
  #quietApi: PlaybackApi
  #caps: Promise<MediaCaps> | undefined

  /** Plans for later are asked of `quietApi`: their failures must not count as a lost server. */
  constructor(api: PlaybackApi, quietApi: PlaybackApi) {
    this.#api = api
    this.#quietApi = quietApi
  }

  /** A server that is asked too often says when to come back. */
  async ask(itemId: string, options: PlanOptions): Promise<PlaybackPlan> {
    const { from = 0, bandwidth, ahead = false, cancelled } = options
    const request = startRequest({
      caps: await this.#deviceCaps(),
      choice: {},
      bandwidthBps: bandwidth ?? musicBandwidth(),
      forceTranscode: bandwidth !== undefined,
      startS: from > 0 ? from : undefined,
    })
    for (let repeats = 0; ; repeats++) {
      try {
        return await (ahead ? this.#quietApi : this.#api).start(itemId, request)
      } catch (error) {
        if (!(error instanceof ApiError) || error.status !== 429 || repeats === BUSY_REPEATS) throw error
        const { retry_after_s: after } = error.params
        await wait(Math.min(typeof after === 'number' ? after : BUSY_WAIT_S, BUSY_MAX_WAIT_S))
        if (cancelled()) throw error
      }
    }
  }

  /** Closes the session of a plan that is not played, or not any more. */
  end(itemId: string, { session_id }: PlaybackPlan): void {
    this.#api.stop(itemId, { session_id }).catch(() => {})
  }

  /** Lets go of what was opened for a track that is not wanted any more. */
  drop(itemId: string, { plan, copy }: Source): void {
    if (copy) copy.release()
    else this.end(itemId, plan)
  }

  #deviceCaps(): Promise<MediaCaps> {
    this.#caps ??= probeMediaCaps({
      canPlay: browserMediaProbe(new Audio()).canPlay,
      // The picture does not matter, but the record has one.
      screenPixels: () => ({ long: 1920, short: 1080 }),
    })
    return this.#caps
  }
}
