/*
 * Runs the browser platform against the real storage of a browser: choice of the part store,
 * streaming and tidying of parts, schema upgrades, picked folders, and the move of a file between
 * a shell's location and the browser. Failures are brought about by spies or by files and database
 * versions written beforehand. Storage is wiped after each test, since the tests reuse the same
 * directory names and keys.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { bytesOf } from '../storage/bytes.ts'
import { downloadsTable, offlineMigrations, openOfflineDb } from '../storage/database.ts'
import { AdoptError } from '../storage/errors.ts'
import type { LocationFiles } from '../storage/fs-adapter.ts'
import { createFsAdapter } from '../storage/fs-adapter.ts'
import type { DownloadRecord } from '../storage/records.ts'
import { sha256Hex } from '../storage/sha256.ts'
import { OfflineStore } from '../storage/store.ts'
import { someBytes, wipeStorage } from '../storage/testing.ts'
import { pickedFolder } from './folder.ts'
import { writeFile } from './handles.ts'
import { browserPlatform } from './platform.ts'

afterEach(wipeStorage)

/**
 * A platform keeps its adapter once it is asked for, so a new platform per call makes the choice
 * of store and the schema checks run again.
 */
async function openAdapter(onNewer?: () => void) {
  const platform = browserPlatform({ onNewer })
  const [location] = await platform.storage()
  if (!location) throw new Error('no location')
  return platform.adapter(location)
}

const directory = async (name: string) =>
  (await navigator.storage.getDirectory()).getDirectoryHandle(name, { create: true })

test('the best part store that works is chosen', async () => {
  expect((await openAdapter()).backend).toBe('opfs')
  // From here on the private file system fails, so the choice falls to the blob probe in
  // IndexedDB.
  vi.spyOn(navigator.storage, 'getDirectory').mockRejectedValue(new DOMException('private', 'SecurityError'))
  expect((await openAdapter()).backend).toBe('idb')
  // A full database still counts as one that takes blobs, so the probe's quota error must not push
  // the choice on to the cache.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementationOnce(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  expect((await openAdapter()).backend).toBe('idb')
  // Any other error of the probe means that blobs are refused, and the cache is what remains.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('no blobs', 'DataCloneError')
  })
  expect((await openAdapter()).backend).toBe('cache')
  vi.restoreAllMocks()
})

test('a part that is written from one buffer in many chunks is whole, and one given up holds nothing', async () => {
  const { parts } = await openAdapter()
  // Six chunks of 500,000 bytes cross the page writer's batch of 524,288 five times and leave
  // 378,560 bytes for `end`. The one buffer is refilled each round, so a writer that kept a
  // reference instead of a copy would store the wrong bytes.
  const [film, buffer] = [someBytes(3_000_000), new Uint8Array(500_000)]
  const [kept, dropped] = [await parts.open?.('f', 0), await parts.open?.('f', 1)]
  for (let at = 0; at < film.length; at += buffer.length) {
    buffer.set(film.subarray(at, at + buffer.length))
    await Promise.all([kept?.add(buffer), dropped?.add(buffer)])
  }
  await Promise.all([kept?.end(), dropped?.abort()])
  expect(sha256Hex(await bytesOf((await parts.read('f', 0)) ?? new Blob()))).toBe(sha256Hex(film))
  // Either no part at all or an empty one will do, as `open` has already created the file.
  expect((await parts.read('f', 1))?.size ?? 0).toBe(0)
})

test('what a crash has left beside the parts is taken away', async () => {
  const { parts } = await openAdapter()
  await parts.write('f', 0, new Blob(['film']))
  const place = await (await directory('orvan-offline')).getDirectoryHandle('f')
  // This name continues after '.part', so `tidy` does not take it for a finished part.
  await writeFile(place, '00001.part.left', new Blob(['half']))
  await parts.tidy?.('f')
  const names: string[] = []
  for await (const name of place.keys()) names.push(name)
  expect(names).toEqual(['00000.part'])
})

test('what a newer version has stored is left alone', async () => {
  const onNewer = vi.fn()
  // This adapter's connection stays open, so that it can hear of the newer database further down.
  await openAdapter(onNewer)
  // The spaces show that the version is parsed and not compared as text.
  await writeFile(await directory('orvan-offline'), '.layout', new Blob([' 2 ']))
  await expect(openAdapter()).rejects.toThrow('opfs schema 2 is newer than 1')

  // Asking for version 3 makes the browser notify the connections that are still open, which is
  // how `onNewer` gets its call.
  await openOfflineDb(indexedDB, undefined, offlineMigrations, 3)
  expect(onNewer).toHaveBeenCalledOnce()
  // The layout mark still says 2, yet the database complains first, because it is opened before a
  // part store is chosen.
  await expect(openAdapter()).rejects.toThrow('indexeddb schema ? is newer than 2')
})

test('the first schema is upgraded, and a step that fails leaves it as it was', async () => {
  const old = downloadsTable(await openOfflineDb(indexedDB, undefined, offlineMigrations, 1))
  await old.put({ key: 'p/a' } as DownloadRecord)
  // This record already has a file name and a false flag, which an upgrade that merely overwrote
  // the fields would lose.
  await old.put({ key: 'p/b', file: 'kept', registered: false } as DownloadRecord)
  const run = () => {
    throw new Error('broken step')
  }
  // The failed step must roll back the whole upgrade, or the real one that follows would not start
  // from version 1.
  await expect(openOfflineDb(indexedDB, undefined, [{ to: 2, run }])).rejects.toThrow('broken step')
  expect(await (await openAdapter()).tables.downloads.all()).toEqual([
    { key: 'p/a', serverId: '', location: 'browser', file: 'p/a', registered: true },
    { key: 'p/b', serverId: '', location: 'browser', file: 'kept', registered: false },
  ])
})

test('a picked folder is read and written by paths that stay inside it', async () => {
  const folder = pickedFolder(await directory('picked'))
  await folder.write('a/b.txt', new Blob(['0123456789']))
  // Offset 2 and length 3 of '0123456789' give '234'.
  expect(await (await folder.read('a/b.txt', 2, 3))?.text()).toBe('234')
  expect(await folder.list('.')).toEqual([{ name: 'a', kind: 'directory' }])
  // A directory has no file stat, a path cannot lead through a file, and a missing folder lists as
  // empty; none of them throws.
  expect([await folder.stat('a'), await folder.read('a/b.txt/c'), await folder.list('x/y')]).toEqual([
    undefined,
    undefined,
    [],
  ])
  await folder.remove('x/y')
  // An empty path, a step upwards, an empty step and a single dot are refused on writing, although
  // `list` takes '.' for the folder itself.
  for (const path of ['', '../b', 'a//b', 'a/./b']) {
    await expect(folder.write(path, new Blob([]))).rejects.toThrow(`path outside the folder: ${path}`)
  }
})

test('a shell’s location adopts a checked file, and hands it on in parts of another size', async () => {
  const browser = await openAdapter()
  const disk = new Map<string, Blob>()
  const fs: LocationFiles = {
    // Keeps what lies before the offset and drops what came after it, which is enough for writes
    // that go from front to back.
    writeAt: async (name, offset, bytes) =>
      void disk.set(name, new Blob([disk.get(name)?.slice(0, offset) ?? '', bytes])),
    readAt: async (name, at, length) =>
      at < (disk.get(name)?.size ?? 0) ? disk.get(name)?.slice(at, at + length) : undefined,
    remove: async (name) => void disk.delete(name),
    size: async (name) => disk.get(name)?.size,
    free: async () => ({ free: 1, total: 2 }),
  }
  const shell = createFsAdapter({
    location: { ...browser.location, id: 'card' },
    fs,
    tables: browser.tables,
    partSize: 128,
  })
  const film = someBytes(300)
  const files = pickedFolder(await directory('picked'))
  await files.write('film', new Blob([film]))

  // A digest that does not match must fail the adoption and leave no copy on the disk.
  await expect(shell.adopt?.('p/f', { files, path: 'film' }, '0'.repeat(64))).rejects.toBeInstanceOf(AdoptError)
  expect(disk.size).toBe(0)
  await shell.adopt?.('p/f', { files, path: 'film' }, sha256Hex(film))
  expect([...disk.keys()]).toEqual(['p%2Ff.orvan'])

  // The shell was given the browser's tables, so this store sees the same records as the shell's
  // adapter.
  const store = new OfflineStore({ downloads: browser.tables.downloads, parts: browser.parts })
  await store.create({ profileId: 'p', itemId: 'f', state: 'ready', backend: 'fs', size: 300, sha256: sha256Hex(film) })
  // 300 bytes in parts of 192 make two, of 192 and 108 bytes, whatever size the shell used.
  expect(await shell.move?.('p/f', { ...browser, partSize: 192 })).toMatchObject({ backend: 'opfs', parts: 2 })
  expect(await bytesOf(await store.file('p/f'))).toEqual(film)
  expect(disk.size).toBe(0)
})
