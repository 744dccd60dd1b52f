/** How playback loads, buffers and recovers. Times are in milliseconds, buffers in seconds. */
export const defaultPolicy = {
  /** The throughput assumed before anything was measured, in bits per second. */
  startEstimateBps: 3_000_000,
  /** The share of the throughput that a level may need: to stay selected, and to be climbed to. */
  bandwidthFactor: 0.9,
  bandwidthUpFactor: 0.7,

  maxBufferSec: 30,
  maxMaxBufferSec: 60,
  backBufferSec: 30,
  /** Quality climbs only with this much buffered, and this long after the last change. */
  climbBufferSec: 10,
  climbIntervalMs: 2000,
  /** How many fragments may wait for the server's converter after a jump or a change of level. */
  coldSegments: 4,

  manifestTimeoutMs: 10_000,
  playlistTimeoutMs: 10_000,
  fragFirstByteMs: 15_000,
  fragLoadMs: 30_000,
  loadRetries: 3,
  loadRetryDelayMs: 500,
  loadRetryMaxMs: 4000,

  recoverBaseMs: 500,
  recoverMaxMs: 3000,
  /** Recoveries of the media per plan, then new plans, before the error is shown. */
  mediaRecoveries: 2,
  rebuilds: 2,
  /** The length of one stage in the answer to a stall. */
  stallStepMs: 15_000,
  renewMarginMs: 300_000,
  progressIntervalMs: 10_000,
}

export type PlaybackPolicy = typeof defaultPolicy

export const playbackPolicy = (overrides?: Partial<PlaybackPolicy>): PlaybackPolicy => ({
  ...defaultPolicy,
  ...overrides,
})
