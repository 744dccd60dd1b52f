import type { DownloadJob, DownloadProgress } from '../storage/contract.ts'
import { UrlGoneError } from '../storage/errors.ts'
import type { Backend, DownloadReason, DownloadRecord } from '../storage/records.ts'
import { storeDownloader } from '../storage/store.ts'
import { announceLife, openStore } from './inside-worker.ts'

/** What the page asks of its worker: one transfer, and perhaps its end. */
export type Order = { job: DownloadJob; backend: Backend } | { stop: DownloadReason }

/** What the worker tells the page. */
export type News = { progress: DownloadProgress } | { outcome: DownloadRecord } | { gone: number } | { error: string }

/** Chunks come by the hundred in a second, and each word of them would take time from the page. */
const TELL_MS = 100

const tell = (news: News) => postMessage(news)
const stopped = new AbortController()

async function transfer(job: DownloadJob, backend: Backend): Promise<void> {
  const store = await openStore(backend)
  let toldAt = 0
  const outcome = await storeDownloader(store).run(job, stopped.signal, (progress) => {
    if (Date.now() - toldAt < TELL_MS && progress.bytes < progress.size) return
    toldAt = Date.now()
    tell({ progress })
  })
  tell({ outcome })
}

addEventListener('message', ({ data }: MessageEvent<Order>) => {
  if ('stop' in data) return stopped.abort(data.stop)
  transfer(data.job, data.backend).catch((error) =>
    tell(error instanceof UrlGoneError ? { gone: error.status } : { error: String(error) }),
  )
})

announceLife()
