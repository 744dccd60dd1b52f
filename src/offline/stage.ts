import type { Message } from '#core/api/client.ts'
import type { DownloadReason, DownloadRecord } from './records.ts'

/** By the number of the stage; these and the reasons are in the `screens` namespace. */
export const stageKeys = [
  'offline.stage.queued',
  'offline.stage.preparing',
  'offline.stage.downloading',
  'offline.stage.ready',
] as const

export const reasonKeys: Record<DownloadReason, string> = {
  no_space: 'offline.reason.no_space',
  network: 'offline.reason.network',
  user: 'offline.reason.user',
  integrity: 'offline.reason.integrity',
  gone: 'offline.reason.gone',
  evicted: 'offline.reason.evicted',
  wifi: 'offline.reason.wifi',
}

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

/** A title with its second line, where there is room for only one. */
export const fullName = (title = '', subtitle?: string): string => (subtitle ? `${title}, ${subtitle}` : title)
