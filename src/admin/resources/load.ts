/*
 * Turns the server's load figures and video formats into gauge values, tones and short labels.
 * `gpuGauge` answers `undefined` when no card can be seen, which differs from a card at rest with
 * 0.
 */
import { factsLine } from '#core/plain/facts-line.ts'
import { toneFrom } from '../parts/tones.ts'
import type { GpuStatus, ResourcesNow, RunningJob, StreamMode, VideoFormat } from './records.ts'

/**
 * From 75 on it warns and from 90 on it is bad; a missing value counts as 0 and is 'ok'.
 */
export const gaugeTone = toneFrom(75, 90)

/**
 * Decimal megabits: 1,250,000 bytes are 10.
 */
export const mbitPerSecond = (bytes: number): number => (bytes * 8) / 1_000_000

/** The load of the busiest card, when the server can see any. */
export const gpuGauge = (status: GpuStatus, gpu: ResourcesNow['gpu']): number | undefined =>
  status === 'ok' && gpu.length > 0 ? Math.max(...gpu.map(({ busy_pct }) => busy_pct)) : undefined

export const streamModeKeys: Record<StreamMode, string> = {
  direct_play: 'admin.streams.mode.direct_play',
  direct_stream: 'admin.streams.mode.direct_stream',
  transcode: 'admin.streams.mode.transcode',
}

export const runningJobKeys: Record<RunningJob['kind'], string> = {
  prepare: 'admin.job.kind.prepare',
  markers: 'admin.job.kind.markers',
  cleanup: 'admin.job.kind.cleanup',
  scan: 'admin.job.kind.scan',
}

const hdrLabels: Record<VideoFormat['hdr'], string> = {
  none: '',
  hdr10: 'HDR10',
  hlg: 'HLG',
  dolby_vision: 'Dolby Vision',
}

/** A wide film is 4K by its width alone. */
const resolutionLabel = (width: number, height: number): string =>
  height >= 2160 || width >= 3200 ? '4K' : height > 0 ? `${height}p` : ''

/**
 * Empty parts drop out of the line: a height of 0 without HDR leaves only 'HEVC'.
 */
export const qualityLabel = ({ width, height, codec, hdr }: VideoFormat): string =>
  factsLine(resolutionLabel(width, height), codec.toUpperCase(), hdrLabels[hdr])
