import type { FolderPicker, PartStore, StorageAdapter, StorageLocation, Tables } from './contract.ts'
import { adoptFromFolder, moveDownload } from './copy.ts'

export const FS_PART_SIZE = 67_108_864

/** The files of one storage location of a native shell. */
export interface LocationFiles {
  /** Creates or extends the file; a full disk fails with the code `ENOSPC`. */
  writeAt(name: string, offset: number, bytes: Blob): Promise<void>
  /** Fewer bytes at the end of the file, nothing beyond it. */
  readAt(name: string, offset: number, length: number): Promise<Blob | undefined>
  remove(name: string): Promise<void>
  free(): Promise<{ free: number; total: number }>
  size(name: string): Promise<number | undefined>
}

export const fsFileName = (file: string): string => `${encodeURIComponent(file)}.orvan`

/** One native file per download, with the parts at their offsets. */
export const fsParts = (files: LocationFiles, partSize = FS_PART_SIZE): PartStore => ({
  name: 'fs',
  write: (file, index, bytes) => files.writeAt(fsFileName(file), index * partSize, bytes),
  read: (file, index) => files.readAt(fsFileName(file), index * partSize, partSize),
  remove: (file) => files.remove(fsFileName(file)),
})

export interface FsAdapterOptions {
  location: StorageLocation
  fs: LocationFiles
  tables: Tables
  files?: FolderPicker
  partSize?: number
}

export function createFsAdapter({ fs, partSize = FS_PART_SIZE, ...given }: FsAdapterOptions): StorageAdapter {
  const parts = fsParts(fs, partSize)
  const adapter: StorageAdapter = {
    ...given,
    backend: 'fs',
    partSize,
    parts,
    quota: {
      async estimate() {
        const { free, total } = await fs.free()
        return { usage: Math.max(0, total - free), quota: total }
      },
      persist: async () => true,
    },
    adopt: (file, source, sha256, onProgress) => adoptFromFolder(parts, partSize, file, source, sha256, onProgress),
    move: (key, target, onProgress) => moveDownload(adapter, target, key, onProgress),
  }
  return adapter
}
