import Hls, { AudioStreamController, ErrorController, ErrorDetails, ErrorTypes, Events } from 'hls.js'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { serverBase } from '#core/app/server.ts'
import { DEFAULT_DEADLINE_MS } from '#core/plain/deadline.ts'
import type { MediaErrorEvent, MediaEvent, MediaLevel, MediaLoadRequest } from '../media.ts'
import type { PlaybackPolicy } from '../policy.ts'
import { coldBandwidthControl } from './bandwidth.ts'
import { hlsTuning, levelCap } from './tuning.ts'

export const isSupported = (): boolean => Hls.isSupported()

/** Requests that fall silent, or that something else answers, start the check of the connection. */
function watchRequest(request: XMLHttpRequest): void {
  const epoch = connectivity.recovered
  let timer: ReturnType<typeof setTimeout> | undefined
  const rearm = () => {
    clearTimeout(timer)
    timer = setTimeout(() => void connectivity.confirmLoss(epoch), DEFAULT_DEADLINE_MS)
  }
  request.addEventListener('loadstart', rearm)
  request.addEventListener('progress', rearm)
  request.addEventListener('loadend', () => clearTimeout(timer))
  request.addEventListener('load', () => {
    const elsewhere = new URL(request.responseURL).origin !== new URL(serverBase()).origin
    const page = request.getResponseHeader('Content-Type')?.includes('text/html')
    if (elsewhere || page) void connectivity.confirmLoss(connectivity.recovered)
  })
}

const errorKinds: Partial<Record<ErrorTypes, MediaErrorEvent['kind']>> = {
  [ErrorTypes.NETWORK_ERROR]: 'network',
  [ErrorTypes.MEDIA_ERROR]: 'media',
}

const atRest = ['IDLE', 'STOPPED', 'ENDED', 'ERROR']

/**
 * Sound that arrived before the first picture waits for it. The library would keep it when loading starts
 * again at another place, and then get no further.
 */
class SoundLoading extends AudioStreamController {
  override stopLoad(): void {
    super.stopLoad()
    this.resetLoadingState()
  }
}

/**
 * A piece that is missing in one size is sought in another, but the library looks no higher than the quality may
 * climb: so it may by one step, before the library hears of the failure.
 */
class ErrorHandling extends ErrorController {
  constructor(hls: Hls) {
    hls.on(Events.ERROR, (_event, { details, frag }) => {
      if (details !== ErrorDetails.FRAG_LOAD_ERROR || frag?.type !== 'main') return
      if (hls.maxAutoLevel <= frag.level && frag.level + 1 < hls.levels.length) hls.autoLevelCapping = frag.level + 1
    })
    super(hls)
  }
}

/** One HLS stream on the element, played by the library. */
export class HlsStream {
  #element: HTMLMediaElement
  #policy: PlaybackPolicy
  #hls: Hls
  /** -1 is where the library would start by itself. */
  #startS: number
  #growing = false
  #measured = false
  #switchedAt = performance.now()
  #restart: ReturnType<typeof setTimeout> | undefined

  constructor(
    element: HTMLMediaElement,
    { url, startS, holeS = -1 }: MediaLoadRequest,
    policy: PlaybackPolicy,
    emit: (event: MediaEvent) => void,
  ) {
    this.#element = element
    this.#policy = policy
    this.#startS = startS > 0 ? startS : -1
    const hls = new Hls({
      ...hlsTuning(policy),
      startPosition: this.#startS,
      autoStartLoad: false,
      xhrSetup: watchRequest,
      audioStreamController: SoundLoading,
      errorController: ErrorHandling,
      abrController: coldBandwidthControl(policy.coldSegments, () => {
        this.#measured = true
      }),
    })
    this.#hls = hls

    hls.on(Events.MANIFEST_PARSED, (_event, { firstLevel, levels }) => {
      const peak = levels[firstLevel]?.maxBitrate ?? 0
      hls.startLevel = firstLevel
      hls.bandwidthEstimate = Math.max(policy.startEstimateBps, peak / policy.bandwidthFactor)
      if (policy.climbBufferSec > 0) hls.autoLevelCapping = firstLevel
      // Only loading makes the audio tracks known, which `loaded` is about to choose from.
      hls.startLoad(this.#startS)
      emit({ type: 'loaded' })
    })
    hls.on(Events.LEVEL_LOADED, (_event, { details }) => {
      this.#growing = details.live
      const hole = details.fragments.find(({ start, end }) => start < holeS && holeS < end)
      if (hole) {
        // As if the playlist said so itself.
        hole.gap = true
        hole.tagList.push(['GAP'])
      }
      emit({ type: 'loadOk' })
    })
    hls.on(Events.AUDIO_TRACK_LOADED, () => emit({ type: 'loadOk' }))
    hls.on(Events.FRAG_LOADED, () => emit({ type: 'loadOk' }))
    hls.on(Events.LEVEL_SWITCHED, (_event, { level }) => emit({ type: 'levelSwitched', level }))
    hls.on(Events.ERROR, (_event, { type, details, fatal, response, frag }) => {
      if (details === ErrorDetails.INTERNAL_ABORTED) {
        this.#restartIfStranded()
        return
      }
      if (/timeout$/i.test(details)) void connectivity.confirmLoss(connectivity.recovered)
      emit({
        type: 'error',
        kind: errorKinds[type] ?? 'other',
        fatal,
        status: response?.code || undefined,
        pieceS: frag?.type === 'main' ? frag.start + frag.duration / 2 : undefined,
        detail: details,
      })
    })

    const follow = () => this.#capLevel(hls.loadLevel)
    hls.on(Events.FRAG_BUFFERED, follow)
    hls.on(Events.LEVEL_SWITCHING, (_event, { level }) => {
      this.#switchedAt = performance.now()
      this.#capLevel(level)
    })
    element.addEventListener('timeupdate', follow)
    hls.on(Events.DESTROYING, () => element.removeEventListener('timeupdate', follow))

    hls.loadSource(url)
    hls.attachMedia(element)
  }

  get growing(): boolean {
    return this.#growing
  }

  seek(seconds: number): void {
    if (this.#element.readyState > 0) {
      this.#element.currentTime = seconds
      return
    }
    // Nothing has arrived yet: the stream starts there instead.
    this.#startS = seconds
    if (this.#hls.levels.length > 0) this.#hls.startLoad(seconds)
  }

  levels(): MediaLevel[] {
    return this.#hls.levels.map(({ width, height, bitrate }, index) => ({ index, width, height, bitrateBps: bitrate }))
  }

  currentLevel(): number {
    return this.#hls.currentLevel
  }

  pinLevel(index: number): void {
    if (index >= 0) {
      this.#hls.nextLevel = index
    } else if (!this.#hls.autoLevelEnabled) {
      // From the pinned level on, quality climbs as it always does.
      this.#hls.autoLevelCapping = this.#hls.loadLevel
      this.#hls.loadLevel = -1
    }
  }

  /** Only what was measured: the library would also give the estimate it was started with. */
  bandwidthEstimate(): number | undefined {
    const estimate = this.#hls.bandwidthEstimate
    return this.#measured && Number.isFinite(estimate) ? estimate : undefined
  }

  audioRenditionCount(): number {
    return this.#hls.audioTracks.length
  }

  setAudioRendition(position: number): void {
    this.#hls.audioTrack = position
  }

  loadingAt(seconds: number): boolean {
    const { main, audio } = this.#hls.inFlightFragments
    return [main, audio].some(
      (flight) => flight?.frag && !atRest.includes(flight.state) && flight.frag.start <= seconds,
    )
  }

  resumeLoading(seconds: number): void {
    this.#startS = seconds
    this.#hls.startLoad(seconds)
  }

  recoverMedia(attempt: number): void {
    if (attempt > 1) this.#hls.swapAudioCodec()
    this.#hls.recoverMediaError()
  }

  destroy(): void {
    clearTimeout(this.#restart)
    this.#hls.destroy()
  }

  /**
   * When a fragment takes the place of one whose header is still on its way, the library aborts both.
   * Before the first picture it then waits for the new one for ever.
   */
  #restartIfStranded(): void {
    const hls = this.#hls
    const { main, audio } = hls.inFlightFragments
    if (![main, audio].some((flight) => flight?.state === 'FRAG_LOADING' && flight.frag?.stats.aborted)) return
    hls.stopLoad()
    // Only after the aborts of this stop have been handled, or the same happens again.
    this.#restart = setTimeout(() => {
      hls.startLoad(this.#element.readyState > 0 ? this.#element.currentTime : this.#startS)
    })
  }

  #capLevel(level: number): void {
    const hls = this.#hls
    if (!hls.autoLevelEnabled) return
    hls.autoLevelCapping = levelCap(
      level,
      {
        bufferAheadS: hls.mainForwardBufferInfo?.len ?? 0,
        sinceSwitchMs: performance.now() - this.#switchedAt,
        estimateBps: this.bandwidthEstimate(),
        nextPeakBps: hls.levels[level + 1]?.maxBitrate,
      },
      this.#policy,
    )
  }
}
