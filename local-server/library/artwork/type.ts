import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { Font } from 'opentype.js'
import { n } from './canvas.ts'

/** Titles are drawn as outlines, so that a picture looks the same wherever it is made. */

export type Weight = 100 | 200 | 300 | 400 | 500 | 600 | 700 | 800 | 900

const require = createRequire(import.meta.url)
// Required: loaders do not agree on whether an import of it has a default.
const opentype: typeof import('opentype.js') = require('opentype.js')
const fonts = new Map<string, Font>()
const faces = new Map<string, Font>()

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
function fontFor(letter: string, weight: Weight): Font {
  const key = `${weight}${letter}`
  let face = faces.get(key)
  if (!face) {
    const subset = ['latin', 'latin-ext', 'cyrillic'].find((name) => font(name, weight).charToGlyphIndex(letter) > 0)
    face = font(subset ?? 'latin', weight)
    faces.set(key, face)
  }
  return face
}

export interface TypeStyle {
  weight: Weight
  size: number
  /** Extra space between letters, in parts of the size. */
  tracking?: number
}

interface Placed {
  face: Font
  letter: string
  x: number
}

/** Where each letter of a line stands, and where the line ends. */
function place(text: string, { weight, size, tracking = 0 }: TypeStyle): { letters: Placed[]; width: number } {
  const letters: Placed[] = []
  let x = 0
  for (const letter of text) {
    const face = fontFor(letter, weight)
    const before = letters.at(-1)
    if (before) x += tracking * size
    if (before?.face === face) {
      const kerning = face.getKerningValue(face.charToGlyph(before.letter), face.charToGlyph(letter))
      x += (kerning * size) / face.unitsPerEm
    }
    letters.push({ face, letter, x })
    x += face.getAdvanceWidth(letter, size)
  }
  return { letters, width: x }
}

export const widthOf = (text: string, style: TypeStyle): number => place(text, style).width

/** The outline of one line of text; `x`, `y` is the start of its baseline. */
export function outline(text: string, x: number, y: number, style: TypeStyle): string {
  let d = ''
  for (const at of place(text, style).letters) {
    for (const step of at.face.getPath(at.letter, x + at.x, y, style.size).commands) {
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
