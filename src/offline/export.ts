/*
 * Copies downloads into a folder one by one and reports what became of each. The marker file is
 * written first, then the folder is indexed and paths are planned for all exportable entries
 * together, and only after that are files written, in the order of the entries. The index by name
 * is shared state: it tells what is there already, and each export that yields a record updates it
 * for the ones that follow.
 */
import type { OfflineStore } from '#core/platform/storage/store.ts'
import { holdsOther, indexExportFolder, removeLeftovers } from './folder/contents.ts'
import {
  type ExportEntry,
  type ExportedItem,
  type ExportOptions,
  exportItem,
  jsonBlob,
  serverOf,
} from './folder/export-item.ts'
import { readExportMarker, writeAtomic } from './folder/files.ts'
import { FORMAT, isExportable, itemFileName, MARKER_PATH, SCHEMA } from './folder/format.ts'
import { assignExportPaths, planExportPaths } from './folder/paths.ts'
import type { DownloadRecord } from './records.ts'

export type { ExportEntry, ExportedItem, ExportOptions, OnExport } from './folder/export-item.ts'

export interface ExportResult {
  /** One for each entry, in their order. */
  items: ExportedItem[]
  /** It ended early: there was no space, or it was cancelled. */
  stopped: boolean
}

function discCount({ album }: DownloadRecord, all: DownloadRecord[]): number {
  const tracks = album?.id ? all.filter((each) => each.kind === 'track' && each.album?.id === album.id) : []
  // A track without a disc number counts as disc 1, so tracks with none, 1 and 2 give 2. Without
  // an album id or matching tracks the set is empty and the answer is 1.
  return Math.max(1, new Set(tracks.map(({ discNumber = 1 }) => discNumber)).size)
}

export const exportEntries = (downloads: readonly DownloadRecord[], store: OfflineStore): ExportEntry[] =>
  downloads.map((download) => ({ download, blob: () => store.file(download.key) }))

/** Writes downloads into a folder that any player opens and that another device can import. */
export async function exportToFolder(entries: ExportEntry[], options: ExportOptions): Promise<ExportResult> {
  const { files, server, app, signal, now = () => Date.now() } = options
  const time = () => new Date(now()).toISOString()
  const begun = time()
  // A repeated export keeps the creation time of the marker it finds; only `updated_at` moves on.
  const created_at = (await readExportMarker(files))?.created_at || begun
  const writeMarker = (updated_at: string) =>
    writeAtomic(files, MARKER_PATH, jsonBlob({ schema: SCHEMA, format: FORMAT, created_at, updated_at, app }))
  await writeMarker(begun)

  const { byName, taken } = await indexExportFolder(files)
  const nameOf = (download: DownloadRecord) => itemFileName(serverOf(download, server).id, download.itemId)
  const exportable = entries.filter(({ download }) => isExportable(download.kind))
  const downloads = exportable.map(({ download }) => download)
  /** By item: a path that cannot be looked at is not written to. */
  const unseen = new Map<string, unknown>()
  const planned = await assignExportPaths(
    exportable.map((entry) => ({
      ...entry,
      key: nameOf(entry.download),
      paths: planExportPaths(entry.download, discCount(entry.download, downloads)),
    })),
    taken,
    (path, entry) =>
      holdsOther(files, path, entry, byName.get(entry.key)).catch((error) => {
        // One failed look must not end the planning for the rest, so the error is kept here and
        // thrown in `exportOne` for this item alone.
        unseen.set(entry.key, error)
        return false
      }),
  )

  async function exportOne(entry: ExportEntry): Promise<ExportedItem> {
    const { key, kind, sha256, size } = entry.download
    const name = nameOf(entry.download)
    const paths = planned.get(name)
    if (!paths || !isExportable(kind)) return { key, status: 'not_exportable' }
    const old = byName.get(name)
    // The recorded digest must match and the file on disk must still have the right size, so one
    // that was deleted or cut short is exported again.
    if (old?.file.sha256 === sha256 && (await files.stat(old.file.path))?.size === size) {
      return { key, status: 'already', path: old.file.path }
    }
    if (unseen.has(name)) throw unseen.get(name)
    const { record, ...item } = await exportItem(entry, paths, old, options, time())
    if (!record) return item
    byName.set(name, record)
    // The index already holds the new record here, so the clean-up is given the records as they
    // stand after the export.
    if (old) await removeLeftovers(files, old, [...byName.values()])
    await writeMarker(time())
    return item
  }

  const result: ExportResult = { items: [], stopped: false }
  for (const entry of entries) {
    const { key } = entry.download
    const item: ExportedItem =
      result.stopped || signal?.aborted
        ? { key, status: 'skipped' }
        : await exportOne(entry).catch((error) => ({ key, status: 'failed', error }))
    // Once set, this stays set: no space at the second of four entries leaves the third and fourth
    // `skipped`. A `failed` item does not stop the loop.
    if (item.status === 'no_space' || item.status === 'skipped') result.stopped = true
    result.items.push(item)
  }
  return result
}
