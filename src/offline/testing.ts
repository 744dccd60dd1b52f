import type { DownloadRecord } from './records.ts'

/** A ready download of nothing, for tests to change. */
export const downloadRecord = (fields: Partial<DownloadRecord> = {}): DownloadRecord => ({
  key: 'k',
  itemId: 'i',
  profileId: 'p',
  serverId: '',
  state: 'ready',
  registered: true,
  location: 'browser',
  backend: 'opfs',
  file: 'k',
  contentType: 'video/mp4',
  sha256: '',
  size: 0,
  partSize: 64,
  parts: 0,
  bytesDone: 0,
  durationS: 0,
  markers: [],
  subtitles: [],
  createdAt: 0,
  updatedAt: 0,
  ...fields,
})
