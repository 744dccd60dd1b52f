import type { PlaybackMarker } from '#core/api/records.ts'

/** The marked section that is on at a moment; the one that began first. */
export const markerAt = (markers: readonly PlaybackMarker[], seconds: number): PlaybackMarker | undefined =>
  [...markers].sort((a, b) => a.start_s - b.start_s).find(({ start_s, end_s }) => start_s <= seconds && seconds < end_s)

/** Where a skip lands. */
export const markerEnd = ({ end_s }: PlaybackMarker): number => end_s
