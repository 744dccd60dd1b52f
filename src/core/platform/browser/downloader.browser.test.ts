/*
 * Runs the browser downloader with real workers, locks and the private file system. `setUp` gives
 * the page and the worker different sources: the page's fetch breaks after one part, while the
 * job's address is a blob with the whole film. A transfer that ends as ready was therefore done by
 * a worker, and `digest` shows whether the stored bytes are right. Several tests replace the
 * global `Worker` to follow, script or break it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import type { DownloadProgress } from '../storage/contract.ts'
import { downloadsTable, openOfflineDb } from '../storage/database.ts'
import { sha256Hex } from '../storage/sha256.ts'
import { BROWSER_PART_SIZE, OfflineStore, storeDownloader } from '../storage/store.ts'
import { wipeStorage } from '../storage/testing.ts'
import { browserDownloader } from './downloader.ts'
import { directWriter } from './part-writer.ts'
import { opfsParts } from './parts.ts'

const PART = BROWSER_PART_SIZE
/**
 * Two full parts and a tail of 1000 bytes, so a finished download has three parts.
 */
const FILM = new Uint8Array(2 * PART + 1000)
// Fills the film with varied words, since parts of equal bytes could change places without
// changing the hash. The view needs a length that divides by 4, and products beyond 32 bits wrap.
new Uint32Array(FILM.buffer, 0, FILM.length / 4).forEach((_, at, words) => {
  words[at] = at * 2_654_435_761
})
const sha256 = sha256Hex(FILM)
const key = 'p/film'

afterEach(wipeStorage)

/** A line that breaks a little after the first part. */
function brokenAnswer(): Response {
  // The 5 bytes beyond the first part never become a whole part, so a transfer of this answer
  // pauses with one part.
  const chunks = [FILM.slice(0, PART + 5)]
  const pull = (line: ReadableStreamDefaultController) => {
    const chunk = chunks.shift()
    if (chunk) line.enqueue(chunk)
    else line.error(new TypeError('network error'))
  }
  // Announces the full length, so the end of the line cannot pass for the end of the film.
  return new Response(new ReadableStream({ pull }), { headers: { 'Content-Length': String(FILM.length) } })
}

/** A new download, a page that transfers it, and what a worker can fetch without a server: a blob. */
async function setUp() {
  const parts = await opfsParts()
  if (!parts) throw new Error('no private file system')
  // A spy, so that a test can count how often the page itself has fetched.
  const pageFetch = vi.fn(async () => brokenAnswer())
  const store = new OfflineStore({ downloads: downloadsTable(await openOfflineDb(indexedDB)), parts, fetch: pageFetch })
  await store.create({ profileId: 'p', itemId: 'film', sha256 })
  const job = { key, url: URL.createObjectURL(new Blob([FILM])), requestedAt: 0, wifiOnly: false }
  // The second parameter is anything with a signal, so a test can pass its own AbortController.
  const run = (onProgress = (_: DownloadProgress) => {}, { signal } = new AbortController()) =>
    browserDownloader(store, 'opfs').run(job, signal, onProgress)
  const digest = async () => sha256Hex(new Uint8Array(await (await store.file(key)).arrayBuffer()))
  return { store, parts, pageFetch, job, run, digest }
}

/** Lets a test get hold of the worker that the page has started. */
function followWorkers(): Worker[] {
  // Filled as workers are constructed, so the array is still empty when it is returned and must be
  // read later, for example in a progress callback.
  const started: Worker[] = []
  class Followed extends Worker {
    constructor(...given: ConstructorParameters<typeof Worker>) {
      super(...given)
      started.push(this)
    }
  }
  vi.stubGlobal('Worker', Followed)
  return started
}

test('a worker ends what the page has begun, and no byte passes through the page', async () => {
  const { store, parts, pageFetch, job, run, digest } = await setUp()
  // Transfers in the page first, which stores one part and then meets the broken line.
  const begun = await storeDownloader(store).run(job, new AbortController().signal, () => {})
  expect(begun).toMatchObject({ state: 'paused', reason: 'network', parts: 1 })
  // Left by a worker that has died, of a file that was longer.
  await parts.write(key, 2, new Blob([FILM.slice(0, 5000)]))
  const told: DownloadProgress[] = []
  // The third part has only 1000 bytes, so the 5000 left at index 2 must be cut for the film to
  // have its right hash.
  expect(await run((progress) => told.push(progress))).toMatchObject({ state: 'ready', parts: 3, size: FILM.length })
  // The first report already counts the page's part as stored, which shows that the worker resumed
  // and did not start over.
  expect(told.at(0)?.stored).toBe(PART)
  expect(told.at(-1)?.bytes).toBe(FILM.length)
  // The single page fetch is the one from the first transfer.
  expect([pageFetch.mock.calls.length, await digest()]).toEqual([1, sha256])
})

test('a worker that dies leaves a paused download, which the next one ends', async () => {
  const { store, run, digest } = await setUp()
  const started = followWorkers()
  // Ends the worker at its first progress. It can send no outcome any more, so the page has to
  // notice the death and pause the record itself.
  expect(await run(() => started[0]?.terminate())).toMatchObject({ state: 'paused', reason: 'network' })
  expect((await store.get(key))?.state).toBe('paused')
  // Starts a second worker, which the callback no longer touches.
  expect(await run()).toMatchObject({ state: 'ready' })
  expect(await digest()).toBe(sha256)
})

test('a full device pauses it after the last part that is whole, and it goes on once there is room', async () => {
  const { run, digest } = await setUp()
  const { usage = 0 } = await navigator.storage.estimate()
  const devtools = cdp() as unknown as { send(method: string, params: object): Promise<void> }
  const limit = (quotaSize?: number) =>
    devtools.send('Storage.overrideQuotaForOrigin', { origin: location.origin, quotaSize })
  // The quota includes what is already in use, so usage is added. Room for one and a half parts
  // lets the first one through and fails the second.
  await limit(usage + 1.5 * PART)
  // `finally` calls `limit` without an argument, which lifts the quota again even when the run
  // rejects, so that the next run has room.
  const outcome = await run().finally(limit)
  expect(outcome).toMatchObject({ state: 'paused', reason: 'no_space', parts: 1 })
  expect(await run()).toMatchObject({ state: 'ready' })
  expect(await digest()).toBe(sha256)
})

test('a part that is gone ends, though Chromium never comes back from closing it, and is no full disk', async () => {
  let isGone = false
  const file = {
    // Works as the probe for whether the file still exists: it rejects with `NotFoundError` once
    // the part is gone.
    getFile: async () => isGone && Promise.reject(new DOMException('gone', 'NotFoundError')),
    createSyncAccessHandle: async () => ({
      truncate() {},
      flush() {},
      // Once the part is gone, the count returned is far above the 3 bytes given, so it cannot be
      // taken as the number of bytes written.
      write: (bytes: Uint8Array) => (isGone ? 2 ** 32 - 4 : bytes.length),
      // Never settles once the part is gone, so a writer that waited for it would hang the test.
      close: () => isGone && new Promise(() => {}),
    }),
  } as unknown as FileSystemFileHandle
  const part = await directWriter(file)
  await part.add(new Uint8Array(3))
  isGone = true
  // The error has to be that of the missing file; a short write alone could be mistaken for a lack
  // of room.
  await expect(part.add(new Uint8Array(3))).rejects.toThrow('gone')
  await expect(part.end()).rejects.toThrow('gone')
  // Has to resolve although `close` does not.
  await part.abort()
})

test('a part that the browser does not let go of is not in the way of a new download', async () => {
  const { store, run, digest } = await setUp()
  // A separate worker opens one part file of this key and keeps its sync access handle, which
  // locks the file for others.
  const script = `(async () => {
    let place = await navigator.storage.getDirectory()
    for (const name of ['orvan-offline', '${encodeURIComponent(key)}']) {
      place = await place.getDirectoryHandle(name, { create: true })
    }
    self.held = await (await place.getFileHandle('00001.part', { create: true })).createSyncAccessHandle()
    postMessage('held')
  })()`
  const holder = new Worker(URL.createObjectURL(new Blob([script])))
  // Waits for the message of the holder, as the lock is not certain before it.
  await new Promise((resolve) => {
    holder.onmessage = resolve
  })
  await store.remove(key)
  await store.create({ profileId: 'p', itemId: 'film', sha256 })
  // The holder still has its handle at this point, so the new download has to finish without that
  // file.
  expect(await run()).toMatchObject({ state: 'ready' })
  expect(await digest()).toBe(sha256)
  holder.terminate()
})

test('a disk that did not take even the worker’s last word shows as full all the same', async () => {
  const { store, run } = await setUp()
  // Takes the lock and reports it as a real worker does, then answers the order with `no_space`
  // without writing to the store.
  const script = `navigator.locks.request('life', () => {
    postMessage({ life: 'life' })
    return new Promise(() => {})
  })
  onmessage = () => postMessage({ outcome: { state: 'paused', reason: 'no_space' } })`
  vi.stubGlobal(
    'Worker',
    class extends Worker {
      constructor() {
        super(URL.createObjectURL(new Blob([script])))
      }
    },
  )
  // The stored state stays at `downloading`, so the reason expected below can only come from what
  // the page notes after the outcome.
  await store.update(key, { state: 'downloading' })
  await run()
  expect(await store.get(key)).toMatchObject({ state: 'paused', reason: 'no_space' })
})

test.each([
  ['network', 'network'],
  [undefined, 'user'],
])('an abort for %s reaches the worker, and pauses for %s', async (why, reason) => {
  // The abort comes from the first progress report, when the worker is already transferring, so it
  // has to travel there as a message. An abort without a reason counts as the user's own.
  const { run } = await setUp()
  const transfer = new AbortController()
  expect(await run(() => transfer.abort(why), transfer)).toMatchObject({ state: 'paused', reason })
})

test('where no worker starts, the page transfers by itself', async () => {
  const { run, pageFetch } = await setUp()
  vi.stubGlobal(
    'Worker',
    class extends Worker {
      constructor() {
        // The script cannot be loaded, so this worker never announces that it lives.
        super('/missing.js')
      }
    },
  )
  // The page's own fetch gives the broken answer, hence one part and a pause.
  expect(await run()).toMatchObject({ state: 'paused', parts: 1 })
  expect(pageFetch).toHaveBeenCalledOnce()
})
