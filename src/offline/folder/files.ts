import { type Bytes, bytesOf, feed, textOf } from '#core/platform/storage/bytes.ts'
import type { PickedFolder } from '#core/platform/storage/contract.ts'
import { AdoptError, ignore, RecordError } from '#core/platform/storage/errors.ts'
import { readRange } from '#core/platform/storage/folder.ts'
import { Sha256 } from '#core/platform/storage/sha256.ts'
import { type ExportMarker, type ExportRecord, type FileRef, ITEMS_PATH, LIMITS, MARKER_PATH } from './format.ts'
import { parseExportMarker, validateExportRecord } from './validate.ts'

export async function digestOf(bytes: Bytes): Promise<string> {
  const hasher = new Sha256()
  await feed(hasher, bytes)
  return hasher.hex()
}

/** Nothing when the file is not there. */
export async function readSmall(folder: PickedFolder, path: string, limit: number): Promise<Blob | undefined> {
  const size = (await folder.stat(path))?.size
  if (size === undefined) return
  if (size > limit) throw new RecordError('too_large', path)
  return readRange(folder, path, 0, size)
}

export async function readSmallText(folder: PickedFolder, path: string, limit: number): Promise<string | undefined> {
  const blob = await readSmall(folder, path, limit)
  return blob && textOf(blob)
}

/** Nothing when the file is not there; `AdoptError` when it is another one. */
export async function readVerified(
  folder: PickedFolder,
  path: string,
  { size, sha256 }: Omit<FileRef, 'path'>,
  limit: number,
): Promise<Bytes | undefined> {
  const blob = await readSmall(folder, path, limit)
  if (!blob) return
  if (blob.size !== size) throw new AdoptError(path, sha256)
  const bytes = await bytesOf(blob)
  const actual = await digestOf(bytes)
  if (actual !== sha256) throw new AdoptError(path, sha256, actual)
  return bytes
}

/** Where the folder can rename, a file is only ever replaced whole. */
export async function writeAtomic(folder: PickedFolder, path: string, blob: Blob): Promise<void> {
  if (!folder.rename) return folder.write(path, blob)
  const temporary = path.replace(/[^/]+$/, '.$&.orvan-part')
  await folder.remove(temporary).catch(ignore)
  try {
    await folder.write(temporary, blob)
    await folder.rename(temporary, path)
  } catch (error) {
    // Hidden, and as large as what filled the disk.
    await folder.remove(temporary).catch(ignore)
    throw error
  }
}

/** Nothing when the folder has no marker that can be read; throws for one of a newer schema. */
export async function readExportMarker(folder: PickedFolder): Promise<ExportMarker | undefined> {
  const text = await readSmallText(folder, MARKER_PATH, LIMITS.marker).catch(ignore)
  return text === undefined ? undefined : parseExportMarker(text)
}

/** The records of a folder by their item's name, each with what is wrong with it. */
export async function readRecords(
  folder: PickedFolder,
): Promise<{ name: string; record?: ExportRecord; error?: unknown }[]> {
  const found = []
  for (const entry of await folder.list(ITEMS_PATH)) {
    if (entry.kind !== 'file' || !entry.name.endsWith('.json')) continue
    const name = entry.name.replace(/\.json$/, '')
    try {
      const text = await readSmallText(folder, `${ITEMS_PATH}/${entry.name}`, LIMITS.record)
      if (text !== undefined) found.push({ name, record: validateExportRecord(text, entry.name) })
    } catch (error) {
      found.push({ name, error })
    }
  }
  return found
}
