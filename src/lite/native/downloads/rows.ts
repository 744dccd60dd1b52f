/*
 * Turns a record, the server's job and a running transfer into the one stage that a row shows, and
 * that stage into text. The order of the checks in `rowOf` is the precedence between the three
 * sources.
 */
import type { DownloadProgress, DownloadReason, DownloadRecord, DownloadState, OfflineJob } from '#offline/records.ts'
import type { Text } from '../texts.ts'

export interface DownloadRow {
  download: DownloadRecord
  stage: DownloadState | 'queued' | 'preparing'
  reason?: DownloadReason
  /** From 0 to 1. */
  share?: number
}

/**
 * A size of 0 means that it is not known yet and gives 0 instead of a division by zero.
 */
const part = (bytes: number, size: number) => (size > 0 ? Math.min(1, bytes / size) : 0)

/** Where a download stands, by its record, the server's job and the transfer that runs. */
export function rowOf(download: DownloadRecord, job?: OfflineJob, live?: DownloadProgress): DownloadRow {
  const { state, reason, bytesDone, size } = download
  if (state === 'ready') return { download, stage: 'ready' }
  if (state === 'failed' || job?.state === 'failed') return { download, stage: 'failed', reason }
  // The record learns its size only when the transfer ends.
  if (live) return { download, stage: 'downloading', share: part(live.stored, live.size || size) }
  if (state === 'paused') return { download, stage: 'paused', reason, share: part(bytesDone, size) }
  // The record is still waiting here, so the share is the server's progress. A job state that is
  // not known reads as queued.
  if (job && job.state !== 'ready') {
    return { download, stage: job.state === 'preparing' ? 'preparing' : 'queued', share: job.progress }
  }
  return { download, stage: state, share: part(bytesDone, size) }
}

export const isFinished = ({ stage }: DownloadRow): boolean => stage === 'ready' || stage === 'failed'

export function stageText(text: Text, { stage, reason, share = 0 }: DownloadRow): string {
  // Rounded down, so 100 appears only for a full share: 0.999 gives 99.
  const n = Math.floor(share * 100)
  const isExplained = stage === 'paused' && (reason === 'wifi' || reason === 'network' || reason === 'no_space')
  return isExplained ? text(`litenative.reason.${reason}`, { n }) : text(`litenative.stage.${stage}`, { n })
}
