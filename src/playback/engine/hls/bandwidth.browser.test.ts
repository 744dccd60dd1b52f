/*
 * Runs the bandwidth control on a fake clock against a stub that only stores event handlers.
 * `load` plays one fragment through loading, loaded and buffered, and counts the abandon checks
 * before and after its first byte. The fragments share one control, so their order decides which
 * are cold and which is the first.
 */
import type Hls from 'hls.js'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { coldBandwidthControl } from './bandwidth.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** The control over a library that only passes its events on. */
function setUp() {
  const handlers = new Map<string, (event: string, data: unknown) => void>()
  const hls = {
    config: { abrEwmaSlowVoD: 9, abrEwmaFastVoD: 3, abrEwmaDefaultEstimate: 3_000_000 },
    levels: [{}, {}],
    logger: console,
    // The owner is bound because the handlers are called from the map later, without their
    // controller.
    on: (event: string, handler: () => void, owner: unknown) => handlers.set(event, handler.bind(owner)),
    off: () => {},
  }
  const onEstimate = vi.fn()
  const Control = coldBandwidthControl(4, onEstimate)
  const control = new Control(hls as unknown as Hls)
  const check = vi.fn()
  // Has to be in place before a fragment loads, as the timers take the function when they are
  // started.
  Object.assign(control, { _abandonRulesCheck: check })
  const tell = (event: string, data: object) => handlers.get(event)?.(event, data)

  /** A megabit that waits, then takes that long to arrive. */
  async function load(sn: number, waitMs: number, transferMs: number, transcoded = false) {
    // The controller polls this same object, so the times are written into it later; `first` at 0
    // means no byte has come.
    const loading = { start: performance.now(), first: 0, end: 0 }
    const stats = { loading, parsing: {}, loaded: 0, aborted: false, bwEstimate: 0 }
    const frag = { type: 'main', level: 1, sn, stats, duration: 4 }
    tell('hlsFragLoading', { frag })
    await vi.advanceTimersByTimeAsync(waitMs)
    const checkedWaiting = check.mock.calls.length
    Object.assign(loading, { first: performance.now() })
    stats.loaded = 125_000
    // The first-byte watch needs up to 100 ms to notice, and the first check follows 100 ms after
    // that.
    await vi.advanceTimersByTimeAsync(transferMs)
    Object.assign(loading, { end: performance.now() })
    const headers = { 'Server-Timing': transcoded ? `transcode-wait;dur=${waitMs}` : 'cdn' }
    tell('hlsFragLoaded', { frag, part: null, networkDetails: new Response(null, { headers }) })
    tell('hlsFragBuffered', { frag, part: null, stats })
    const checked = check.mock.calls.length - checkedWaiting
    check.mockClear()
    return { checkedWaiting: checkedWaiting > 0, checked: checked > 0 }
  }
  return { load, onEstimate, estimator: control.bwEstimator }
}

test('the wait for the converter is neither latency nor throughput, and no reason to give up', async () => {
  const { load, onEstimate, estimator } = setUp()
  const latency = estimator.getEstimateTTFB()
  expect(await load(1, 6000, 1000, true)).toEqual({ checkedWaiting: false, checked: true })
  // No longer the first fragment, so here only the reported wait keeps it out of the estimate.
  expect(await load(2, 6000, 1000, true)).toEqual({ checkedWaiting: false, checked: true })
  expect([estimator.getEstimateTTFB(), onEstimate.mock.calls.length]).toEqual([latency, 0])

  await load(3, 200, 1000)
  expect(onEstimate).toHaveBeenCalledTimes(1)
  // 125,000 bytes are 1,000,000 bits, and they took 1000 ms once the 200 ms wait is left out.
  expect(estimator.getEstimate()).toBeCloseTo(1_000_000, -1)
  // Warm again: the library watches over it from the start.
  expect(await load(4, 6000, 1000)).toEqual({ checkedWaiting: true, checked: true })
})
