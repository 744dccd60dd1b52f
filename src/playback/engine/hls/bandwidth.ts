import {
  AbrController,
  type ErrorData,
  ErrorDetails,
  type Events,
  type FragBufferedData,
  type FragLoadedData,
  type FragLoadingData,
  type Fragment,
  type HlsConfig,
} from 'hls.js'
import { ColdSegments, transferMs, waitedForTranscoder } from './cold.ts'

const CHECK_MS = 100

/** What the library keeps to itself of its controller; its version is pinned for that. */
interface Abandoning {
  timer: number
  _abandonRulesCheck(): void
}

const isPicture = ({ type, sn }: Fragment): boolean => type === 'main' && sn !== 'initSegment'

const serverTimingOf = (details: FragLoadedData['networkDetails']): string | null =>
  details instanceof XMLHttpRequest
    ? details.getResponseHeader('Server-Timing')
    : details instanceof Response
      ? details.headers.get('Server-Timing')
      : null

/**
 * Adaptive bitrate: makes the library's bandwidth control for a server that converts on demand. The wait for the
 * converter says nothing about the line, and is no reason to give a fragment up.
 */
export function coldBandwidthControl(coldSegments: number, onEstimate: () => void): HlsConfig['abrController'] {
  return class ColdAbrController extends AbrController {
    #cold = new ColdSegments(coldSegments)
    #firstByteWatch = 0
    #waited = new WeakSet<Fragment>()
    /** The first one also measures how long the connection took to warm up. */
    #first = true

    protected override onFragLoading(event: Events.FRAG_LOADING, data: FragLoadingData): void {
      super.onFragLoading(event, data)
      const { frag, part } = data
      if (!isPicture(frag) || frag.bitrateTest || !this.#cold.loading(frag.level, Number(frag.sn))) return
      // The check whether to abandon it starts with its first byte.
      this.clearTimer()
      const { stats } = part ?? frag
      this.#firstByteWatch = self.setInterval(() => {
        if (!stats.loading.first || !stats.loaded) return
        this.clearTimer()
        const inner = this as unknown as Abandoning
        inner.timer = self.setInterval(inner._abandonRulesCheck, CHECK_MS)
      }, CHECK_MS)
    }

    override clearTimer(): void {
      super.clearTimer()
      clearInterval(this.#firstByteWatch)
    }

    protected override onFragLoaded(event: Events.FRAG_LOADED, data: FragLoadedData): void {
      const { frag, networkDetails } = data
      const waited = waitedForTranscoder(serverTimingOf(networkDetails))
      if (isPicture(frag)) this.#cold.received(frag.level, waited)
      if (!waited) {
        super.onFragLoaded(event, data)
        return
      }
      this.#waited.add(frag)
      const estimator = this.bwEstimator
      const { sampleTTFB } = estimator
      estimator.sampleTTFB = () => {}
      super.onFragLoaded(event, data)
      estimator.sampleTTFB = sampleTTFB
    }

    protected override onError(event: Events.ERROR, data: ErrorData): void {
      const { frag, part } = data
      const timedOut = !data.fatal && data.details === ErrorDetails.FRAG_LOAD_TIMEOUT
      if (!timedOut || !frag || !isPicture(frag) || !this.#cold.isCold(frag.level, Number(frag.sn))) {
        super.onError(event, data)
        return
      }
      const { loading, loaded } = (part ?? frag).stats
      if (loading.first && loaded) this.bwEstimator.sample(performance.now() - loading.first, loaded)
    }

    /** Measures from the first byte on. */
    protected override onFragBuffered(_event: Events.FRAG_BUFFERED, { frag, part }: FragBufferedData): void {
      const stats = part?.stats.loaded ? part.stats : frag.stats
      if (!isPicture(frag) || stats.aborted) return
      const duration = this.#first || this.#waited.has(frag) ? undefined : transferMs(stats.loading)
      this.#first = false
      if (duration && stats.loaded) {
        this.bwEstimator.sample(duration, stats.loaded)
        if (this.bwEstimator.canEstimate()) onEstimate()
      }
      stats.bwEstimate = this.bwEstimator.getEstimate()
    }
  }
}
