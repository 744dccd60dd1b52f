import { randomId } from '../../plain/random-id.ts'
import type { DownloadJob, DownloadProgress } from '../storage/contract.ts'
import { downloadsTable, openOfflineDb } from '../storage/database.ts'
import { UrlGoneError } from '../storage/errors.ts'
import type { Backend, DownloadReason, DownloadRecord } from '../storage/records.ts'
import { OfflineStore, storeDownloader } from '../storage/store.ts'
import { partsOf } from './parts.ts'

/** What the page asks of its worker: one transfer, and perhaps its end. */
export type Order = { job: DownloadJob; backend: Backend } | { stop: DownloadReason }

/** What the worker tells the page. `life` names a lock that it holds until it dies. */
export type News =
  { life: string } | { progress: DownloadProgress } | { outcome: DownloadRecord } | { gone: number } | { error: string }

/** Chunks come by the hundred in a second, and each word of them would take time from the page. */
const TELL_MS = 100

const tell = (news: News) => postMessage(news)
const stopped = new AbortController()

async function transfer(job: DownloadJob, backend: Backend): Promise<void> {
  const db = await openOfflineDb(indexedDB)
  const parts = await partsOf(db, backend)
  if (!parts) throw new Error(`the part store ${backend} is not available`)
  const store = new OfflineStore({
    downloads: downloadsTable(db),
    parts,
    partsOf: (other) => partsOf(db, other),
    fetch: (url, init) => fetch(url, init),
  })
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

const life = randomId()
void navigator.locks.request(life, () => {
  tell({ life })
  return new Promise(() => {})
})
