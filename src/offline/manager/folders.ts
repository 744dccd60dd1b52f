/*
 * Writes the ready downloads to a folder that the user picks, and takes downloads in from such a
 * folder. Both directions go through the engine's store and refresh the holdings afterwards. An
 * export needs a known server, whose id and host name go along with it; an import works without
 * one and then tries to register each new copy.
 */
import { fetchMeta } from '#core/app/meta.svelte.ts'
import { CLIENT, serverBase } from '#core/app/server.ts'
import type { FolderPicker } from '#core/platform/storage/contract.ts'
import { ServerUnknownError } from '../errors.ts'
import { type ExportResult, exportEntries, exportToFolder, type OnExport } from '../export.ts'
import { exportInWorker } from '../folder/in-worker.ts'
import { importItem, matchExportRecord, scanExportFolder } from '../import.ts'
import type { ImportSummary } from '../records.ts'
import type { Engine } from './engine.ts'
import { register } from './imports.ts'

/** Nothing when the user cancels. */
export async function exportFolder(
  { stock, adapter, transfers }: Engine,
  picker: FolderPicker,
  onProgress?: OnExport,
): Promise<ExportResult | undefined> {
  const { held, owner, store, refresh } = stock
  await transfers.learnServer()
  // One more attempt with fresh server data, before the user is asked for a folder in vain.
  if (!owner.serverId) {
    await fetchMeta()
    await transfers.learnServer()
  }
  if (!owner.serverId) throw new ServerUnknownError()
  const files = await picker.pick('readwrite')
  if (!files) return
  const downloads = held.ready
  const server = { id: owner.serverId, name: new URL(serverBase()).hostname }
  const options = { files, server, app: CLIENT, onProgress }
  try {
    // The worker goes first; when it gives no result, the same export runs in this page.
    const result =
      (await exportInWorker(downloads, adapter.backend, options)) ??
      (await exportToFolder(exportEntries(downloads, store), options))
    // Results are matched by position, so this must be the same list that was exported. A file
    // that failed its integrity check is discarded and its record marked as failed.
    for (const [at, download] of downloads.entries())
      if (result.items[at]?.status === 'integrity')
        await store.discard(download, { state: 'failed', reason: 'integrity' })
    return result
  } finally {
    // Reading may also find that the browser has removed a file.
    await refresh()
  }
}

/** Adds what is new and replaces nothing. Nothing when the user cancels. */
export async function importFolder(
  { stock, adapter, deletions, transfers }: Engine,
  picker: FolderPicker,
  onProgress?: OnExport,
): Promise<ImportSummary | undefined> {
  const { held, owner, store, refresh } = stock
  const files = await picker.pick('read')
  if (!files) return
  const { items } = await scanExportFolder(files)
  await transfers.learnServer()
  // Fixed for the whole import, so that a change of profile halfway does not split the folder
  // between two.
  const { profileId } = owner
  const summary: ImportSummary = { imported: 0, already: 0, skipped: 0, failed: 0 }
  for (const scanned of items) {
    const { name, status, record } = scanned
    // Compares with the holdings as they are now. They are refreshed after each attempt, so a
    // second copy of an item in the folder is measured against the one just imported.
    if (status !== 'ok' || !record) summary.skipped++
    else if (matchExportRecord(record, held.all, profileId).match !== 'new') summary.already++
    else {
      try {
        const context = { files, store, adapter, profileId }
        const imported = await importItem(scanned, { ...context, onProgress: (copy) => onProgress?.(name, copy) })
        await register({ stock, deletions }, imported)
        summary.imported++
      } catch (error) {
        // One bad item is counted, and the loop goes on with the next.
        console.error('import', name, error)
        summary.failed++
      }
      await refresh()
    }
  }
  return summary
}
