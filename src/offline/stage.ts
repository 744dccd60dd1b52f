import type { Message } from '#core/api/client.ts'
import type { DownloadRecord } from './records.ts'

/** The steps from the server's queue (0) over its preparation (1) and the transfer (2) to a title that plays (3). */
export function downloadStage(
  { state, bytesDone, size, job }: DownloadRecord,
  bytes = bytesDone,
): { stage: 0 | 1 | 2 | 3; share: number } {
  if (state === 'ready') return { stage: 3, share: 1 }
  if (bytes > 0 || job?.state === 'ready') return { stage: 2, share: size > 0 ? Math.min(1, bytes / size) : 0 }
  return job?.state === 'preparing' ? { stage: 1, share: job.progress } : { stage: 0, share: 0 }
}

/** What a title says about its download; the texts are in the `browse` namespace. */
export function downloadLabel(record: DownloadRecord, bytes?: number): Message {
  if (record.state === 'ready') return { key: 'offline.downloaded' }
  if (record.state === 'waiting') return { key: 'offline.preparing' }
  return { key: 'offline.downloading', params: { pct: Math.round(downloadStage(record, bytes).share * 100) } }
}
