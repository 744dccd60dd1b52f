import { pauseAbandoned } from '../storage/change.ts'
import type { Downloader, DownloadJob, DownloadProgress } from '../storage/contract.ts'
import { UrlGoneError } from '../storage/errors.ts'
import type { Backend, DownloadRecord } from '../storage/records.ts'
import { type OfflineStore, storeDownloader } from '../storage/store.ts'
import { abortReason } from '../storage/transfer.ts'
import { type Running, startWorker } from './start-worker.ts'
import type { News, Order } from './transfer-worker.ts'

const createWorker = () => new Worker(new URL('./transfer-worker.ts', import.meta.url), { type: 'module' })

/** Settles with the outcome of a transfer; with nothing when the worker has died over it. */
function runIn(
  { worker, death }: Running,
  order: { job: DownloadJob; backend: Backend },
  signal: AbortSignal,
  onProgress: (progress: DownloadProgress) => void,
): Promise<DownloadRecord | undefined> {
  const send = (message: Order) => worker.postMessage(message)
  const stop = () => send({ stop: abortReason(signal) })
  const outcome = new Promise<DownloadRecord | undefined>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<News>) => {
      if ('progress' in data) onProgress(data.progress)
      else if ('outcome' in data) resolve(data.outcome)
      else if ('gone' in data) reject(new UrlGoneError(data.gone))
      else reject(new Error(data.error))
    }
    death.then(() => resolve(undefined), reject)
  })
  send(order)
  if (signal.aborted) stop()
  signal.addEventListener('abort', stop)
  return outcome.finally(() => {
    signal.removeEventListener('abort', stop)
    worker.terminate()
  })
}

/** Has a worker fetch, hash and write, so that no byte of a film passes through the page while somebody uses it. */
export function browserDownloader(store: OfflineStore, backend: Backend): Downloader {
  const inPage = storeDownloader(store)
  return {
    async run(job, signal, onProgress) {
      const running = await startWorker(createWorker, signal)
      if (!running) return inPage.run(job, signal, onProgress)
      const outcome = await runIn(running, { job, backend }, signal, onProgress)
      const record = outcome ?? (await store.update(job.key, pauseAbandoned))
      if (!record) throw new Error(`download ${job.key} has no record`)
      // The worker's store remembers what a full disk did not take, and has gone with it.
      if (record.reason === 'no_space' && (await store.get(job.key))?.reason !== 'no_space') store.noteNoSpace(job.key)
      return record
    },
  }
}
