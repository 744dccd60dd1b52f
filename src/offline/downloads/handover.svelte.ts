/*
 * Joins the stored downloads to the ways of saving them and words the outcome for the screen. Each
 * action runs through `#tell`, which clears the last report, waits for the work and turns a
 * failure into a sentence. Single files and albums go through the save functions, whole folders
 * through `offline`, with `folder` around them.
 */
import type { Message } from '#core/api/client.ts'
import { NotAnExportError } from '#core/platform/storage/errors.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { ServerUnknownError } from '../errors.ts'
import { offline } from '../offline.svelte.ts'
import type { DownloadRecord } from '../records.ts'
import { albumFileNames, exportFileName } from './names.ts'
import { exportReport, importReport, type Report, savedReport } from './reports.ts'
import { SetExportError, saveFile, saveFiles } from './save.ts'

async function contentOf({ itemId, key }: DownloadRecord): Promise<Blob> {
  const stored = await offline.fileOf(itemId, key)
  // For an album, `saveFiles` wraps this error together with the file's name, so the report can
  // say which track failed.
  if (!stored) throw new Error('not stored')
  return stored.blob
}

function exportFailure(error: unknown): Message {
  // Not logged, as it is an expected state: an export has to wait until the server's id is known.
  if (error instanceof ServerUnknownError) return { key: 'offline.export.folderNoServer' }
  console.error('export', error)
  return error instanceof SetExportError
    ? { key: 'offline.export.failedTrack', params: { name: error.file } }
    : { key: 'offline.export.failed' }
}

function importFailure(error: unknown): Message {
  if (error instanceof NotAnExportError) return { key: 'offline.import.notExport' }
  console.error('import', error)
  return { key: 'offline.import.error' }
}

/** Takes downloads out of the application as files, and in again. */
export class Handover {
  /** Of the action that ended last; a picker that was closed leaves none. */
  report = $state.raw<Report>()
  /** An export or an import. Files can be saved beside it. */
  readonly folder = new Attempt()

  saveOne(download: DownloadRecord): Promise<void> {
    return this.#tell(exportFailure, async () => {
      const result = await saveFile(await contentOf(download), exportFileName(download))
      return result === 'saved' ? savedReport(1) : undefined
    })
  }

  saveAlbum(tracks: readonly DownloadRecord[]): Promise<void> {
    return this.#tell(exportFailure, async () => {
      // `content` is a function, so that a track is read only when its turn comes and the album is
      // not held in memory at once.
      const files = albumFileNames(tracks).map(({ track, name }) => ({ name, content: () => contentOf(track) }))
      const { saved } = await saveFiles(files)
      // A closed folder picker gives 0, which leaves no report.
      return saved > 0 ? savedReport(saved) : undefined
    })
  }

  exportFolder(): Promise<boolean> {
    // An empty result passes through as it is, and `#tell` then reports nothing.
    const work = () => offline.exportFolder().then((result) => result && exportReport(result))
    return this.folder.run(() => this.#tell(exportFailure, work))
  }

  importFolder(): Promise<boolean> {
    const work = () => offline.importFolder().then((summary) => summary && importReport(summary))
    return this.folder.run(() => this.#tell(importFailure, work))
  }

  /**
   * Never passes on a rejection of `work`, so `folder` sees no failure from it; the user learns of
   * it through `report`. Actions that overlap share that one field, and the last to end with a
   * report is the one that shows.
   */
  async #tell(failure: (error: unknown) => Message, work: () => Promise<Report | undefined>): Promise<void> {
    this.report = undefined
    const report = await work().catch((error) => ({ ok: false, sentences: [failure(error)] }))
    if (report) this.report = report
  }
}
