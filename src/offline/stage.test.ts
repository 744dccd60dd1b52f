/*
 * Pins how a download record becomes a stage with a share, and how that share becomes the
 * percentage in a label. The cases go from the finished state back to the queue.
 */
import { expect, test } from 'vitest'
import type { DownloadRecord } from './records.ts'
import { downloadLabel, downloadStage } from './stage.ts'
import { downloadRecord } from './testing.ts'

const record = (more: Partial<DownloadRecord>): DownloadRecord =>
  downloadRecord({ state: 'downloading', size: 200, ...more })

test('the stage follows the bytes, then the server’s preparation', () => {
  expect(downloadStage(record({ state: 'ready' }))).toEqual({ stage: 3, share: 1 })
  // The second argument overrides the 50 bytes of the record: 100 of 200 is half. In the next case
  // 300 of 200 is capped at 1.
  expect(downloadStage(record({ bytesDone: 50 }), 100)).toEqual({ stage: 2, share: 0.5 })
  expect(downloadStage(record({ bytesDone: 50 }), 300).share).toBe(1)
  expect(downloadStage(record({ bytesDone: 50, size: 0 }))).toEqual({ stage: 2, share: 0 })
  // A finished preparation has a progress of 1, but the share now counts bytes, and none have
  // come.
  expect(downloadStage(record({ job: { state: 'ready', progress: 1 } }))).toEqual({ stage: 2, share: 0 })
  expect(downloadStage(record({ job: { state: 'preparing', progress: 0.3 } }))).toEqual({ stage: 1, share: 0.3 })
  expect(downloadStage(record({ job: { state: 'queued', progress: 0 } }))).toEqual({ stage: 0, share: 0 })
})

test('a download that stopped says how far it came', () => {
  // 6 of 200 bytes are 3 percent.
  expect(downloadLabel(record({ state: 'failed', bytesDone: 6 }))).toEqual({
    key: 'offline.downloading',
    params: { pct: 3 },
  })
  expect(downloadLabel(record({ state: 'waiting' })).key).toBe('offline.preparing')
})
