/*
 * Keeps the parts of downloaded files in one of three places: the origin's private file system,
 * IndexedDB or the Cache API. The three factories answer the same store shape and share the part
 * names, while the way a download's key becomes a directory, key prefix or address differs. The
 * private file system checks its layout version before it hands out a store, and it alone offers
 * streaming through `open`, `tidy` and `isHeld`. `partsOf` finds the store again for the backend
 * that a record names.
 */
import type { PartStore } from '../storage/contract.ts'
import { readFrom, writeTo } from '../storage/database.ts'
import { ignore, isNamed, isNoSpace, SchemaTooNewError } from '../storage/errors.ts'
import type { Backend } from '../storage/records.ts'
import { unlessAbsent, writeFile } from './handles.ts'
import { canWriteDirectly, directWriter, fullWhen, partWriter } from './part-writer.ts'

const LAYOUT = 1

/**
 * Padding makes names sort in the order of the parts: index 7 gives '00007.part'. Stored parts are
 * found by this name alone, so another format would lose them.
 */
export const partName = (index: number): string => `${String(index).padStart(5, '0')}.part`

/**
 * Absent or unreadable text, zero and negative numbers count as 1; ' 2 ' gives 2, since parsing
 * skips the leading space.
 */
export function parseLayoutVersion(text?: string): number {
  return Math.max(1, Number.parseInt(text ?? '', 10) || 1)
}

const hasOpfs = () =>
  typeof navigator.storage.getDirectory === 'function' &&
  typeof FileSystemFileHandle !== 'undefined' &&
  'createWritable' in FileSystemFileHandle.prototype

/** A directory per download in the origin's private file system; nothing where that cannot be written. */
export async function opfsParts(): Promise<PartStore | undefined> {
  if (!hasOpfs()) return
  const root = await (await navigator.storage.getDirectory()).getDirectoryHandle('orvan-offline', { create: true })
  const layout = await unlessAbsent(async () => (await (await root.getFileHandle('.layout')).getFile()).text())
  // Only a missing mark is written, so a higher number stays in place and is refused below.
  if (layout === undefined) await writeFile(root, '.layout', new Blob([String(LAYOUT)]))
  const found = parseLayoutVersion(layout)
  if (found > LAYOUT) throw new SchemaTooNewError('opfs', found, LAYOUT)

  // A key such as 'p/f' holds a slash, which no directory name may, so it becomes 'p%2Ff'. Without
  // `create`, a missing directory rejects.
  const directory = (file: string, create = false) => root.getDirectoryHandle(encodeURIComponent(file), { create })
  /** What another tab writes at the moment stays. */
  const clear = async (file: string, isWanted: (name: string) => boolean) => {
    const parts = await directory(file)
    for await (const name of parts.keys()) if (!isWanted(name)) await parts.removeEntry(name).catch(ignore)
  }
  return {
    name: 'opfs',
    write: async (file, index, bytes) => writeFile(await directory(file, true), partName(index), bytes),
    async open(file, index) {
      const part = await (await directory(file, true)).getFileHandle(partName(index), { create: true })
      return canWriteDirectly() ? directWriter(part) : partWriter(part)
    },
    // Nothing is created here, so asking for a part that does not exist leaves no empty directory
    // or file behind.
    read: (file, index) =>
      unlessAbsent(async () => (await (await directory(file)).getFileHandle(partName(index))).getFile()),
    // '00000.part' stays, while '00001.part.left' goes, because only the ending counts.
    tidy: (file) => clear(file, (name) => name.endsWith('.part')).catch(ignore),
    // A directory with parts stays; whether one of them is open, browsers look at first.
    isHeld: (file) =>
      root.removeEntry(encodeURIComponent(file)).then(
        () => false,
        (error) => isNamed(error, 'NoModificationAllowedError'),
      ),
    // The directory stays while something is written into it; the other parts can go.
    remove: (file) =>
      root
        .removeEntry(encodeURIComponent(file), { recursive: true })
        .catch(() => clear(file, () => false).catch(ignore)),
  }
}

/** Some private windows have the database and refuse blobs. A full one takes them again once there is room. */
export const storesBlobs = (db: IDBDatabase): Promise<boolean> =>
  writeTo(db, 'parts', (store) => {
    // Both steps share one transaction, so the probe is never left behind for other readers.
    store.put(new Blob(['x']), '__probe')
    store.delete('__probe')
  }).then(() => true, isNoSpace)

export const idbParts = (db: IDBDatabase): PartStore => ({
  name: 'idb',
  write: (file, index, bytes) =>
    writeTo(db, 'parts', (store) => store.put(bytes, `${file}/${partName(index)}`)).catch(fullWhen('DataError')),
  async read(file, index) {
    const stored = await readFrom(db, 'parts', (store) => store.get(`${file}/${partName(index)}`))
    // A value that is not a blob counts as a missing part.
    return stored instanceof Blob ? stored : undefined
  },
  // The slash closes the name: for 'p/a' the range takes 'p/a/00000.part' but not
  // 'p/ab/00000.part'.
  remove: (file) => writeTo(db, 'parts', (store) => store.delete(IDBKeyRange.bound(`${file}/`, `${file}/\uffff`))),
})

export function cacheParts(): PartStore {
  const open = () => caches.open('orvan-offline-parts')
  // The cache is keyed by address, so a part gets a made-up path; `remove` compares only the
  // pathname, as the stored request carries the origin too.
  const folder = (file: string) => `/__orvan-offline/${encodeURIComponent(file)}/`
  return {
    name: 'cache',
    write: async (file, index, bytes) =>
      (await open()).put(folder(file) + partName(index), new Response(bytes)).catch(fullWhen('UnknownError')),
    read: async (file, index) => (await (await open()).match(folder(file) + partName(index)))?.blob(),
    async remove(file) {
      const cache = await open()
      for (const request of await cache.keys()) {
        if (new URL(request.url).pathname.startsWith(folder(file))) await cache.delete(request)
      }
    },
  }
}

/** Also those that were chosen on an earlier day. */
export async function partsOf(db: IDBDatabase, backend: Backend): Promise<PartStore | undefined> {
  // The table holds functions, so only the chosen store is opened. For 'fs' there is no browser
  // store to answer.
  const stores = { opfs: opfsParts, idb: () => idbParts(db), cache: cacheParts, fs: () => undefined }
  return stores[backend]()
}
