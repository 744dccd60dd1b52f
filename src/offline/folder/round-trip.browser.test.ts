/*
 * Exports made-up films into a directory of the browser's own file system, imports them again and
 * compares the two ends. `setUp` ties one store, one adapter and one picked folder together, and
 * its `write` and `take` work on these, so each call in a test meets what the earlier ones left
 * behind. Film bytes come from `someBytes` with a seed: the same seed stands for the same film,
 * another seed for a changed film of equal size.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { pickedFolder } from '#core/platform/browser/folder.ts'
import { browserPlatform } from '#core/platform/browser/platform.ts'
import { bytesOf } from '#core/platform/storage/bytes.ts'
import type { PickedFolder, StorageLocation } from '#core/platform/storage/contract.ts'
import { AdoptError, NotAnExportError } from '#core/platform/storage/errors.ts'
import { holdFile } from '#core/platform/storage/locks.ts'
import { sha256Hex } from '#core/platform/storage/sha256.ts'
import { OfflineStore } from '#core/platform/storage/store.ts'
import { someBytes, wipeStorage } from '#core/platform/storage/testing.ts'
import { type ExportEntry, exportToFolder } from '../export.ts'
import { importItem, type ScannedItem, scanExportFolder } from '../import.ts'
import type { DownloadRecord } from '../records.ts'
import { downloadRecord } from '../testing.ts'

// The directory `disk` and the download keys are the same in each test, so leftovers would turn up
// in the next one.
afterEach(wipeStorage)

/**
 * The line ends are bare `\n`, while the export writes `\r\n`, so the first test converts them
 * before it compares.
 */
const SRT = '1\n00:00:01,000 --> 00:00:02,000\nHello\n'
const FILM_PATH = 'Films/Up/Up.mp4'

/**
 * Size and hash come from the very bytes that `blob` gives. `fields` is spread last and can break
 * that match on purpose: with `{ size: 5000 }` the record claims 5000 while the blob still holds
 * 300 bytes.
 */
function entry(itemId: string, seed: number, fields: Partial<DownloadRecord> = {}): ExportEntry {
  const bytes = someBytes(300, seed)
  const facts = { key: itemId, itemId, kind: 'film', title: 'Up', size: 300, sha256: sha256Hex(bytes) } as const
  return { download: downloadRecord({ ...facts, ...fields }), blob: async () => new Blob([bytes]) }
}

/**
 * The number is also the seed of the film and part of the poster's length, 21 bytes for episode 1
 * and 22 for episode 2, so that the tests can tell whose picture came back.
 */
const episode = (number: number) =>
  entry(`e${number}`, number, {
    kind: 'episode',
    title: `Part ${number}`,
    seriesName: 'Tide',
    season: 1,
    episode: number,
    positionS: 40,
    poster: { type: 'image/jpeg', data: someBytes(20 + number).buffer },
    markers: [{ kind: 'intro', start_s: 1, end_s: 9 }],
    subtitles: [{ index: 3, codec: 'subrip', format: 'srt', forced: false, default: true, text: SRT, language: 'en' }],
  })

async function setUp() {
  const platform = browserPlatform()
  // Parts of 128 bytes make a film of 300 span three of them, 128 + 128 + 44, so that copying has
  // to cross part borders and end on a short part.
  const adapter = { ...(await platform.adapter((await platform.storage())[0] as StorageLocation)), partSize: 128 }
  const store = new OfflineStore({ downloads: adapter.tables.downloads, parts: adapter.parts })
  const whole = pickedFolder(
    await (await navigator.storage.getDirectory()).getDirectoryHandle('disk', { create: true }),
  )
  // As a shell's folder does, it gives only so much at a time.
  const files: PickedFolder = {
    ...whole,
    // A reader that takes one answer for the whole file fails here: 300 bytes need at least six
    // reads.
    read: (path, offset, length = 50) => whole.read(path, offset, Math.min(length, 50)),
  }
  return {
    files,
    store,
    adapter,
    // Reads through `whole`, since `files` would cut any text after 50 bytes.
    text: async (path: string) => (await whole.read(path))?.text(),
    // `more` replaces single methods of the folder for this one export, such as a `stat` that
    // rejects. An item without a path comes out as its bare status, for example `failed`.
    write: async (entries: ExportEntry[], more?: Partial<PickedFolder>) => {
      const options = { files: { ...files, ...more }, server: { id: 's', name: 'home' }, app: 'web/1' }
      return (await exportToFolder(entries, options)).items.map(({ status, path }) => [status, path].join(' ').trim())
    },
    // Scans anew on each call, so it sees the folder as it is now. `at` counts in the scan's
    // order, which is by item name.
    take: async (at = 0) =>
      importItem((await scanExportFolder(files)).items[at] as ScannedItem, { files, store, adapter, profileId: 'q' }),
  }
}

test('a season with SRT subtitles and one shared poster comes back as it left', async () => {
  const { write, take, store, text } = await setUp()
  const paths = [1, 2].map((n) => `Series/Tide/Season 01/Tide - S01E0${n} - Part ${n}`)
  expect(await write([episode(1), episode(2)])).toEqual(paths.map((path) => `written ${path}.mp4`))
  expect(await text(`${paths[0]}.en.srt`)).toBe(SRT.replaceAll('\n', '\r\n'))
  expect(await write([episode(1), episode(2)])).toEqual(paths.map((path) => `already ${path}.mp4`))

  for (const n of [1, 2]) {
    const record = await take(n - 1)
    // `parts` is 300 / 128 rounded up. The subtitle comes back as `vtt` although `srt` went in,
    // because import prefers the WebVTT sidecar to the `.srt` beside the film.
    expect(record).toMatchObject({
      key: `q/s/e${n}`,
      state: 'ready',
      registered: false,
      imported: true,
      parts: 3,
      positionS: 40,
      title: `Part ${n}`,
      subtitle: `Tide, S1·E${n}`,
      markers: [{ kind: 'intro', start_s: 1, end_s: 9 }],
      subtitles: [
        { index: 3, format: 'vtt', language: 'en', text: 'WEBVTT\n\n00:00:01.000 --> 00:00:02.000\nHello\n' },
      ],
    })
    // Both rounds expect 21, the length of episode 1's poster: the season shares one picture, and
    // the 22 bytes of episode 2 do not come back.
    expect(record.poster?.data.byteLength).toBe(21)
    expect(await bytesOf(await store.file(record.key))).toEqual(someBytes(300, n))
  }
})

test('a lost sidecar and another poster are got over, a damaged film is not and leaves the old copy', async () => {
  const { write, take, files, store, adapter } = await setUp()
  const [written = ''] = await write([episode(1)])
  // Without the sidecar the text has to come from the `.srt` beside the film. The four bytes
  // written as the poster no longer fit the recorded 21, so the picture is dropped.
  await files.remove('.orvan/items/s.e1/sub-3.vtt')
  await files.write('Series/Tide/poster.jpg', new Blob(['mine']))
  const first = await take()
  expect([first.subtitles[0]?.text, first.poster]).toEqual([expect.stringContaining('Hello'), undefined])

  // The position of the copy on the device, 99, must win over the 40 in the folder. The second
  // import fills `#1`, and the first file, which bears the plain key, is gone afterwards.
  await store.update(first.key, { positionS: 99 })
  expect(await take()).toMatchObject({ file: 'q/s/e1#1', positionS: 99 })
  expect(await adapter.parts.read('q/s/e1', 0)).toBeUndefined()

  // The size is still 300, so the scan calls the item `ok`, and only the hash taken during the
  // copy can tell the difference.
  await files.write(written.replace('written ', ''), new Blob([someBytes(300, 7)]))
  await expect(take()).rejects.toBeInstanceOf(AdoptError)
  // The failed copy may leave no parts under the next name, and the record must still lead to the
  // film of seed 1.
  expect(await adapter.parts.read('q/s/e1#2', 0)).toBeUndefined()
  expect(await bytesOf(await store.file(first.key))).toEqual(someBytes(300, 1))
})

test('what was deleted while it plays plays on, and its new copies outlive it', async () => {
  const { write, take, store, adapter } = await setUp()
  await write([episode(1)])
  const { key, file } = await take()
  // Stands for an open player. While the file is held, removing the download must not take its
  // parts away.
  const letGo = holdFile(file)
  await store.remove(key)

  // The second copy goes at once, and must leave its place to nobody who would write over the one that plays.
  await take()
  await store.remove(key)
  const { profileId, itemId, serverId } = await take()
  await store.remove(key)
  // `create` picks a file name too, apart from `importItem`, and it must also keep off the name
  // that is held.
  expect((await store.create({ profileId, itemId, serverId })).file).not.toBe(file)
  await store.remove(key)
  await take()
  expect(await adapter.parts.read(file, 0)).toBeDefined()
  letGo()
  // Once nobody holds the file, its parts are gone by the time the list has been read. The one
  // record left is that of the last import.
  expect(await store.list()).toHaveLength(1)
  expect(await adapter.parts.read(file, 0)).toBeUndefined()
  expect(await bytesOf(await store.file(key))).toEqual(someBytes(300, 1))
})

test('a scan tells what is no export, what is missing and what is wrong', async () => {
  const { write, files } = await setUp()
  await expect(scanExportFolder(files)).rejects.toBeInstanceOf(NotAnExportError)
  await write([entry('a', 1)])
  // Five bytes lie where the record says 300, so the item is `missing` with `found: 5` although a
  // file is there.
  await files.write(FILM_PATH, new Blob(['short']))
  // One unreadable record becomes an `invalid` item and does not make the whole scan throw.
  await files.write('.orvan/items/s.b.json', new Blob(['{']))
  expect((await scanExportFolder(files)).items).toMatchObject([
    { name: 's.a', status: 'missing', found: 5 },
    { name: 's.b', status: 'invalid', fault: 'not_json' },
  ])
})

// The second row has exactly the film's 300 bytes, so comparing sizes alone would take the user's
// file for an exported one.
test.each([
  ['another size', 999, 'Films/Up [2]/Up [2].mp4'],
  ['the same size', 300, 'Films/Up [2]/Up [2].mp4'],
])('the user’s own file of %s is not overwritten', async (_, size, path) => {
  const { write, files, text } = await setUp()
  await files.write(FILM_PATH, new Blob(['m'.repeat(size)]))
  expect(await write([entry('a', 1)])).toEqual([`written ${path}`])
  expect(await text(FILM_PATH)).toBe('m'.repeat(size))
})

test('an exported file that the user has replaced stays; one that was cut short is written again', async () => {
  const { write, files, text } = await setUp()
  await write([entry('a', 1)])
  // These are the first 120 bytes of the exported film, so the place still counts as the export's
  // own. `mine` below shares nothing with the film, which therefore moves to `Up [2]`.
  await files.write(FILM_PATH, new Blob([someBytes(120, 1)]))
  expect(await write([entry('a', 1)])).toEqual([`replaced ${FILM_PATH}`])
  await files.write(FILM_PATH, new Blob(['mine']))
  expect(await write([entry('a', 1)])).toEqual(['replaced Films/Up [2]/Up [2].mp4'])
  expect(await text(FILM_PATH)).toBe('mine')
})

test('the user’s subtitles outlast every export, and so does a file that cannot be looked at', async () => {
  const { write, files, text } = await setUp()
  const { subtitles } = episode(1).download
  await files.write('Films/Up/Up.en.srt', new Blob(['mine']))
  await write([entry('a', 1, { subtitles })])
  // Seed 2 makes this another film, so the export has to replace files and cannot answer
  // `already`.
  await write([entry('a', 2, { subtitles })])
  expect(await text('Films/Up/Up.en.srt')).toBe('mine')
  expect(await text('Films/Up/Up.en.orvan.srt')).toContain('Hello')

  await files.write('Films/B/B.mp4', new Blob(['mine']))
  // A file whose `stat` fails must not pass for an absent one, or the export would write over it.
  const stat = (path: string) => (path === 'Films/B/B.mp4' ? Promise.reject(new Error('busy')) : files.stat(path))
  expect(await write([entry('b', 1, { title: 'B' })], { stat })).toEqual(['failed'])
  expect(await text('Films/B/B.mp4')).toBe('mine')
})

test('an old copy goes only once the new one is recorded', async () => {
  const { write, files } = await setUp()
  await write([entry('a', 1)])
  // Another content type leads to another file name, `Up.webm`, so the old and the new film can
  // lie side by side for a while.
  const newer = entry('a', 2, { contentType: 'video/webm' })
  // Lets the film through and fails only the write of the item's record.
  const refusing: PickedFolder['write'] = (path, bytes) =>
    path.endsWith('s.a.json') ? Promise.reject(new Error('unplugged')) : files.write(path, bytes)
  expect(await write([newer], { write: refusing })).toEqual(['failed'])
  // The old record still stands, and `ok` shows that its film is there at the recorded size.
  expect((await scanExportFolder(files)).items[0]?.status).toBe('ok')
  expect(await write([newer])).toEqual(['replaced Films/Up/Up.webm'])
  expect(await files.stat(FILM_PATH)).toBeUndefined()
})

test.each(['Documents/taxes.pdf', 'Films/Other/Other.mp4'])('a forged record does not get %s deleted', async (path) => {
  const { write, files, text } = await setUp()
  // Has the 300 bytes that the record names, so the size gives no sign that this is not the film.
  await files.write('Documents/taxes.pdf', new Blob([someBytes(300)]))
  await write([entry('a', 1), entry('b', 2, { title: 'Other' })])
  const record = JSON.parse((await text('.orvan/items/s.a.json')) ?? '')
  await files.write('.orvan/items/s.a.json', new Blob([JSON.stringify({ ...record, file: { ...record.file, path } })]))
  // Seed 3 forces a replacement, the moment at which the path in the old record would be cleared
  // away.
  expect(await write([entry('a', 3)])).toEqual([expect.stringContaining('replaced')])
  expect(await files.stat(path)).toEqual({ size: 300 })
})

test('each item gets its own true result, and a full folder ends the export', async () => {
  const { write, files } = await setUp()
  // The first question about free space is answered with a million bytes, each later one with 10,
  // so that the folder fills up in the middle of the run.
  const free = vi.fn().mockResolvedValueOnce(1e6).mockResolvedValue(10)
  const entries = [
    entry('album', 1, { kind: 'album' }),
    entry('large', 1, { size: 5000 }),
    entry('damaged', 1, { sha256: '0'.repeat(64) }),
    entry('a', 1),
    entry('b', 1),
  ]
  // The first three faults concern one item each and the run goes on after them. `no_space` ends
  // it, so `b` is `skipped` without a try.
  expect(await write(entries, { free, maxFileSize: 1000 })).toEqual([
    'not_exportable',
    'too_large',
    'integrity',
    'no_space',
    'skipped',
  ])
  // None of the five may leave a media folder or half a film behind.
  expect(await files.list('.')).toEqual([{ name: '.orvan', kind: 'directory' }])
})
