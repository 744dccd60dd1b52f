/*
 * Pins down the pure parts of the folder format: file names, the paths for each kind of title,
 * numbering of clashes, subtitle conversion, and the refusal of bad records and markers. No folder
 * is touched; the functions are called with plain values. The record cases each overlay one change
 * on a single valid record, so a refusal can be traced to that change.
 */
import { expect, test } from 'vitest'
import { extensionFor, safeFileName } from '../file-names.ts'
import type { DownloadRecord } from '../records.ts'
import { downloadRecord } from '../testing.ts'
import { itemFileName } from './format.ts'
import { assignExportPaths, planExportPaths, srtPaths } from './paths.ts'
import { cueTime, toSrt, toVtt } from './subtitles.ts'
import { parseExportMarker, validateExportRecord } from './validate.ts'

test('names suit every file system', () => {
  expect(safeFileName(' ..Who: me?\tYes. ')).toBe('Who me Yes')
  expect(safeFileName('<>|', 'Film')).toBe('Film')
  // The cut must fall between whole characters: each of these takes two UTF-16 units, and half of
  // one would be an invalid name.
  expect(safeFileName('🎬'.repeat(200))).toBe('🎬'.repeat(120))
  // The dot inside the first id is escaped, which leaves the joining dot as the first one in the
  // name.
  expect(itemFileName('a.b', "c/d'é")).toBe('a%2Eb.c%2Fd%27%C3%A9')
  // The last type is also the name of a property that every plain object inherits, so a careless
  // table lookup would find a function instead of falling back to `mp4`.
  const types = ['Video/X-Matroska; codecs=x', 'audio/unheard', 'constructor']
  expect([...types.map((type) => extensionFor(type)), extensionFor('', 'track')]).toEqual(['mkv', 'm4a', 'mp4', 'm4a'])
})

const track = { kind: 'track', title: 'Ebb', artist: 'AC/DC', album: { id: 'x', name: 'Tide' }, year: 1999 } as const

// The number is the count of discs in the album; only above one does a track get a disc folder.
// The slash in the artist's name must not open another folder.
test.each<[Partial<DownloadRecord>, number, string, string]>([
  [
    { kind: 'film', title: 'Sample', year: 2001 },
    1,
    'Films/Sample (2001)/Sample (2001).mp4',
    'Films/Sample (2001)/poster.jpg',
  ],
  [
    { kind: 'episode', title: 'Ebb', season: 1, episode: 3 },
    1,
    'Series/Ebb/Season 01/Series - S01E03 - Ebb.mp4',
    'Series/Ebb/poster.jpg',
  ],
  [
    { ...track, trackNumber: 4, discNumber: 2 },
    2,
    'Music/AC DC/Tide (1999)/Disc 2/04 - Ebb.mp4',
    'Music/AC DC/Tide (1999)/cover.jpg',
  ],
])('a title goes where players look for it (%#)', (fields, discs, file, poster) => {
  expect(planExportPaths(downloadRecord(fields), discs)).toMatchObject({ file, poster })
})

test('titles of one name are numbered, whatever their case, and so are their subtitles', async () => {
  const entry = (key: string, title: string) => ({ key, paths: planExportPaths(downloadRecord({ title })) })
  // 'b' comes first in the list, yet 'a' keeps the plain path because the map already names it as
  // the owner. The keys there are lower case, as `pathKey` makes them.
  const assigned = await assignExportPaths([entry('b', 'UP'), entry('a', 'Up')], new Map([['films/up/up.mp4', 'a']]))
  expect(assigned.get('a')?.file).toBe('Films/Up/Up.mp4')
  expect(assigned.get('b')).toMatchObject({ file: 'Films/UP [2]/UP [2].mp4', poster: 'Films/UP [2]/poster.jpg' })

  // Forced tracks are counted apart from the others, and a language that is no proper tag turns
  // into `und` instead of reaching the path.
  const tracks = [
    ['en', false],
    ['en', false],
    ['en', true],
    ['../x', false],
  ] as const
  expect(
    srtPaths(
      'd',
      'b',
      tracks.map(([language, forced]) => ({ language, forced })),
    ),
  ).toEqual(['en', 'en.2', 'en.forced', 'und'].map((tag) => `d/b.${tag}.srt`))
})

test('subtitles are converted both ways', () => {
  const srt =
    '1\r\n00:00:01,500 --> 01:00:02,000\r\nTom & Ada\r\nagain\r\n\r\n2\r\n01:00:03,000 --> 01:00:04,000\r\nEnd\r\n'
  expect(toVtt(srt)).toMatch(/^WEBVTT\n\n00:00:01\.500 --> 01:00:02\.000\nTom &amp; Ada\nagain\n\n01:.*\nEnd\n$/)
  // The round trip has to restore the cue numbers, the CRLF line ends and the bare ampersand, none
  // of which the VTT text keeps.
  expect(toSrt(toVtt(srt), 'vtt')).toBe(srt)
  // Rounding to milliseconds gives 60,000, which must carry into the minutes and not print as 60
  // seconds.
  expect(cueTime(59.9996, ',')).toBe('00:01:00,000')
})

const sha256 = 'a'.repeat(64)
const file = { path: 'Films/A/A.mp4', size: 1, sha256, content_type: '', preset: '', duration_s: 0 }
const subtitle = { index: 0, forced: false, default: false, format: 'vtt', srt: 'a.srt', sidecar: 's', size: 1, sha256 }
/**
 * Its server and item ids make up the name `s.i.json` that the test passes in; changing either one
 * alone gives 'ids_differ'.
 */
const valid = {
  schema: 1,
  server: { id: 's', name: '' },
  item_id: 'i',
  kind: 'film',
  title: '',
  file,
  subtitles: [subtitle],
}

// The sizes lie just past the limits in kind: 2 ** 25 is 33,554,432 against 16,777,216 for a
// sidecar, and 3,000,000 is over the 2,097,152 for a poster.
test.each<[object | string, string]>([
  ['{', 'not_json'],
  ['[]', 'schema (not an object)'],
  [{ schema: 2 }, 'schema_newer'],
  [{ item_id: 'other' }, 'ids_differ'],
  [{ kind: 'album' }, 'schema (kind)'],
  ...['.orvan/x', 'Films/../../x', '/x', 'C:x', 'a\\b'].map((path): [object, string] => [
    { file: { ...file, path } },
    'path (file)',
  ]),
  [{ file: { ...file, size: -1 } }, 'schema (file)'],
  [{ subtitles: Array(65).fill(subtitle) }, 'schema (subtitles)'],
  [{ subtitles: [{ ...subtitle, sidecar: 'a/b' }] }, 'path (subtitle)'],
  [{ subtitles: [{ ...subtitle, size: 2 ** 25 }] }, 'too_large (sidecar)'],
  [{ markers: { path: '../m', size: 1, sha256 } }, 'path (markers)'],
  [{ poster: { ...file, size: 3e6 } }, 'too_large (poster)'],
  [{ watched: 'yes' }, 'schema (watched)'],
])('a record with %j is refused', (change, fault) => {
  const text = typeof change === 'string' ? change : JSON.stringify({ ...valid, ...change })
  expect(() => validateExportRecord(text, 's.i.json')).toThrow(`export record: ${fault}`)
})

test('only a marker of this format is one, and a newer one says so', () => {
  // The format is judged before the schema: a foreign marker with a higher schema is simply no
  // marker, not a newer one.
  expect(parseExportMarker('{"format":"other","schema":2}')).toBeUndefined()
  expect(() => parseExportMarker('{"format":"orvan-export","schema":2}')).toThrow('schema_newer')
})
