import { sleep } from '#core/plain/sleep.ts'
import { writeFile, writeHandle } from '#core/platform/browser/handles.ts'
import { saveBlob } from '#core/ui/save-link.ts'

/** Browsers drop downloads that come too close together. */
const BETWEEN_DOWNLOADS_MS = 400

/** The pickers are there only in some browsers. */
export interface SaveFacilities {
  pickFile?: ((options: { suggestedName: string }) => Promise<FileSystemFileHandle>) | undefined
  pickFolder?: ((options: { mode: 'readwrite' }) => Promise<FileSystemDirectoryHandle>) | undefined
  download(content: Blob, name: string): void
}

/** One of several files could not be saved. */
export class SetExportError extends Error {
  override name = 'SetExportError'
  readonly file: string

  constructor(file: string, cause: unknown) {
    super(`could not save ${file}`, { cause })
    this.file = file
  }
}

function browserFacilities(): SaveFacilities {
  const pickers = globalThis as {
    showSaveFilePicker?: SaveFacilities['pickFile']
    showDirectoryPicker?: SaveFacilities['pickFolder']
  }
  return {
    pickFile: pickers.showSaveFilePicker?.bind(globalThis),
    pickFolder: pickers.showDirectoryPicker?.bind(globalThis),
    download: saveBlob,
  }
}

/** Nothing when the user has closed the picker. */
const unlessCancelled = <T>(picking: Promise<T>): Promise<T | undefined> =>
  picking.catch((error) => {
    if (error?.name === 'AbortError') return undefined
    throw error
  })

export async function saveFile(
  content: Blob,
  name: string,
  { pickFile, download } = browserFacilities(),
): Promise<'saved' | 'cancelled'> {
  if (!pickFile) {
    download(content, name)
    return 'saved'
  }
  const writing = pickFile({ suggestedName: name }).then((handle) => writeHandle(handle, content))
  return (await unlessCancelled(writing.then(() => 'saved' as const))) ?? 'cancelled'
}

/** Reads each file only when its turn has come, and stops at the first that fails. */
export async function saveFiles(
  files: readonly { name: string; content: () => Promise<Blob> }[],
  { pickFolder, download } = browserFacilities(),
  pause = sleep,
): Promise<{ saved: number; cancelled: boolean }> {
  const folder = pickFolder && (await unlessCancelled(pickFolder({ mode: 'readwrite' })))
  if (pickFolder && !folder) return { saved: 0, cancelled: true }
  for (const { name, content } of files) {
    try {
      // Read first, so that a track which is gone leaves no empty file.
      const blob = await content()
      if (folder) await writeFile(folder, name, blob)
      else download(blob, name)
    } catch (error) {
      throw new SetExportError(name, error)
    }
    if (!folder) await pause(BETWEEN_DOWNLOADS_MS)
  }
  return { saved: files.length, cancelled: false }
}
