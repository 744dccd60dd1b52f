import type { DownloadProgress } from './contract.ts'
import { estimateBytes } from './rates.ts'
import type { DownloadRecord } from './records.ts'

export interface StorageUsage {
  /** Of the downloads. */
  stored: number
  /** Still to come. */
  pending: number
  /** Of everything in the location. */
  usage: number
  quota: number
}

/**
 * The server tells the size only once it has prepared the file; until then its room is promised all the same. A failed
 * one without a size was never prepared.
 */
const expectedSize = ({ state, size, preset = '', durationS, originalSize = 0 }: DownloadRecord): number =>
  size || (state === 'failed' ? 0 : (estimateBytes(preset, durationS) ?? originalSize))

export function usageTotals(
  records: readonly DownloadRecord[],
  live: Readonly<Record<string, DownloadProgress>> = {},
): Pick<StorageUsage, 'stored' | 'pending'> {
  const totals = { stored: 0, pending: 0 }
  for (const record of records) {
    const { stored, size } = live[record.key] ?? { stored: record.bytesDone, size: 0 }
    totals.stored += stored
    if (record.state !== 'ready') totals.pending += Math.max(0, (size || expectedSize(record)) - stored)
  }
  return totals
}
