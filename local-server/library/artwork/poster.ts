/*
 * Puts titles and scenes together into finished SVG text for posters, backdrops, logos and album
 * covers. The usual path is to make a canvas from a seeded generator, let draw paint the scene,
 * choose a setting, have fit find the title's size and lines, and have write lay the letters over
 * it as outlines. Scene and layout share one generator in poster and cover, so an extra draw
 * inside a scene can also change where the title stands and how it looks.
 */
import { type Random, randomOf } from '../random.ts'
import { Canvas } from './canvas.ts'
import { darker, lighter, lightness, mix, type Palette } from './colour.ts'
import { calmOf, coloursFor, draw, placeOf, type Scene } from './scenes.ts'
import { breakLines, outline, type TypeStyle, widthOf } from './type.ts'

export interface Poster {
  /** Gives the picture its chance: the same word, the same picture. */
  seed: string
  title: string
  scene: Scene
  /** The small line beside the title. */
  credit?: string
}

interface Setting extends Omit<TypeStyle, 'size'> {
  capitals: boolean
  align: 'left' | 'centre'
  /** Share of the width that the longest line may take, and the largest size. */
  reach: number
  largest: number
  lines: number
}

const settings: Setting[] = [
  { weight: 800, tracking: -0.02, capitals: true, align: 'left', reach: 0.86, largest: 74, lines: 4 },
  { weight: 900, tracking: -0.03, capitals: false, align: 'left', reach: 0.86, largest: 80, lines: 4 },
  { weight: 300, tracking: 0.22, capitals: true, align: 'centre', reach: 0.8, largest: 40, lines: 3 },
  { weight: 600, tracking: 0.1, capitals: true, align: 'centre', reach: 0.82, largest: 46, lines: 3 },
  { weight: 200, tracking: -0.01, capitals: false, align: 'centre', reach: 0.86, largest: 72, lines: 3 },
  { weight: 500, tracking: -0.02, capitals: false, align: 'left', reach: 0.8, largest: 56, lines: 4 },
]

interface Block {
  lines: string[]
  size: number
  leading: number
  height: number
}

/** The largest way to set a title inside a box. */
function fit(title: string, setting: Setting, w: number, h: number): Block {
  const text = setting.capitals ? title.toUpperCase() : title
  const leading = setting.capitals ? 1.02 : 1.06
  let best: Block | undefined
  // A title that goes on and on may take more lines.
  const most = setting.lines + Math.floor(title.length / 40) * 2
  for (let count = 1; count <= most; count++) {
    const lines = breakLines(text, count)
    const widest = Math.max(...lines.map((line) => widthOf(line, { ...setting, size: 100 })))
    const size = Math.min(setting.largest, (100 * w * setting.reach) / widest, h / (lines.length * leading))
    // Another line is accepted only if it makes the letters over 12 percent larger. If one line
    // fits at 68.8 and two would reach 74, the title stays on one, because 68.8 * 1.12 is 77.
    if (!best || size > best.size * 1.12) best = { lines, size, leading, height: size * leading * lines.length }
  }
  return best as Block
}

function write(c: Canvas, block: Block, setting: Setting, top: number, ink: string, edge = c.w * 0.07): void {
  const { size, lines, leading } = block
  const style = { ...setting, size }
  let d = ''
  for (const [i, line] of lines.entries()) {
    const x = setting.align === 'left' ? edge - size * 0.04 : (c.w - widthOf(line, style)) / 2
    // top is the upper edge of the block and outline gets a baseline, hence the 0.8. With size 50,
    // leading 1.02 and top 36, the baselines fall at 76 and 127.
    d += outline(line, x, top + size * (0.8 + i * leading), style)
  }
  c.path(d, ink)
}

function small(c: Canvas, text: string, y: number, setting: Setting, ink: string): void {
  const style: TypeStyle = { weight: 500, size: 11.5, tracking: 0.16 }
  const x = setting.align === 'left' ? c.w * 0.07 : (c.w - widthOf(text, style)) / 2
  c.path(outline(text, x, y, style), ink, 'opacity="0.85"')
}

/** The letters are the window through which the scene is seen. */
function throughLetters(c: Canvas, { title, scene }: Poster): boolean {
  const lines = breakLines(title.toUpperCase(), 5)
  const weight = 900
  const wide = c.w * 0.88
  const sizes = lines.map((line) => (100 * wide) / widthOf(line, { weight, size: 100, tracking: -0.03 }))
  const tall = sizes.reduce((sum, size) => sum + size * 0.8, 0)
  // Refuses before anything is painted or drawn by chance, so poster can go on with the same
  // canvas as if nothing had happened. At 400 by 600 the lines must add up to between 252 and 540
  // in height, and none may be set smaller than 44.
  if (tall > c.h * 0.9 || tall < c.h * 0.42 || Math.min(...sizes) < 44) return false
  let y = (c.h - tall) / 2
  let d = ''
  for (const [i, line] of lines.entries()) {
    const size = sizes[i] as number
    y += size * 0.8
    d += outline(line, (c.w - wide) / 2 - size * 0.05, y - size * 0.045, { weight, size, tracking: -0.03 })
  }
  const { deep, light } = c.colours
  const dark = c.random.chance(0.45)
  c.fill(dark ? darker(deep, 0.3) : lighter(light, 0.3))
  c.add(`<g clip-path="${c.clip(`<path d="${d}"/>`)}">`)
  draw(c, scene)
  c.add('</g>')
  return true
}

const windows: Scene[] = ['mountains', 'forest', 'sea', 'desert', 'city', 'waves', 'cutouts', 'field', 'shapes']

/** Dark on light and light on dark. */
const inkOn = (ground: string, { deep, light }: Palette) =>
  lightness(ground) > 0.64 ? darker(deep, 0.15) : lighter(light, 0.45)

export function poster(it: Poster): string {
  const random = randomOf(it.seed)
  // Choosing the colours has to stay the first use of this generator: backdrop starts a new one
  // from the same seed for its palette, and that is how both get the same colours.
  const c = new Canvas(400, 600, random, coloursFor(it.scene, random))
  const { deep, light } = c.colours
  if (windows.includes(it.scene) && random.chance(0.35) && throughLetters(c, it)) return c.svg()
  draw(c, it.scene)
  const place = random.pick(calmOf(it.scene))
  const setting = random.pick(settings)
  const credit = it.credit?.toUpperCase()
  if (place === 'panel') panel(c, it.title, setting, credit, random)
  else {
    const block = fit(it.title, setting, c.w, 170)
    const ink = c.ground ? inkOn(c.ground, c.colours) : lighter(light, 0.45)
    // A plain ground needs no help; elsewhere the picture darkens towards the title.
    const scrim = c.ground ?? darker(deep, 0.3)
    const strength = c.ground ? 0.5 : 1
    if (place === 'top') {
      c.rect(
        0,
        0,
        c.w,
        300,
        c.linear([
          [0, scrim, 0.62 * strength],
          [0.5, scrim, 0.3 * strength],
          [1, scrim, 0],
        ]),
      )
      write(c, block, setting, 36, ink)
      if (credit) small(c, credit, 36 + block.height + 16, setting, ink)
    } else {
      c.rect(
        0,
        300,
        c.w,
        300,
        c.linear([
          [0, scrim, 0],
          [0.5, scrim, 0.5 * strength],
          [1, scrim, 0.85 * strength],
        ]),
      )
      // The title is placed from its lower end, so more lines grow upwards. With a credit it ends
      // at 544, which leaves room for the small line at 570.
      const foot = credit ? 544 : 566
      write(c, block, setting, foot - block.height, ink)
      if (credit) small(c, credit, 570, setting, ink)
    }
  }
  return c.svg()
}

/** Busy pictures get a plain field for the title. */
function panel(c: Canvas, title: string, setting: Setting, credit: string | undefined, random: Random): void {
  const { deep, light, shade } = c.colours
  const block = fit(title, setting, c.w, 150)
  // The title starts 26 below the panel's top, and the rest of the 74 leaves room for the credit.
  // A title block of 100 with a credit gives 174, so the panel starts at 426 and the title ends at
  // 552.
  const height = Math.max(120, block.height + (credit ? 74 : 52))
  const dark = random.chance(0.5)
  const [ground, ink] = dark ? [darker(deep, 0.1), lighter(light, 0.3)] : [lighter(light, 0.35), mix(deep, shade, 0.2)]
  const top = c.h - height
  c.rect(0, top, c.w, height, ground)
  write(c, block, setting, top + 26, ink)
  if (credit) small(c, credit, c.h - 22, setting, ink)
}

/** The wide picture behind a page, or a still of an episode (`part` 1 and up): no words, the same colours. */
export function backdrop({ seed, scene }: Pick<Poster, 'seed' | 'scene'>, part = 0): string {
  // The colours come from the seed alone, so all parts share them, while the canvas gets a
  // generator of its own for each part and so draws a different picture.
  const c = new Canvas(960, 540, randomOf(`${seed}/${part}`), coloursFor(scene, randomOf(seed)))
  draw(c, placeOf(scene, randomOf(`place of ${seed}`), part))
  return c.svg()
}

/** The title alone, to be laid over a picture. */
export function logo({ seed, title }: Pick<Poster, 'seed' | 'title'>): string {
  const random = randomOf(`logo ${seed}`)
  const setting: Setting = { ...random.pick(settings), align: 'left', reach: 1, largest: 190, lines: 3 }
  const measure = fit(title, setting, 800, 400)
  // The title is measured first because the canvas takes its height from it. The extra 0.16 of the
  // size adds room under the last baseline for letters that reach below it.
  const c = new Canvas(800, Math.ceil(measure.height + measure.size * 0.16), random, coloursFor('sea', random))
  write(c, measure, setting, 0, '#ffffff', 0)
  return c.svg()
}

const coverSettings: Setting[] = [
  { weight: 800, tracking: -0.03, capitals: false, align: 'left', reach: 0.84, largest: 66, lines: 3 },
  { weight: 300, tracking: 0.24, capitals: true, align: 'centre', reach: 0.8, largest: 34, lines: 2 },
  { weight: 500, tracking: -0.01, capitals: false, align: 'left', reach: 0.7, largest: 36, lines: 2 },
  { weight: 900, tracking: -0.03, capitals: true, align: 'left', reach: 0.86, largest: 96, lines: 4 },
]

/** The cover of an album; some do without words. */
export function cover({ seed, title, scene, credit = '' }: Poster): string {
  const random = randomOf(`cover ${seed}`)
  const c = new Canvas(500, 500, random, coloursFor(scene, random))
  draw(c, scene)
  if (random.chance(0.22)) return c.svg()
  const { deep, light } = c.colours
  const setting = random.pick(coverSettings)
  const block = fit(title, setting, c.w, 190)
  // The chance comes first in the condition, so it is spent even for scenes without a calm top,
  // and later draws do not depend on that list.
  const top = random.chance(0.5) && calmOf(scene).includes('top')
  const scrim = darker(deep, 0.3)
  const ink = lighter(light, 0.5)
  c.rect(
    0,
    top ? 0 : 230,
    c.w,
    270,
    c.linear(
      top
        ? [
            [0, scrim, 0.75],
            [1, scrim, 0],
          ]
        : [
            [0, scrim, 0],
            [0.55, scrim, 0.6],
            [1, scrim, 0.88],
          ],
    ),
  )
  write(c, block, setting, top ? 34 : 436 - block.height, ink)
  small(c, credit.toUpperCase(), top ? 58 + block.height : 464, setting, ink)
  return c.svg()
}
