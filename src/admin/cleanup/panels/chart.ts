import type { CleanupDay } from '../records.ts'

/** In the units of a drawing whose origin is its top left corner. */
export interface ChartBar {
  day: string
  bytes: number
  x: number
  y: number
  width: number
  height: number
}

export function chartBars(days: CleanupDay[], width: number, height: number): ChartBar[] {
  const peak = days.reduce((most, { freed_bytes }) => Math.max(most, freed_bytes), 1)
  const slot = width / days.length
  const gap = Math.min(2, slot / 4)
  return [...days]
    .sort((a, b) => Number(a.day > b.day) - Number(a.day < b.day))
    .map(({ day, freed_bytes: bytes }, i) => {
      // A day that freed anything stays in sight beside the largest.
      const high = bytes > 0 ? Math.max(1, (bytes / peak) * height) : 0
      return { day, bytes, x: i * slot + gap / 2, y: height - high, width: Math.max(0.5, slot - gap), height: high }
    })
}
