/*
 * Records on a download whether the server knows of it, keeping the reason when it stays local; a
 * failed attempt returns the record unchanged.
 */
import { withFields } from '#core/platform/storage/change.ts'
import type { DownloadRecord } from '../records.ts'

/** What came of telling the server of an import. */
export type Registration = 'registered' | NonNullable<DownloadRecord['localReason']> | 'failed'

export function applyRegistration(record: DownloadRecord, result: Registration): DownloadRecord {
  if (result === 'failed') return record
  const registered = result === 'registered'
  return withFields(record, { registered, localReason: registered ? undefined : result })
}
