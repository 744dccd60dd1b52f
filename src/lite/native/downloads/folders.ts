import type { StorageAdapter } from '#core/platform/storage/contract.ts'
import type { OfflineStore } from '#core/platform/storage/store.ts'
import { type ExportResult, exportToFolder } from '#offline/export.ts'
import { importItem, matchExportRecord, scanExportFolder } from '#offline/import.ts'
import { CLIENT } from '../../client.ts'
import type { NativeDownloads } from './controller.ts'

/** The downloads with the place where they are kept. */
export interface Shelf {
  downloads: NativeDownloads
  adapter: StorageAdapter
  store: OfflineStore
  profile: string
  /** The id is empty when the server did not tell it. */
  server: { id: string; name: string }
}

/** Writes the ready downloads into a folder that the user picks; nothing when none is picked. */
export async function exportAll(
  { downloads, adapter, store, server }: Shelf,
  onCount: (done: number, total: number) => void,
): Promise<ExportResult | undefined> {
  const files = await adapter.files?.pick('readwrite')
  if (!files || !server.id) return
  const entries = downloads.rows
    .filter(({ stage }) => stage === 'ready')
    .map(({ download }) => ({ download, blob: () => store.file(download.key) }))
  const done = new Set<string>()
  return exportToFolder(entries, {
    files,
    server,
    app: CLIENT,
    onProgress(key, { bytes, size }) {
      if (bytes >= size && !done.has(key)) onCount(done.add(key).size, entries.length)
    },
  })
}

/** Takes in what a picked folder holds and this device lacks, and answers how many; nothing when none is picked. */
export async function importFrom({ downloads, adapter, store, profile }: Shelf): Promise<number | undefined> {
  const files = await adapter.files?.pick('read')
  if (!files) return
  let count = 0
  for (const item of (await scanExportFolder(files)).items) {
    if (item.status !== 'ok' || !item.record) continue
    if (matchExportRecord(item.record, await store.list(), profile).match !== 'new') continue
    await importItem(item, { files, store, adapter, profileId: profile }).then(
      () => count++,
      (error) => console.error('import', error),
    )
  }
  await downloads.refresh()
  return count
}
