/*
 * Follows a subtitle style from what a profile stores to the lines on the picture: presets fill
 * the gaps, an edit freezes the result, and the layout sorts both subtitles to the top or bottom
 * edge. The layout cases resolve their styles first, so an empty style there means the classic
 * one.
 */
import { describe, expect, test } from 'vitest'
import {
  editSubtitleStyle,
  resolveSubtitleStyle,
  type SubtitleTrackStyle,
  subtitleStyleProps,
} from './subtitle-style.ts'
import { layOutCaptions } from './subtitles/captions.ts'

const classic = resolveSubtitleStyle(undefined).primary

test('a stored style is completed by its preset; the second subtitle starts at the bottom', () => {
  expect(resolveSubtitleStyle(undefined)).toEqual({ primary: classic, secondary: classic })
  // A null counts as not set, so the colour stays the preset's, while the size of 50 wins over 95.
  // The second does not inherit the raised position, or both would claim the same place.
  expect(resolveSubtitleStyle({ preset: 'cinema', secondary: { color: null, size_pct: 50 } })).toMatchObject({
    primary: { font: 'serif', position: 'offset', offset_pct: 4, size_pct: 95 },
    secondary: { font: 'serif', position: 'bottom', offset_pct: 0, size_pct: 50, color: '#f3e9c6' },
  })
  // `constructor` exists on every plain object, so a bare lookup would find something; only the
  // presets' own names count.
  for (const preset of ['custom', 'constructor', 'neon', 7]) {
    expect(resolveSubtitleStyle({ preset }).primary, String(preset)).toEqual(classic)
  }
})

test('an edit keeps everything else as it was drawn', () => {
  const large = resolveSubtitleStyle({ preset: 'large' })
  expect(editSubtitleStyle({ preset: 'large' }, 'secondary', 'size_pct', 80)).toEqual({
    preset: 'custom',
    primary: large.primary,
    secondary: { ...large.secondary, size_pct: 80 },
  })
})

test('a font is a key or a name that cannot leave its quotes', () => {
  const family = (font: string) => subtitleStyleProps({ ...classic, font })['font-family']
  expect(family('monospace')).toMatch(/^ui-monospace, .*monospace$/)
  // Quotes and backslashes are taken out, as either could end or alter the quoted CSS name.
  expect(family('Comic "\\Sans')).toMatch(/^"Comic Sans", system-ui, .*sans-serif$/)
})

describe('where the lines lie', () => {
  const cue = (text: string) => [{ start: 0, end: 1, lines: [text] }]
  const lay = (primary: Partial<SubtitleTrackStyle>, secondary: Partial<SubtitleTrackStyle>, dual = true) => {
    const groups = layOutCaptions(
      { primary: cue('first'), secondary: dual ? cue('second') : [] },
      resolveSubtitleStyle({ primary, secondary }),
      dual,
    )
    // Writes each group as its text and offset, such as `first 4`, in the order of the list.
    const told = (edge: 'top' | 'bottom') => groups[edge].map(({ lines, offsetPct }) => `${lines} ${offsetPct}`)
    return { groups, top: told('top'), bottom: told('bottom') }
  }

  // The last two columns are the top and the bottom edge. At the bottom the line nearest the edge
  // comes last, at the top it comes first. A second subtitle without a place of its own pulls a
  // first one from the top down to offset 0.
  test.each([
    ['one, raised', { position: 'offset', offset_pct: 4 }, {}, false, [], ['first 4']],
    ['one, at the top', { position: 'top', offset_pct: 3 }, {}, false, ['first 3'], []],
    [
      'stacked: the first stays nearest the edge',
      { position: 'offset', offset_pct: 4 },
      {},
      true,
      [],
      ['second 0', 'first 4'],
    ],
    [
      'stacked although the first is at the top',
      { position: 'top', offset_pct: 4 },
      {},
      true,
      [],
      ['second 0', 'first 0'],
    ],
    ['apart', {}, { position: 'top', offset_pct: 2 }, true, ['second 2'], ['first 0']],
    ['both at the top', { position: 'top' }, { position: 'top' }, true, ['first 0', 'second 0'], []],
  ] as const)('%s', (_, primary, secondary, dual, top, bottom) => {
    expect(lay(primary, secondary, dual)).toMatchObject({ top, bottom })
  })

  test('a stacked second subtitle takes the look of the first, not its colour', () => {
    // The second is listed first at the bottom. Its own 80 gives way to the first's 200, hence
    // `2em`.
    const [second] = lay({ size_pct: 200, outline: 'none' }, { color: '#7fe9ff', size_pct: 80 }).groups.bottom
    expect(second?.props).toMatchObject({ 'font-size': '2em', 'text-shadow': 'none', color: '#7fe9ff' })
  })
})
