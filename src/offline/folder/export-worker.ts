/*
 * Runs a whole export inside a worker. A message brings the order, the downloads' blobs are read
 * through the opened store, and progress and the final result go back as messages.
 */
import { pickedFolder } from '#core/platform/browser/folder.ts'
import { announceLife, openStore } from '#core/platform/browser/inside-worker.ts'
import type { Backend } from '#core/platform/storage/records.ts'
import { type ExportResult, exportEntries, exportToFolder } from '../export.ts'
import type { DownloadRecord } from '../records.ts'
import type { ExportOptions, OnExport } from './export-item.ts'

export interface ExportOrder extends Pick<ExportOptions, 'server' | 'app'> {
  folder: FileSystemDirectoryHandle
  downloads: readonly DownloadRecord[]
  backend: Backend
}

/** There is no result when the export failed as a whole. */
export type ExportNews = { progress: Parameters<OnExport> } | { result?: ExportResult }

const tell = (news: ExportNews) => postMessage(news)

async function run({ folder, downloads, backend, server, app }: ExportOrder): Promise<void> {
  const result = await exportToFolder(exportEntries(downloads, await openStore(backend)), {
    files: pickedFolder(folder),
    server,
    app,
    onProgress: (...progress) => tell({ progress }),
  })
  // Sent even when `result` holds failed items; the receiver tells it from progress by the absence
  // of a `progress` key.
  tell({ result })
}

addEventListener('message', ({ data }: MessageEvent<ExportOrder>) => {
  // An empty message ends the wait of the page, which then gets no result.
  run(data).catch(() => tell({}))
})

// Comes after the listener is attached, so an order sent in answer finds it in place.
announceLife()
