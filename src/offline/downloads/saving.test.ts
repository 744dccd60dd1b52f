/*
 * Checks the path of a download out of the application: its name, the saving and the report at the
 * end. The pickers, the plain download and the pause are passed in as fakes, so no dialog opens
 * and no time is spent waiting.
 */
import { expect, test, vi } from 'vitest'
import { albumSets } from '../albums.ts'
import type { ExportedItem } from '../export.ts'
import { downloadRecord } from '../testing.ts'
import { albumFileNames, exportFileName } from './names.ts'
import { exportReport, importReport } from './reports.ts'
import { saveFile, saveFiles } from './save.ts'

/**
 * Browsers reject with an `AbortError` when the user closes a picker, and the code tells that from
 * a real failure by the name.
 */
const cancelled = () => Promise.reject(new DOMException('closed', 'AbortError'))
/**
 * The file called `gone` fails when it is read. The others hold their own name, and the mocks show
 * whether a file was read at all.
 */
const files = (...names: string[]) =>
  names.map((name) => ({
    name,
    content: vi.fn(async () => (name === 'gone' ? Promise.reject(new Error('not stored')) : new Blob([name]))),
  }))

// Each pair is a disc and a track number, and the tracks are titled a, b, c, d in the order given.
// In the doubled case b and c both have 1, so the title decides between them; 1, 1, 3 does not
// rise, so all three are numbered anew.
test.each<[string, [disc?: number, track?: number][], string]>([
  [
    'their own numbers',
    [
      [1, 10],
      [1, 1],
      [1, 2],
    ],
    '01 - b, 02 - c, 10 - a',
  ],
  [
    'three digits',
    [
      [1, 120],
      [1, 3],
    ],
    '003 - b, 120 - a',
  ],
  [
    'new numbers when one is doubled',
    [
      [1, 3],
      [1, 1],
      [1, 1],
    ],
    '01 - b, 02 - c, 03 - a',
  ],
  ['new numbers when one is missing', [[], [1, 7]], '01 - b, 02 - a'],
  [
    'disc after disc',
    [
      [1, 1],
      [2, 1],
      [1, 2],
      [2, 2],
    ],
    '01 - a, 02 - c, 03 - b, 04 - d',
  ],
])('tracks are saved with %s', (_, numbers, names) => {
  const tracks = numbers.map(([discNumber, trackNumber], n) =>
    downloadRecord({ title: 'abcd'[n], discNumber, trackNumber, contentType: 'audio/mpeg' }),
  )
  expect(albumFileNames(tracks).map(({ name }) => name)).toEqual(names.split(', ').map((name) => `${name}.mp3`))
})

test('an episode is saved under both its lines, and a track of no known album joins no set', () => {
  const episode = downloadRecord({ title: 'Who?', subtitle: 'AC/DC', contentType: 'video/x-matroska' })
  expect(exportFileName(episode)).toBe('Who - AC DC.mkv')
  const track = (id: string) => downloadRecord({ kind: 'track', album: { id, name: id } })
  // Given newest first, the sets come out oldest first. The empty album id counts as none.
  const sets = albumSets([track('new'), track(''), track('old'), track('old')])
  expect(sets.map(({ id, tracks }) => `${id} ${tracks.length}`)).toEqual(['old 2', 'new 1'])
})

test('plain downloads go one by one, and stop at the first file that fails', async () => {
  const steps: unknown[] = []
  const list = files('a', 'b', 'gone', 'd')
  // Without `pickFolder` the files go out as plain downloads. Names and pauses land in one list,
  // so their order is checked too.
  const saving = saveFiles(list, { download: (_, name) => steps.push(name) }, async (ms) => void steps.push(ms))
  await expect(saving).rejects.toMatchObject({ name: 'SetExportError', file: 'gone' })
  expect(steps).toEqual(['a', 400, 'b', 400])
  // The failure at `gone` ends the loop, so the file after it is not even read.
  expect(list[3]?.content).not.toHaveBeenCalled()
})

test('a closed picker saves nothing, and a failed write is not kept', async () => {
  const download = vi.fn()
  expect(await saveFile(new Blob(), 'a', { pickFile: cancelled, download })).toBe('cancelled')
  expect(await saveFiles(files('a'), { pickFolder: cancelled, download })).toEqual({ saved: 0, cancelled: true })

  const stream = { write: () => Promise.reject(new Error('full')), close: vi.fn(), abort: vi.fn(async () => {}) }
  const pickFile = async () => ({ createWritable: async () => stream }) as never
  await expect(saveFile(new Blob(), 'a', { pickFile, download })).rejects.toThrow('full')
  // The failed write must abort the stream: closing it would put the unfinished content in place.
  // It must not fall back to a plain download either.
  expect([stream.abort, stream.close, download].map(({ mock }) => mock.calls.length)).toEqual([1, 0, 0])
})

// The columns are the statuses, whether the export stopped early, the expected `ok` and the
// sentences in short. Running out of space is not ok here because the export stopped, not because
// of the status itself.
test.each<[ExportedItem['status'][], boolean, boolean, string]>([
  [['already', 'already', 'not_exportable'], false, true, 'Done 0, Already 2'],
  [['written', 'replaced', 'too_large'], false, true, 'Done 2, TooLarge 1'],
  [['written', 'no_space', 'skipped'], true, false, 'Done 1, NoSpace 1'],
  [['integrity', 'failed'], false, false, 'Done 0, Failed 2'],
])('an export of %j is reported', (statuses, stopped, ok, text) => {
  const report = exportReport({ items: statuses.map((status) => ({ key: '', status })), stopped })
  const said = report.sentences.map(({ key, params }) => `${key.replace('offline.export.folder', '')} ${params?.n}`)
  expect([report.ok, said.join(', ')]).toEqual([ok, text])
})

test('an import that skipped something is not reported as ok', () => {
  const { ok, sentences } = importReport({ imported: 2, already: 0, skipped: 1, failed: 0 })
  expect([ok, sentences.map(({ key }) => key)]).toEqual([false, ['offline.import.done', 'offline.import.skipped']])
})
