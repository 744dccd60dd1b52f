import { feedBlob } from './bytes.ts'
import { changeDownload } from './change.ts'
import type { AdoptSource, OnCopy, PartStore, StorageAdapter } from './contract.ts'
import { AdoptError, ignore } from './errors.ts'
import { readRange } from './folder.ts'
import { type DownloadRecord, withDownloadDefaults } from './records.ts'
import { Sha256 } from './sha256.ts'

/** A copy that fails leaves no parts behind. */
export async function orRemove<T>(parts: PartStore, file: string, copy: () => Promise<T>): Promise<T> {
  try {
    return await copy()
  } catch (error) {
    await parts.remove(file).catch(ignore)
    throw error
  }
}

/** Copies a file of a picked folder into parts, through the page. */
export const adoptFromFolder = (
  parts: PartStore,
  partSize: number,
  file: string,
  { files, path }: AdoptSource,
  sha256: string,
  onProgress?: OnCopy,
): Promise<void> =>
  orRemove(parts, file, async () => {
    const size = (await files.stat(path))?.size
    if (size === undefined) throw new AdoptError(path, sha256)
    const hasher = new Sha256()
    for (let index = 0; hasher.length < size; index++) {
      const part = await readRange(files, path, hasher.length, Math.min(partSize, size - hasher.length))
      if (!part) throw new AdoptError(path, sha256)
      await feedBlob(hasher, part)
      await parts.write(file, index, part)
      onProgress?.({ bytes: hasher.length, size })
    }
    const actual = hasher.hex()
    if (actual !== sha256) throw new AdoptError(path, sha256, actual)
  })

/** Copies a file from one part store into another, whose parts may be of another size. */
export const copyParts = (
  from: PartStore,
  to: PartStore,
  file: string,
  fromSize: number,
  toSize: number,
  onProgress?: OnCopy,
  size = 0,
): Promise<{ sha256: string; parts: number; bytes: number }> =>
  orRemove(to, file, async () => {
    const hasher = new Sha256()
    let parts = 0
    let held = new Blob([])
    const writeOne = async () => {
      const part = held.slice(0, toSize)
      held = held.slice(toSize)
      await feedBlob(hasher, part)
      await to.write(file, parts++, part)
      onProgress?.({ bytes: hasher.length, size })
    }
    for (let index = 0; ; index++) {
      const part = await from.read(file, index)
      if (part) held = new Blob([held, part])
      while (held.size >= toSize) await writeOne()
      // A transfer that was cut leaves a short part in the middle, so a known size says where the file ends.
      if (!part || (part.size < fromSize && hasher.length + held.size >= size)) break
    }
    if (held.size > 0) await writeOne()
    return { sha256: hasher.hex(), parts, bytes: hasher.length }
  })

/** Takes a ready download to another location; the old parts go only once the record names the new ones. */
export async function moveDownload(
  from: StorageAdapter,
  to: StorageAdapter,
  key: string,
  onProgress?: OnCopy,
): Promise<DownloadRecord> {
  const stored = await from.tables.downloads.get(key)
  const missing = new Error(`move: no download ${key}`)
  if (!stored) throw missing
  const record = withDownloadDefaults(stored)
  const { state, file, size, sha256 } = record
  if (state !== 'ready') throw new Error(`move: ${key} is ${state}, not ready`)
  // Copied onto itself, it would then be removed as the source.
  if (from.location.id === to.location.id) return record

  const copy = await copyParts(from.parts, to.parts, file, from.partSize, to.partSize, onProgress, size)
  const moved = await orRemove(to.parts, file, async () => {
    if (copy.sha256 !== sha256 || copy.bytes !== size) throw new AdoptError(file, sha256, copy.sha256)
    const { location, backend, partSize } = to
    const place = { location: location.id, backend, partSize, parts: copy.parts, bytesDone: copy.bytes }
    // The locations of a device share one table.
    const changed = await changeDownload(to.tables.downloads, key, place)
    if (!changed) throw missing
    return changed
  })
  await from.parts.remove(file).catch(ignore)
  return moved
}
