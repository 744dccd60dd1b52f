import type { AdoptSource, OnCopy, PickedFolder, StorageAdapter, StorageLocation } from '../storage/contract.ts'
import { segmentsOf } from '../storage/folder.ts'
import { fsFileName } from '../storage/fs-adapter.ts'

/** Hands a block on in slices that a bridge can carry. An empty block is one empty slice, which makes the file. */
export async function writeInSlices(
  bytes: Blob,
  limit: number,
  write: (slice: Blob, start: number) => Promise<unknown>,
): Promise<void> {
  let start = 0
  do {
    await write(bytes.slice(start, start + limit), start)
    start += limit
  } while (start < bytes.size)
}

/** Reads until there are `length` bytes or the file ends; nothing when not even the first slice is there. */
export async function readInSlices(
  length: number,
  limit: number,
  read: (start: number, length: number) => Promise<Blob | undefined>,
): Promise<Blob | undefined> {
  const slices: Blob[] = []
  for (let start = 0; start < length; start += limit) {
    const asked = Math.min(limit, length - start)
    const slice = await read(start, asked)
    if (!slice) break
    slices.push(slice)
    if (slice.size < asked) break
  }
  return slices.length > 0 ? new Blob(slices) : undefined
}

const inside = (path: string): string => segmentsOf(path).join('/')

/** Paths come from records in the folder itself, so none reaches the shell that could lead out of it. */
export const confined = (folder: PickedFolder & Required<Pick<PickedFolder, 'rename'>>): PickedFolder => ({
  ...folder,
  stat: async (path) => folder.stat(inside(path)),
  list: async (path) => folder.list(path === '.' ? path : inside(path)),
  read: async (path, offset, length) => folder.read(inside(path), offset, length),
  write: async (path, bytes) => folder.write(inside(path), bytes),
  rename: async (from, to) => folder.rename(inside(from), inside(to)),
  remove: async (path) => folder.remove(inside(path)),
})

/** How a shell copies a file out of one of its own folders. */
export interface Adoption {
  handleOf(folder: PickedFolder): string | undefined
  /** Answers the end of the calls. */
  watch(name: string, onProgress: OnCopy): Promise<() => void>
  copy(handle: string, path: string, name: string, sha256: string): Promise<void>
}

/** Lets the shell copy where it can; any other folder is still copied through the page. */
export const adoptingBy = (shell: Adoption, adapter: StorageAdapter): StorageAdapter => ({
  ...adapter,
  async adopt(file: string, source: AdoptSource, sha256: string, onProgress?: OnCopy) {
    const handle = shell.handleOf(source.files)
    if (!handle) return adapter.adopt?.(file, source, sha256, onProgress)
    const path = inside(source.path)
    const name = fsFileName(file)
    const stop = await shell.watch(name, ({ bytes, size }) => onProgress?.({ bytes, size }))
    try {
      await shell.copy(handle, path, name, sha256)
    } finally {
      stop()
    }
  },
})

/** One adapter for each location, kept also when it could not be made. */
export function perLocation(make: (location: StorageLocation) => Promise<StorageAdapter>): typeof make {
  const made = new Map<string, Promise<StorageAdapter>>()
  return (location) => {
    const adapter = made.get(location.id) ?? make(location)
    made.set(location.id, adapter)
    return adapter
  }
}
