/*
 * Puts file access in the Android shell behind the app's storage contracts: files of a storage
 * location, folders that the user picks, and copies from such a folder into a location. Bytes
 * cross the bridge as base64 text, so reads and writes are cut into slices and converted at this
 * border. Each factory binds its location or folder id once and adds it to its calls.
 */
import { type Adoption, confined, readInSlices, writeInSlices } from '../native/files.ts'
import { bytesOf } from '../storage/bytes.ts'
import type { FolderEntry, FolderPicker, PickedFolder } from '../storage/contract.ts'
import { AdoptError } from '../storage/errors.ts'
import type { LocationFiles } from '../storage/fs-adapter.ts'
import { type AndroidBridge, isRefusal } from './bridge.ts'

/** The most that one call carries. */
const SLICE = 4_194_304
/** Engines limit the number of a function's arguments. */
const CHARACTERS_AT_ONCE = 8192

async function toBase64(blob: Blob): Promise<string> {
  const bytes = await bytesOf(blob)
  // One character per byte, as btoa needs; a full slice takes 512 rounds of 8192.
  let text = ''
  for (let at = 0; at < bytes.length; at += CHARACTERS_AT_ONCE) {
    text += Reflect.apply(String.fromCharCode, undefined, bytes.subarray(at, at + CHARACTERS_AT_ONCE))
  }
  return btoa(text)
}

function blobOf({ data }: { data?: string | null }): Blob | undefined {
  // No text means no data and gives undefined, while an empty text gives an empty blob.
  if (typeof data !== 'string') return
  const text = atob(data)
  const bytes = new Uint8Array(text.length)
  for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at)
  return new Blob([bytes])
}

type Size = { size?: number | null }

export function androidLocationFiles(bridge: AndroidBridge, location: string): LocationFiles {
  const call = <Answer>(method: string, options: object = {}) =>
    bridge.call<Answer>('OrvanStorage', method, { location, ...options })
  return {
    async writeAt(name, offset, bytes) {
      try {
        await writeInSlices(bytes, SLICE, async (slice, start) =>
          call('writeAt', { name, offset: offset + start, data: await toBase64(slice) }),
        )
      } catch (error) {
        // A full disk becomes a new error with the same code, so that isRefusal still recognizes
        // it; other errors pass unchanged.
        throw isRefusal(error, 'ENOSPC') ? Object.assign(new Error('no space left'), { code: 'ENOSPC' }) : error
      }
    },
    readAt: (name, offset, total) =>
      readInSlices(total, SLICE, async (start, length) =>
        blobOf(await call('readAt', { name, offset: offset + start, length })),
      ),
    remove: (name) => call('remove', { name }),
    // The shell may answer null for a size; callers get undefined instead.
    size: async (name) => (await call<Size>('size', { name })).size ?? undefined,
    free: () => call('free'),
  }
}

interface Root {
  id: string
  name: string
  maxFileSize?: number
}

function folderOf(bridge: AndroidBridge, { id, name, maxFileSize }: Root): PickedFolder {
  const call = <Answer>(method: string, options: object = {}) =>
    bridge.call<Answer>('OrvanFiles', method, { root: id, ...options })
  return confined({
    id,
    name,
    ...(maxFileSize ? { maxFileSize } : {}),
    async stat(path) {
      // Without a numeric size the path counts as having no file facts; a size of 0 is still an
      // answer.
      const { size } = await call<Size>('stat', { path })
      return typeof size === 'number' ? { size } : undefined
    },
    list: async (path) => (await call<{ entries: FolderEntry[] }>('list', { path })).entries,
    // One call and so one slice at most: a request for 10,000,000 bytes asks for 4,194,304, and
    // the caller has to read on from there.
    read: async (path, offset = 0, length = SLICE) =>
      blobOf(await call('read', { path, offset, length: Math.min(length, SLICE) })),
    write: (path, bytes) =>
      writeInSlices(bytes, SLICE, async (slice, start) =>
        call('write', { path, append: start > 0, data: await toBase64(slice) }),
      ),
    rename: (from, to) => call('rename', { from, to }),
    remove: (path) => call('remove', { path }),
    // Null or a missing number becomes undefined, but 0 stays 0.
    free: async () => (await call<{ free?: number | null }>('free')).free ?? undefined,
  })
}

export const androidFolders = (bridge: AndroidBridge): FolderPicker => ({
  async pick(mode) {
    const { root } = await bridge.call<{ root?: Root | null }>('OrvanFiles', 'pick', { mode })
    // An answer without a root gives undefined instead of a folder.
    return root ? folderOf(bridge, root) : undefined
  },
})

export const androidAdoption = (bridge: AndroidBridge, location: string): Adoption => ({
  handleOf: ({ id }) => id,
  watch: (name, onProgress) =>
    bridge.listen<{ name: string; bytes: number; size: number }>('OrvanStorage', 'adoptProgress', (event) => {
      // The event is not bound to one copy, so progress under other names is dropped here.
      if (event.name === name) onProgress(event)
    }),
  // The shell does the copying itself, so no file bytes pass through the page.
  async copy(root, path, name, sha256) {
    const options = { location, name, root, path, sha256 }
    const found = await bridge.call<{ ok: boolean; sha256?: string }>('OrvanStorage', 'adopt', options)
    // A copy that is not ok is answered, not thrown, by the shell; here it becomes an error with
    // the expected hash and the one found.
    if (!found.ok) throw new AdoptError(path, sha256, found.sha256)
  },
})
