/*
 * Parses small SRT, WebVTT and ASS texts with `parseSubtitles` and compares the cues, then asks
 * `activeCues` what shows at given moments. The texts mix line endings, time formats, tags,
 * entities and drawing codes, so most expectations say what is dropped as much as what is kept.
 */
import { expect, test } from 'vitest'
import { activeCues, parseSubtitles } from './cues.ts'

test('SRT: tags go, entities become text, and what has no timing is no cue', () => {
  const text = [
    '\uFEFF2\r\n00:00:05,050 --> 00:00:07,5\r\n<i>Later</i> &amp;lt;\r\n   \r\n',
    '1\r01:02.25 --> 62:03.000 align:start\r<b>Two</b>\r lines\r\r',
    '3\n00:00:08 --> 00:00:09\nNo fractions\n\n',
    '4\n00:00:01,000 --> 00:00:02,000\n<i></i>',
  ].join('\r\n')
  // 62:03.000 is 62 × 60 + 3 = 3723 seconds. Entities are replaced in one pass, so `&amp;lt;` ends
  // as `&lt;` and not as a bracket. The third block has no fractions and thus no timing, and the
  // fourth has no text left once its tags are gone.
  expect(parseSubtitles(text, 'srt')).toEqual([
    { start: 5.05, end: 7.5, lines: ['Later &lt;'] },
    { start: 62.25, end: 3723, lines: ['Two', ' lines'] },
  ])
})

test('codes never stand in the picture as text', () => {
  const srt = [
    '1\n00:01.000 --> 00:02.000\n{\\an8}Above {the rest}\n \nstill the same',
    '2\n00:02.000 --> 00:03.000\n&rlm;&quot;Don&#39;t&#x21;&quot; &copy; &#0;',
  ]
  const styled = String.raw`[Events]
Format: Layer, Start, End, Text
Dialogue: 0,0:00:01.00,0:00:02.00,{\pos(1,2)\p1}m 0 0 l 9 9{\p0}Sign
Dialogue: 0,0:00:01.00,0:00:02.00,{\p2}m 0 0 l 9 9
Dialogue: 0,0:00:03.00,0:00:04.00,{\k20}La {\k30}la
Dialogue: 1,0:00:03.00,0:00:04.00,{\c&HFF&}La la`
  const lines = (text: string, format: string) => parseSubtitles(text, format).map((cue) => cue.lines)
  // Between the two is a line with a blank in it.
  expect(lines(srt.join('\n \n'), 'srt')).toEqual([
    ['Above {the rest}', 'still the same'],
    ['\u200f"Don\'t!" &copy; &#0;'],
  ])
  // `\p1` starts a drawing and `\p0` ends it, which leaves "Sign"; the second dialogue is all
  // drawing and gives no cue. The last two differ only in codes and become one.
  expect(lines(styled, 'ass')).toEqual([['Sign'], ['La la']])
})

test('WebVTT: headers, notes and styles are left out', () => {
  // The note holds an arrow but no times, so it is no cue; the row "id" stands before the timing
  // and is skipped.
  const text = 'WEBVTT\n\nSTYLE\n::cue { color: red }\n\nNOTE no --> cue\n\nid\n00:01.000 --> 00:02.000\nHello'
  expect(parseSubtitles(text, 'vtt')).toEqual([{ start: 1, end: 2, lines: ['Hello'] }])
})

test('ASS is told by its content too; only dialogue of the events counts, its text keeps its commas', () => {
  const text = `[Script Info]
Format: nothing
[events]
Dialogue: 0,0:00:00.00,0:00:01.00,before any format
Format: Layer, Start, End, Text
Comment: 0,0:00:01.00,0:00:02.00,not shown
Dialogue: 0,0:01:00.50,0:01:02.00,{\\i1}Well, yes\\Nor\\hno{\\i0}\\n
Dialogue: 0,0:00:10.00,0:00:12.00,First
[Fonts]
Dialogue: 0,0:00:10.00,0:00:12.00,Not here`
  // The script header outweighs the format 'srt'. A dialogue before any `Format:` row has no
  // columns to be read by and is dropped.
  expect(parseSubtitles(text, 'srt')).toEqual([
    { start: 10, end: 12, lines: ['First'] },
    { start: 60.5, end: 62, lines: ['Well, yes', 'or no'] },
  ])
})

// Searched anew from each bracket, a line like this takes minutes.
test.each([
  ['<', '00:01.000 --> 00:02.000\n<i>a', 'vtt'],
  ['{', '[Events]\nFormat: Start, End, Text\nDialogue: 0:01.00,0:02.00,{\\i1}a', 'ass'],
])('half a million unclosed %s stay text, and take no time', (bracket, before, format) => {
  const unclosed = bracket.repeat(500_000)
  // The last closing bracket belongs to the tag before the "a", so the pattern never sees the long
  // tail.
  expect(parseSubtitles(before + unclosed, format)[0]?.lines).toEqual([`a${unclosed}`])
})

test('a cue shows from its start until just before its end', () => {
  // Ordered by start, as `activeCues` stops at the first cue that begins later.
  const cues = [
    { start: 1, end: 9, lines: ['a'] },
    { start: 2, end: 3, lines: ['b'] },
    { start: 3, end: 3, lines: ['never'] },
    { start: 4, end: 5, lines: ['c'] },
  ]
  const shown = (seconds: number) => activeCues(cues, seconds).flatMap(({ lines }) => lines)
  expect([0.9, 1, 2, 3, 4].map(shown)).toEqual([[], ['a'], ['a', 'b'], ['a'], ['a', 'c']])
})
