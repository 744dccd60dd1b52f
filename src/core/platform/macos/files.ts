/*
 * Carries the file access of the offline store to the commands of the macOS shell. It serves a
 * storage location, a folder that the user picked, and the copying of a file from such a folder
 * into a location. A location is named by its id, a picked folder by the token from `pick_folder`,
 * which the later commands send along. Larger contents travel in slices, since one call carries a
 * limited amount.
 */
import { type Adoption, confined, readInSlices, writeInSlices } from '../native/files.ts'
import { bytesOf } from '../storage/bytes.ts'
import type { FolderPicker, PickedFolder } from '../storage/contract.ts'
import { AdoptError } from '../storage/errors.ts'
import type { LocationFiles } from '../storage/fs-adapter.ts'
import { type MacosBridge, ShellError, unlessNotFound } from './bridge.ts'

/** The most that one call carries. */
const SLICE = 8_388_608

/**
 * Bytes may come as a buffer, a view or an array of numbers. Any other answer becomes an empty
 * blob.
 */
function blobOf(answer: unknown): Blob {
  if (answer instanceof ArrayBuffer || ArrayBuffer.isView(answer)) return new Blob([answer as BufferSource])
  return new Blob(Array.isArray(answer) ? [Uint8Array.from(answer)] : [])
}

export const macosLocationFiles = ({ invoke, invokeRaw }: MacosBridge, location: string): LocationFiles => ({
  // `start` counts within `bytes`, so both are added: for a write at 100, the slice that starts at
  // 8388608 goes to 8388708.
  writeAt: (name, offset, bytes) =>
    writeInSlices(bytes, SLICE, async (slice, start) =>
      invokeRaw('part_write', await bytesOf(slice), { location, name, offset: String(offset + start) }),
    ),
  readAt: (name, offset, total) =>
    readInSlices(total, SLICE, async (start, length) => {
      const slice = blobOf(await invoke('part_read', { location, name, offset: offset + start, length }))
      // No bytes are reported as `undefined`, not as an empty blob.
      return slice.size > 0 ? slice : undefined
    }),
  remove: (name) => invoke('part_remove', { location, name }),
  size: (name) => invoke('file_len', { location, name }),
  async free() {
    const [free, total] = await invoke<[number, number]>('location_free', { id: location })
    return { free, total }
  },
})

interface Picked {
  token: string
  name: string
  free?: number | null
}

const folderOf = ({ invoke, invokeRaw }: MacosBridge, { token, name, free }: Picked): PickedFolder =>
  confined({
    token,
    name,
    async stat(path) {
      // Compared with `undefined` because a size of 0 is still a file.
      const size = await invoke<number | undefined>('files_stat', { token, path })
      return size === undefined ? undefined : { size }
    },
    list: (path) => invoke('files_list', { token, path }),
    // Cuts a longer `length` to one slice, so a caller may get less than it asked for. A file that
    // is not there gives `undefined`; other refusals are thrown on.
    read: (path, offset = 0, length = SLICE) =>
      invoke('files_read', { token, path, offset, length: Math.min(length, SLICE) }).then(blobOf, unlessNotFound),
    // The slice at 0 has to be written first: sent later, it would replace what the others had
    // stored.
    write: (path, bytes) =>
      writeInSlices(bytes, SLICE, async (slice, start) =>
        // Without an offset the file is replaced.
        invokeRaw('files_write', await bytesOf(slice), { token, path, ...(start > 0 && { offset: String(start) }) }),
      ),
    rename: (from, to) => invoke('files_rename', { token, from, to }),
    remove: (path) => invoke('files_remove', { token, path }),
    // The amount from the time of the picking; it is not asked for again after writes.
    free: async () => free ?? undefined,
  })

export const macosFolders = (bridge: MacosBridge): FolderPicker => ({
  async pick(purpose) {
    const picked = await bridge.invoke<Picked | undefined>('pick_folder', { purpose })
    return picked && folderOf(bridge, picked)
  },
})

export const macosAdoption = ({ invoke, listen }: MacosBridge, location: string): Adoption => ({
  handleOf: ({ token }) => token,
  watch: (name, onProgress) =>
    listen<{ key: string; bytes: number; size: number }>('adopt://progress', (event) => {
      // The event name is shared by all copies, so the key tells whose progress it is.
      if (event.key === name) onProgress(event)
    }),
  async copy(token, path, name, sha256) {
    try {
      await invoke('adopt', { token, path, location, name, sha256 })
    } catch (error) {
      // Only these two codes become an `AdoptError`; any other refusal is passed on unchanged.
      if (!(error instanceof ShellError) || !['integrity', 'not_found'].includes(error.code)) throw error
      // The digest that the shell found stands in its message; without one there the last argument
      // is `undefined`.
      throw new AdoptError(path, sha256, /sha256 ([0-9a-f]{64})/.exec(error.message)?.[1])
    }
  },
})
