/*
 * Connects the shared native downloader to the shell's download plugin. `start` hands over a job,
 * events come back by key and are passed to the run that `runOf` finds, and `conclude` turns the
 * final event into the fields to store. `stop` asks the shell to cancel, and `resume` asks which
 * jobs it is still running.
 */
import { DAMAGED, type NativeTransfers, readyFields, wholeParts } from '../native/downloader.ts'
import type { Fields } from '../storage/change.ts'
import type { DownloadJob } from '../storage/contract.ts'
import { UrlGoneError } from '../storage/errors.ts'
import { fsFileName } from '../storage/fs-adapter.ts'
import type { DownloadReason } from '../storage/records.ts'
import { abortReason } from '../storage/transfer.ts'
import type { AndroidBridge } from './bridge.ts'

const PLUGIN = 'OrvanDownloads'

export type Finished = { key: string } & (
  | { outcome: 'ready'; size: number; sha256: string; contentType?: string }
  | { outcome: 'paused'; bytes: number; reason: DownloadReason; size?: number }
  | { outcome: 'integrity' }
  | { outcome: 'gone'; status: number }
)

/**
 * Returns changes for the record, except for `gone`, which throws so that the run fails and its
 * caller can get a new address.
 */
function conclude(event: Finished): Fields {
  switch (event.outcome) {
    case 'gone':
      throw new UrlGoneError(event.status)
    case 'integrity':
      return DAMAGED
    case 'paused': {
      const { bytes, reason, size } = event
      // Only whole parts count: with parts of 64 MiB, a pause at 100 MiB is stored as one part and
      // 64 MiB. A size that is absent or 0 is left out, so it does not overwrite the one in the
      // record.
      return { state: 'paused', reason, ...wholeParts(bytes), ...(size ? { size } : {}) }
    }
    case 'ready': {
      const { size, sha256, contentType } = event
      // The generic type says nothing about the content, so the record keeps its own. Comparing
      // the start also covers a type with parameters after it.
      const telling = contentType && !contentType.startsWith('application/octet-stream')
      return { ...readyFields(size, sha256), ...(telling ? { contentType } : {}) }
    }
  }
}

export const androidTransfers = (bridge: AndroidBridge): NativeTransfers<Finished> => ({
  // Resolves once both listeners are registered. An event whose key has no run is dropped by the
  // `?.`.
  listen: (runOf) =>
    Promise.all([
      bridge.listen<Finished>(PLUGIN, 'finished', (event) => runOf(event.key)?.end(event)),
      bridge.listen<{ key: string; bytes: number; size: number }>(PLUGIN, 'progress', ({ key, bytes, size }) =>
        runOf(key)?.progress({ bytes, stored: bytes, size }),
      ),
    ]),
  start({ job, record }) {
    const { key, url, wifiOnly = false, requestedAt } = job
    // The bytes already stored are the offset at which the shell goes on; 0 begins the file anew.
    const { location, file, bytesDone: offset, size, title } = record
    // The hash of the job goes before that of the record, and without either the field is not
    // sent.
    const sha256 = job.sha256 || record.sha256
    return bridge.call(PLUGIN, 'start', {
      key,
      url,
      location,
      name: fsFileName(file),
      offset,
      size,
      title,
      wifiOnly,
      requestedAt,
      ...(sha256 ? { sha256 } : {}),
    })
  },
  stop: ({ job, signal }) => bridge.call(PLUGIN, 'cancel', { key: job.key, reason: abortReason(signal) }),
  conclude,
  resume: async () => (await bridge.call<{ jobs: DownloadJob[] }>(PLUGIN, 'running')).jobs,
})
