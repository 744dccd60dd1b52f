/*
 * Runs the offline store against the browser's real storage, with a scripted server in place of
 * the network. `setUp` creates one download and hands out the store, its part stores and the
 * request headers seen so far; a test then runs transfers, disturbs them, and compares the record,
 * the stored bytes and the headers. Answers are used up in order, one per request, so their order
 * in a test is the order of its transfers. Storage is wiped after each test, which lets them all
 * use the same key.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { deferred } from '../../testing/deferred.ts'
import { writeFile } from '../browser/handles.ts'
import { cacheParts, idbParts, opfsParts } from '../browser/parts.ts'
import { bytesOf } from './bytes.ts'
import type { PartStore } from './contract.ts'
import { downloadsTable, openOfflineDb } from './database.ts'
import { EvictedError, UrlGoneError } from './errors.ts'
import { lockedKeys } from './locks.ts'
import { sha256Hex } from './sha256.ts'
import { OfflineStore, storeDownloader } from './store.ts'
import { type Serving, serveFile, someBytes, wipeStorage } from './testing.ts'

const PART = 256
/**
 * 805 bytes: three full parts and a last one of 37, so a complete download has four parts and
 * resumes at 256, 512 or 768.
 */
const FILM = someBytes(3 * PART + 37)
const sha256 = sha256Hex(FILM)
const url = `${location.origin}/m/film`
const key = 'p/s/film'

afterEach(wipeStorage)

type Answer = Serving | Response

/** A store on the browser's real storage with one new download, and a server that gives these answers in turn. */
async function setUp(answers: Answer[] = [], backend: 'opfs' | 'idb' | 'cache' = 'opfs') {
  const db = await openOfflineDb(indexedDB)
  const stores = { opfs: (await opfsParts()) as PartStore, idb: idbParts(db), cache: cacheParts(), fs: undefined }
  const downloads = downloadsTable(db)
  const asked: Record<string, string>[] = []
  // Makes another store over the same table and the same scripted answers, with a different part
  // store as its default. `partsOf` still finds every backend by name, as a record may lie in one
  // that is not the default.
  const over = (parts: PartStore) =>
    new OfflineStore({
      downloads,
      parts,
      partSize: PART,
      serverId: () => 's',
      partsOf: async (name) => stores[name],
      async fetch(_, init) {
        asked.push(init.headers as Record<string, string>)
        // When the list is used up this is `undefined`, and `serveFile` then answers without
        // special settings, so a further run can complete the film.
        const answer = answers.shift()
        return answer instanceof Response ? answer : serveFile(FILM, init, answer)
      },
    })
  const parts = stores[backend]
  const store = over(parts)
  await store.create({ profileId: 'p', itemId: 'film', sha256 })
  const run = (signal = new AbortController().signal) =>
    storeDownloader(store).run({ key, url, requestedAt: 0, wifiOnly: false }, signal, () => {})
  const stored = async () => bytesOf(await store.file(key))
  // Polls the record, because a transfer that is still running reports its progress there and not
  // to the test.
  const hasParts = (count: number) => expect.poll(async () => (await store.get(key))?.parts).toBe(count)
  return { store, parts, stores, downloads, over, asked, run, stored, hasParts }
}

describe.each(['opfs', 'idb', 'cache'] as const)('in %s', (backend) => {
  // The cut comes after 562 bytes. Only the two whole parts count, so the 50 bytes behind them are
  // fetched again and the second request starts at 512. The digest in `If-Range` ties that range
  // to the same file.
  test('a cut transfer goes on after its last whole part, without reading the stored ones', async () => {
    const { store, run, asked, stored } = await setUp([{ stopAt: 2 * PART + 50 }], backend)
    expect(await run()).toMatchObject({ state: 'paused', reason: 'network', parts: 2, bytesDone: 2 * PART })
    // Set after the first run, so it watches the resumed one only: the saved hash state has to
    // spare it the reading of the first 512 bytes.
    const rehash = vi.spyOn(store, 'rehash')
    expect(await run()).toMatchObject({ state: 'ready', backend, size: FILM.length, contentType: 'video/webm' })
    expect(asked).toEqual([{}, { Range: 'bytes=512-', 'If-Range': `"${sha256}"` }])
    expect(rehash).not.toHaveBeenCalled()
    expect(await stored()).toEqual(FILM)
  })

  test('chunks that share one buffer are stored as they came', async () => {
    // Chunks of 100, 100 and 605 bytes do not line up with the parts: the first part takes two
    // chunks and 56 bytes of the third, which then has to fill the rest.
    const chunks = [FILM.slice(0, 100), FILM.slice(100, 200), FILM.slice(200)]
    const pull = (line: ReadableByteStreamController) => {
      const chunk = chunks.shift()
      if (chunk) line.enqueue(chunk)
      if (chunks.length === 0) line.close()
    }
    const { run, stored } = await setUp([new Response(new ReadableStream({ type: 'bytes', pull }))], backend)
    await run()
    expect(await stored()).toEqual(FILM)
  })

  test('removing takes every part, and none of a file with a longer name', async () => {
    const { store, parts, run } = await setUp([], backend)
    await run()
    // This name begins with the whole key, so a removal that matched by prefix alone would take it
    // too.
    await parts.write(`${key}2`, 0, new Blob(['other']))
    await store.remove(key)
    expect([await store.get(key), await parts.read(key, 0), await parts.read(key, 3)]).toEqual([
      undefined,
      undefined,
      undefined,
    ])
    expect((await parts.read(`${key}2`, 0))?.size).toBe(5)
  })
})

// Each row is the second answer, given when two parts are stored. A wrong page or a 503 says
// nothing about the file, so the parts stay; a 416, a range that starts elsewhere or another total
// length drops them. A whole file in place of the range still ends ready, while damaged bytes show
// only in the digest and fail the download. A body that ends early keeps its 5 bytes as a short
// third part: 512 + 5 = 517.
test.each<[string, Answer, object]>([
  [
    'a portal’s page',
    new Response('<html>', { headers: { 'Content-Type': 'text/html' } }),
    { reason: 'network', parts: 2 },
  ],
  ['a failing server', new Response('', { status: 503 }), { reason: 'network', parts: 2 }],
  ['a range beyond the file', new Response('', { status: 416 }), { reason: 'network', parts: 0, bytesDone: 0 }],
  ['another range', { headers: { 'Content-Range': 'bytes 7-804/805' } }, { reason: 'network', parts: 0 }],
  ['a file of another length', { headers: { 'Content-Range': 'bytes 512-899/900' } }, { reason: 'network', parts: 0 }],
  ['the whole file', { whole: true }, { state: 'ready', parts: 4 }],
  [
    'damaged bytes',
    serveFile(someBytes(FILM.length, 2), { headers: { Range: 'bytes=512-' } }, { headers: { ETag: `W/"${sha256}"` } }),
    { state: 'failed', reason: 'integrity', parts: 0, bytesDone: 0 },
  ],
  [
    'a body that ends early',
    new Response(FILM.slice(512, 517), { status: 206, headers: { 'Content-Range': 'bytes 512-804/805' } }),
    { reason: 'network', parts: 3, bytesDone: 517 },
  ],
])(
  'a resumed transfer that meets %s says so, and the next one ends with the right bytes',
  async (_, answer, outcome) => {
    const { run, stored } = await setUp([{ stopAt: 2 * PART }, answer])
    await run()
    expect(await run()).toMatchObject(outcome)
    // No scripted answer is left, so this run shows that the state after the second one can be
    // recovered from, whether parts were kept or dropped.
    await run()
    expect(await stored()).toEqual(FILM)
  },
)

test('a file that has no digest is continued only while its server calls it the same', async () => {
  const headers = { ETag: '"first"' }
  const { store, run, asked } = await setUp([
    { stopAt: 2 * PART, headers },
    { stopAt: 3 * PART, headers },
  ])
  // Without a digest the `ETag` of the first answer has to serve as the validator in `If-Range`.
  await store.update(key, { sha256: '' })
  await run()
  await run()
  expect(asked[1]).toEqual({ Range: 'bytes=512-', 'If-Range': '"first"' })
  // With neither digest nor tag there is nothing to put into `If-Range`, and the range from 768 is
  // asked for alone.
  await store.update(key, { etag: undefined })
  await run()
  expect(asked[2]).toEqual({ Range: 'bytes=768-' })
})

test('room is promised to a download before the server tells its size, but not to one that it could not prepare', async () => {
  const { store, run } = await setUp()
  // `phone` is 4160 kbit/s, which is 520,000 bytes a second and 52,000,000 for 100 seconds.
  await store.update(key, { preset: 'phone', durationS: 100 })
  expect(await store.usage()).toMatchObject({ stored: 0, pending: 52_000_000 })
  // `original` has no entry in the rate table, so the size of the library's own file is used
  // instead of an estimate.
  await store.update(key, { preset: 'original', originalSize: 4_000_000_000 })
  expect(await store.usage()).toMatchObject({ stored: 0, pending: 4_000_000_000 })
  await store.update(key, { state: 'failed', reason: 'gone' })
  expect(await store.usage()).toMatchObject({ stored: 0, pending: 0 })
  // Unlike `gone`, a failed check leaves a download that can be fetched again, so its known size
  // of 805 counts as pending.
  await store.update(key, { reason: 'integrity', size: FILM.length })
  expect(await store.usage()).toMatchObject({ stored: 0, pending: FILM.length })
  await run()
  expect(await store.usage()).toMatchObject({ stored: FILM.length, pending: 0 })
})

test('a deletion that is cut short leaves nothing that looks ready, and is ended by the next page', async () => {
  const { store, parts, downloads, run } = await setUp()
  await run()
  // Fails once, after which the real `remove` works again, as it would for a page opened later.
  vi.spyOn(parts, 'remove').mockRejectedValueOnce(new Error('the page has closed'))
  await expect(store.remove(key)).rejects.toThrow()
  // The record is hidden from `get` at once although its bytes are still there.
  expect([await store.get(key), (await parts.read(key, 0))?.size]).toEqual([undefined, PART])
  // This call also finishes the deletion, so it has to come before the look into the table itself,
  // which would show a record that the store merely hides.
  expect(await store.list()).toEqual([])
  expect([await downloads.get(key), await parts.read(key, 0)]).toEqual([undefined, undefined])
})

test('an expired address is the caller’s to replace', async () => {
  const { store, run } = await setUp([new Response('', { status: 410 })])
  await expect(run()).rejects.toEqual(new UrlGoneError(410))
  // The state stays `downloading`, since the caller is expected to go on with a new address rather
  // than show a failure.
  expect((await store.get(key))?.state).toBe('downloading')
})

test.each([
  ['network', 'network'],
  [undefined, 'user'],
])('an abort for %s pauses for %s', async (why, reason) => {
  // Nobody can resolve this promise, so the body hangs after 265 bytes and only the abort ends the
  // transfer. The 9 bytes past the first part are not counted.
  const { run, hasParts } = await setUp([{ stopAt: PART + 9, until: deferred().promise }])
  const transfer = new AbortController()
  const outcome = run(transfer.signal)
  // Aborting before the first part is recorded would leave `bytesDone` at 0.
  await hasParts(1)
  transfer.abort(why)
  expect(await outcome).toMatchObject({ state: 'paused', reason, bytesDone: PART })
})

test('a line that falls silent is given up', async () => {
  const { run, hasParts } = await setUp([{ stopAt: PART, until: deferred().promise }])
  // Has to come before the run, so that the timer which watches for silence is a fake one that can
  // be moved on by 15 seconds.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const outcome = run()
    await hasParts(1)
    vi.advanceTimersByTime(15_000)
    expect(await outcome).toMatchObject({ state: 'paused', reason: 'network', parts: 1 })
  } finally {
    vi.useRealTimers()
  }
})

test('a transfer clears away what a crash has left of a part', async () => {
  const { run } = await setUp([{ stopAt: PART }])
  await run()
  const top = await (await navigator.storage.getDirectory()).getDirectoryHandle('orvan-offline')
  // The storage was empty before this test, so the first folder is that of the only download.
  const folder = (await top.values().next()).value as FileSystemDirectoryHandle
  await writeFile(folder, '00001.part.left', new Blob(['half']))
  await run()
  const names: string[] = []
  for await (const name of folder.keys()) names.push(name)
  // Sorted because a directory promises no order. The leftover is gone although its name begins
  // like that of a real part.
  expect(names.sort()).toEqual(['00000.part', '00001.part', '00002.part', '00003.part'])
})

test('a record that counts a part which is gone starts anew, not as a file with a hole', async () => {
  const { run, parts, stored, asked } = await setUp([{ stopAt: 2 * PART }])
  await run()
  // Takes the bytes behind the record's back: it still counts two parts, and resuming at 512 would
  // leave a hole. The empty headers below show that no range was asked for.
  await parts.remove(key)
  await run()
  expect(asked[1]).toEqual({})
  expect(await stored()).toEqual(FILM)
})

describe('during a transfer', () => {
  // Stops a transfer with one part recorded and 9 bytes of the next received. `finish` lets the
  // same response deliver the rest and answers with the outcome, so whatever a test does before
  // calling it happens in the middle of the transfer.
  async function halfway(backend?: 'idb') {
    const line = deferred()
    const rest = await setUp([{ stopAt: PART + 9, until: line.promise }], backend)
    const outcome = rest.run()
    await rest.hasParts(1)
    const finish = () => {
      line.resolve()
      return outcome
    }
    return { ...rest, finish }
  }

  test('what others write stays, and a second tab does not fetch the same file', async () => {
    const { store, run, asked, finish } = await halfway()
    await store.update(key, { positionS: 40 })
    expect([...(await lockedKeys())]).toEqual([key])
    // The lock is taken, so this run answers with the record as it stands and sends no request.
    expect((await run()).state).toBe('downloading')
    expect(await finish()).toMatchObject({ state: 'ready', positionS: 40 })
    expect(asked).toHaveLength(1)
  })

  test('a pause in another tab stops it', async () => {
    const { store, finish } = await halfway()
    await store.update(key, { state: 'paused', reason: 'user' })
    // The second part was under way and is still counted; the transfer stops after it instead of
    // overwriting the pause.
    expect(await finish()).toMatchObject({ state: 'paused', reason: 'user', parts: 2 })
  })

  test('a deletion in another tab leaves neither record nor bytes', async () => {
    const { store, parts, finish } = await halfway()
    await store.remove(key)
    expect(await parts.read(key, 0)).toBeUndefined()
    await finish()
    // Part 1 arrives after the removal, so it is the one that a careless transfer would leave
    // behind without a record.
    expect([await store.get(key), await parts.read(key, 1)]).toEqual([undefined, undefined])
  })

  test('a download that was deleted and made anew gets none of the old bytes', async () => {
    const line = deferred()
    const { store, run, asked } = await setUp([{ stopAt: 9, until: line.promise }])
    const outcome = run()
    // Nine bytes make no part, so the request itself is the only sign that the transfer has begun.
    await expect.poll(() => asked.length).toBe(1)
    await store.remove(key)
    // The new record has the same key as the old one; `createdAt` tells them apart in the check
    // below.
    await store.create({ profileId: 'p', itemId: 'film', createdAt: 1 })
    line.resolve()
    await outcome
    expect(await store.get(key)).toMatchObject({ state: 'waiting', createdAt: 1, bytesDone: 0 })
  })

  test('a full disk pauses it, even when the record cannot say so', async () => {
    // IndexedDB, because there the parts go through `put`, which the spy below can make fail. Both
    // spies are set after the first part was stored and work once, so the later run succeeds.
    const { store, downloads, finish, run, stored } = await halfway('idb')
    const full = new DOMException('full', 'QuotaExceededError')
    vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementationOnce(() => {
      // `isNoSpace` does not recognise this error; the quota error from the record's update is the
      // one it knows.
      throw new DOMException('Failed to write blobs (IOError)', 'DataError')
    })
    vi.spyOn(downloads, 'update').mockRejectedValueOnce(full)
    await finish()
    expect(await store.list()).toMatchObject([{ state: 'paused', reason: 'no_space', parts: 1 }])
    await run()
    expect(await stored()).toEqual(FILM)
  })
})

test('a download stays playable and deletable when the browser gains a better store', async () => {
  const { run, over, stores } = await setUp([], 'idb')
  await run()
  // The default is now OPFS, but the record names `idb` as its backend, and reading and removing
  // have to follow the record.
  const later = over(stores.opfs)
  expect(await bytesOf(await later.file(key))).toEqual(FILM)
  await later.remove(key)
  expect(await stores.idb.read(key, 0)).toBeUndefined()
})

test('only a part that is not there counts as evicted', async () => {
  const { store, parts, run } = await setUp()
  await run()
  // The file is there but cannot be read for a moment. That error has to reach the caller
  // unchanged and leave the record alone, as the next read shows by returning all 805 bytes.
  vi.spyOn(FileSystemFileHandle.prototype, 'getFile').mockRejectedValueOnce(
    new DOMException('busy', 'NotReadableError'),
  )
  await expect(store.file(key)).rejects.toThrow('busy')
  expect((await store.file(key)).size).toBe(FILM.length)

  await parts.remove(key)
  await expect(store.file(key)).rejects.toBeInstanceOf(EvictedError)
  expect(await store.get(key)).toMatchObject({ state: 'failed', reason: 'evicted', bytesDone: 0 })
})

test('a connection that the browser has closed is opened again, and so is one to a database that was deleted', async () => {
  const db = await openOfflineDb(indexedDB)
  const store = new OfflineStore({ downloads: downloadsTable(db), parts: idbParts(db) })
  await store.create({ profileId: 'p', itemId: 'film' })
  db.close()
  // Browsers send this event only when they close a connection themselves, not after `close()`, so
  // the test sends it by hand.
  db.dispatchEvent(new Event('close'))
  expect(await store.list()).toHaveLength(1)
  await store.remove('p/film')
  expect(await store.list()).toEqual([])

  // Deletes the database while the store still holds a connection from before; the next call has
  // to open a new one.
  await wipeStorage()
  await store.create({ profileId: 'p', itemId: 'film' })
  expect(await store.list()).toHaveLength(1)
})

test('records from before there was a server or a profile get their ids, and keep their bytes', async () => {
  const { store } = await setUp()
  // With both ids empty the key is `/old`, and the parts get that name too.
  await store.create({ profileId: '', itemId: 'old', serverId: '' })
  // The film already has both ids and is not counted. The second profile finds nothing left to
  // adopt, hence the 0.
  expect([await store.adoptServer('s'), await store.adoptProfile('p'), await store.adoptProfile('q')]).toEqual([
    1, 1, 0,
  ])
  // Only the key changes; `file` stays `/old`, so the stored parts are found without being moved.
  expect(await store.list()).toMatchObject([{ key }, { key: 'p/s/old', serverId: 's', profileId: 'p', file: '/old' }])
})
