import type { HlsConfig, LoadPolicy } from 'hls.js'
import type { PlaybackPolicy } from '../policy.ts'

/** The settings of the HLS library for a policy. */
export function hlsTuning(policy: PlaybackPolicy): Partial<HlsConfig> {
  const retry = {
    maxNumRetry: policy.loadRetries,
    retryDelayMs: policy.loadRetryDelayMs,
    maxRetryDelayMs: policy.loadRetryMaxMs,
    backoff: 'exponential' as const,
  }
  const within = (firstByteMs: number, wholeMs = firstByteMs * 2): LoadPolicy => ({
    default: { maxTimeToFirstByteMs: firstByteMs, maxLoadTimeMs: wholeMs, timeoutRetry: retry, errorRetry: retry },
  })
  return {
    enableWorker: true,
    testBandwidth: false,
    capLevelToPlayerSize: false,
    abrEwmaDefaultEstimate: policy.startEstimateBps,
    abrBandWidthFactor: policy.bandwidthFactor,
    abrBandWidthUpFactor: policy.bandwidthUpFactor,
    maxBufferLength: policy.maxBufferSec,
    maxMaxBufferLength: policy.maxMaxBufferSec,
    backBufferLength: policy.backBufferSec,
    manifestLoadPolicy: within(policy.manifestTimeoutMs),
    playlistLoadPolicy: within(policy.playlistTimeoutMs),
    steeringManifestLoadPolicy: within(policy.playlistTimeoutMs),
    fragLoadPolicy: within(policy.fragFirstByteMs, policy.fragLoadMs),
  }
}

export interface ClimbConditions {
  bufferAheadS: number
  sinceSwitchMs: number
  estimateBps: number | undefined
  /** What the next level needs at its peak. */
  nextPeakBps: number | undefined
}

/**
 * The highest level that the automatic choice may use: it climbs one at a time, on a full buffer.
 * -1, no level yet, stays no limit.
 */
export function levelCap(
  level: number,
  { bufferAheadS, sinceSwitchMs, estimateBps, nextPeakBps }: ClimbConditions,
  policy: PlaybackPolicy,
): number {
  const climbs =
    level >= 0 &&
    bufferAheadS >= policy.climbBufferSec &&
    sinceSwitchMs >= policy.climbIntervalMs &&
    nextPeakBps !== undefined &&
    estimateBps !== undefined &&
    estimateBps * policy.bandwidthUpFactor >= nextPeakBps
  return climbs ? level + 1 : level
}
