import { startWorker } from '#core/platform/browser/start-worker.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import type { Backend } from '#core/platform/storage/records.ts'
import type { ExportResult } from '../export.ts'
import type { DownloadRecord } from '../records.ts'
import type { ExportOptions } from './export-item.ts'
import type { ExportNews, ExportOrder } from './export-worker.ts'

const createWorker = () => new Worker(new URL('./export-worker.ts', import.meta.url), { type: 'module' })

/**
 * Has a worker read, hash and write, so that the page stays free. Nothing where that cannot be done or did not get to
 * its end: the page then exports by itself, finds what is written already, and learns the reason of a failure.
 */
export async function exportInWorker(
  downloads: readonly DownloadRecord[],
  backend: Backend,
  { files, server, app, onProgress }: ExportOptions,
): Promise<ExportResult | undefined> {
  const running = files.handle && (await startWorker(createWorker))
  if (!running || !files.handle) return
  const { worker, death } = running
  const order: ExportOrder = { folder: files.handle, downloads, backend, server, app }
  const result = new Promise<ExportResult | undefined>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<ExportNews>) => {
      if ('progress' in data) onProgress?.(...data.progress)
      else resolve(data.result)
    }
    death.then(() => resolve(undefined), reject)
    worker.postMessage(order)
  })
  return result.catch(ignore).finally(() => worker.terminate())
}
