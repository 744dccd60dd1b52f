import { usedPercent } from '../../amounts.ts'
import type { CleanupCandidate } from '../records.ts'

export const largestBytes = (candidates: CleanupCandidate[]): number =>
  candidates.reduce((largest, { bytes }) => Math.max(largest, bytes), 0)

/** In percent of the largest title. */
export const sizeShare = usedPercent
