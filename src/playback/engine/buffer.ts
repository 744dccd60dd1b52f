import type { TimeRange } from './media.ts'

/** Positions this close to a range count as in it. */
const REACH_S = 0.5
const LANDING_S = 0.1

/** Seconds that can be played from a position on. */
export function bufferAhead(ranges: TimeRange[], position: number): number {
  const range = ranges.find(([start, end]) => start <= position + REACH_S && end > position)
  return range ? range[1] - position : 0
}

/** Where playback can go on behind a small gap at the position. */
export function beyondHole(ranges: TimeRange[], position: number): number | undefined {
  const next = ranges.find(([, end]) => end > position)
  if (!next) return
  const [start, end] = next
  if (start <= position || start > position + REACH_S) return
  return Math.min(start + LANDING_S, (start + end) / 2)
}
