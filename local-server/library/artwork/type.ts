import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { Font, Glyph } from 'opentype.js'
import { n } from './canvas.ts'

/** Titles are drawn as outlines, so that a picture looks the same wherever it is made. */

export type Weight = 100 | 200 | 300 | 400 | 500 | 600 | 700 | 800 | 900

const require = createRequire(import.meta.url)
// Required: loaders do not agree on whether an import of it has a default.
const opentype: typeof import('opentype.js') = require('opentype.js')
const fonts = new Map<string, Font>()
const letters = new Map<string, Letter>()

interface Letter {
  face: Font
  glyph: Glyph
}

function font(subset: string, weight: Weight): Font {
  const name = `@fontsource/onest/files/onest-${subset}-${weight}-normal.woff`
  let found = fonts.get(name)
  if (!found) {
    const { buffer, byteOffset, byteLength } = readFileSync(require.resolve(name))
    found = opentype.parse(buffer.slice(byteOffset, byteOffset + byteLength))
    fonts.set(name, found)
  }
  return found
}

/** The font files are cut by alphabet: each letter comes from the first that has it. */
function letterOf(letter: string, weight: Weight): Letter {
  const key = `${weight}${letter}`
  let found = letters.get(key)
  if (!found) {
    const subset = ['latin', 'latin-ext', 'cyrillic'].find((name) => font(name, weight).charToGlyphIndex(letter) > 0)
    const face = font(subset ?? 'latin', weight)
    found = { face, glyph: face.charToGlyph(letter) }
    letters.set(key, found)
  }
  return found
}

export interface TypeStyle {
  weight: Weight
  size: number
  /** Extra space between letters, in parts of the size. */
  tracking?: number
}

/** Where each letter of a line stands, and where the line ends. */
function place(text: string, { weight, size, tracking = 0 }: TypeStyle): { line: [Glyph, number][]; width: number } {
  const line: [Glyph, number][] = []
  let x = 0
  let before: Letter | undefined
  for (const character of text) {
    const letter = letterOf(character, weight)
    const { face, glyph } = letter
    const scale = size / face.unitsPerEm
    if (before) x += tracking * size
    if (before?.face === face) x += face.getKerningValue(before.glyph, glyph) * scale
    line.push([glyph, x])
    x += (glyph.advanceWidth ?? 0) * scale
    before = letter
  }
  return { line, width: x }
}

export const widthOf = (text: string, style: TypeStyle): number => place(text, style).width

/** The outline of one line of text; `x`, `y` is the start of its baseline. */
export function outline(text: string, x: number, y: number, style: TypeStyle): string {
  let d = ''
  for (const [glyph, at] of place(text, style).line) {
    for (const step of glyph.getPath(x + at, y, style.size).commands) {
      if (step.type === 'Z') d += 'Z'
      else if (step.type === 'Q') d += `Q${n(step.x1)} ${n(step.y1)} ${n(step.x)} ${n(step.y)}`
      else if (step.type === 'C')
        d += `C${n(step.x1)} ${n(step.y1)} ${n(step.x2)} ${n(step.y2)} ${n(step.x)} ${n(step.y)}`
      else d += `${step.type}${n(step.x)} ${n(step.y)}`
    }
  }
  return d
}

/** Breaks a title into at most `most` lines of similar width. */
export function breakLines(text: string, most: number): string[] {
  const words = text.split(' ')
  const count = Math.min(most, words.length)
  let best: string[] = [text]
  let bestWidth = Number.POSITIVE_INFINITY
  const widest = (lines: string[]) => Math.max(...lines.map((line) => line.length))
  const split = (rest: string[], left: number, lines: string[]): void => {
    if (left === 1) {
      const all = [...lines, rest.join(' ')]
      if (widest(all) < bestWidth) [best, bestWidth] = [all, widest(all)]
      return
    }
    for (let take = 1; take <= rest.length - left + 1; take++) {
      split(rest.slice(take), left - 1, [...lines, rest.slice(0, take).join(' ')])
    }
  }
  split(words, count, [])
  return best
}
