/*
 * Paints a single icon as a whole picture. `thing` looks up the icon's path, chooses its usual
 * place and size, and wraps both in a `stamp` function that paints the icon in a given colour. One
 * look, picked at random, then lays the background and calls the stamp as often as it needs, or
 * uses the bare path as a window. Layers cover each other in the order of the calls, and each look
 * also leaves a colour in `c.ground`.
 */
import * as icons from '@mdi/js'
import { type Canvas, n } from './canvas.ts'
import { darker, lighter, mix } from './colour.ts'
import { desert, forest, mountains, sea } from './nature.ts'
import { city } from './places.ts'

type Names = keyof typeof icons
/** Any icon by its name: `umbrella`, `chessKnight`. */
export type Thing = { [K in Names]: K extends `mdi${infer Name}` ? Uncapitalize<Name> : never }[Names]

/**
 * A function that carries its own defaults: called with a paint alone it uses `x`, `y` and `size`
 * as they stand here, and looks read the same fields to place discs and shadows around the icon.
 */
interface Stamp {
  (paint: string, at?: { x?: number; y?: number; size?: number; turn?: number }): void
  size: number
  x: number
  y: number
}

/**
 * `thing` picks one of these with equal standing in the list. The bare `shape` is for `cut`, which
 * clips with it instead of painting it.
 */
const looks: ((c: Canvas, stamp: Stamp, shape: string) => void)[] = [
  /** Before a disc. */
  function disc(c, stamp) {
    const { deep, mid, glow, light } = c.colours
    c.ground = glow
    c.fill(
      c.linear([
        [0, mix(glow, light, 0.35)],
        [0.7, glow],
      ]),
    )
    c.disc(stamp.x, stamp.y, stamp.size * 0.82, mix(glow, mid, 0.85))
    stamp(deep)
  },
  /** Before the moon. */
  function moon(c, stamp) {
    const { deep, shade, mid, glow, light } = c.colours
    c.ground = mix(deep, shade, 0.6)
    c.fill(
      c.linear([
        [0, deep],
        [1, c.ground],
      ]),
    )
    c.haze(stamp.x, stamp.y, stamp.size * 1.7, mid, 0.9)
    c.disc(
      stamp.x,
      stamp.y,
      stamp.size * 0.8,
      c.linear([
        [0, light],
        [1, glow],
      ]),
    )
    stamp(darker(deep, 0.2))
  },
  /** On a table. */
  function table(c, stamp) {
    const { deep, mid, glow, light } = c.colours
    const { x, y, size } = stamp
    c.ground = mid
    c.fill(
      c.linear([
        [0, light],
        [1, mix(light, glow, 0.6)],
      ]),
    )
    c.rect(0, y + size * 0.4, c.w, c.h, mid)
    c.add(
      `<ellipse cx="${n(x)}" cy="${n(y + size * 0.44)}" rx="${n(size * 0.55)}" ry="${n(size * 0.05)}" fill="${deep}" opacity="0.35"/>`,
    )
    stamp(deep)
  },
  /** With a long shadow. */
  function shadow(c, stamp) {
    const { shade, mid, light } = c.colours
    c.ground = mix(mid, shade, 0.3)
    c.fill(mid)
    // Seventy copies make the shadow, each 0.017 of the size further right and down than the next.
    // At size 100 the furthest lies 119 away and the nearest 1.7, close enough to look like one
    // band. The light icon has to come last to lie on top.
    for (let i = 70; i > 0; i--) {
      const away = i * stamp.size * 0.017
      stamp(mix(mid, shade, 0.55), { x: stamp.x + away, y: stamp.y + away })
    }
    stamp(light)
  },
  /** So close that it leaves the picture. */
  function close(c, stamp) {
    const { deep, shade, mid, glow, light } = c.colours
    const { random, w, h } = c
    const [ground, ink] = random.pick([
      [deep, mid],
      [mid, shade],
      [light, glow],
      [glow, mid],
    ]) as [string, string]
    c.ground = ground
    c.fill(ground)
    const turn = random.whole(-24, 24)
    // The box is longer than the shorter side of the picture, so it cannot fit wherever the centre
    // falls.
    stamp(ink, {
      x: w * random.between(0.42, 0.72),
      y: h * 0.36,
      size: Math.min(w, h) * random.between(1.05, 1.3),
      turn,
    })
  },
  /** Its outline is the window to somewhere else. */
  function cut(c, _stamp, shape) {
    const { deep, light } = c.colours
    const { random, w, h } = c
    const dark = random.chance(0.4)
    const ground = dark ? darker(deep, 0.25) : lighter(light, 0.35)
    const size = Math.min(w, h) * random.between(0.78, 0.9)
    // Centres the 24-unit icon at 38% of the height. With a canvas of 400 by 600 and a size of 320
    // this is `translate(40 68) scale(13.333)`.
    const place = `translate(${n((w - size) / 2)} ${n(h * 0.38 - size / 2)}) scale(${(size / 24).toFixed(3)})`
    c.fill(ground)
    // Two groups, closed together below: the outer one clips, the inner one moves the landscape
    // up, so the window itself stays put. The window ends at 0.83 of the height at the lowest,
    // above the 0.86 to which the canvas's lower edge is moved.
    c.add(`<g clip-path="${c.clip(`<path d="${shape}" transform="${place}"/>`)}">`)
    // The best part of a landscape lies at its horizon.
    c.add(`<g transform="translate(0 ${n(-h * 0.14)})">`)
    random.pick([mountains, sea, desert, forest, city])(c)
    c.add('</g></g>')
    // Set after the landscape, which was given the same canvas, so that this value is the one that
    // stays.
    c.ground = ground
  },
  /** One of many is different. */
  function pattern(c, stamp) {
    const { deep, shade, mid, glow, light } = c.colours
    const { random, w, h } = c
    const [ground, ink, other] = random.pick([
      [deep, shade, glow],
      [light, mix(light, glow, 0.7), mid],
      [mid, mix(mid, shade, 0.6), light],
    ]) as [string, string, string]
    c.ground = ground
    c.fill(ground)
    const step = c.u(random.pick([20, 25]))
    // Rounded, and the cells are then stretched to `w / columns`, so that they fill the width
    // exactly: a width of 1000 with a step of 240 gives 4 columns of 250. Rows keep the step and
    // stay in the upper 70%.
    const columns = Math.round(w / step)
    const rows = Math.floor((h * 0.7) / step)
    // These bounds keep the odd one out of the outer columns and the top row. They need at least
    // three columns and two rows.
    const [oddX, oddY] = [random.whole(1, columns - 2), random.whole(1, rows - 1)]
    for (let i = 0; i < columns; i++) {
      for (let j = 0; j < rows; j++) {
        const odd = i === oddX && j === oddY
        const at = { x: (i + 0.5) * (w / columns), y: (j + 0.7) * step, size: step * 0.66 }
        stamp(odd ? other : ink, { ...at, turn: odd ? -12 : 0 })
      }
    }
  },
  /** On a hill in front of the setting sun. */
  function hill(c, stamp) {
    const { deep, shade, mid, glow, light } = c.colours
    const { random, w, h } = c
    const { size } = stamp
    const [x, y] = [w * random.between(0.4, 0.6), h * 0.56]
    c.fill(
      c.linear([
        [0, shade],
        [0.35, mid],
        [0.62, glow],
      ]),
    )
    c.haze(x, y - size * 0.4, size * 2.4, light, 0.6)
    c.disc(
      x,
      y - size * 0.35,
      size * 0.95,
      c.linear([
        [0, light],
        [1, glow],
      ]),
    )
    const ground = darker(deep, 0.25)
    // The box ends 0.1 of the size below the crest, and the hill, painted afterwards in the same
    // colour, covers that foot. The icon thus grows out of the hill instead of floating above it.
    stamp(ground, { x, y: y - size * 0.3, size: size * 0.8 })
    c.path(
      `M0 ${n(y + c.u(9))}C${n(x - c.u(30))} ${n(y + c.u(3))} ${n(x - c.u(20))} ${n(y)} ${n(x)} ${n(y)}S${n(x + c.u(40))} ${n(y + c.u(5))} ${w} ${n(y + c.u(11))}V${h}H0Z`,
      ground,
    )
    c.ground = ground
  },
]

/** One thing that stands for the story, with little beside it. */
export function thing(c: Canvas, name: Thing): void {
  // biome-ignore lint/performance/noDynamicNamespaceImportAccess: any icon may be asked for, and nothing is bundled
  const shape = icons[`mdi${name[0]?.toUpperCase()}${name.slice(1)}` as Names]
  const [x, y, size] = [c.w / 2, c.h * 0.4, c.u(c.random.between(44, 52))]
  const stamp: Stamp = Object.assign(
    (paint: string, at: Partial<Record<'x' | 'y' | 'size' | 'turn', number>> = {}) => {
      // Keys left out of `at` keep their defaults, but a key passed as `undefined` would overwrite
      // its default.
      const own = { x, y, size, turn: 0, ...at }
      const turn = own.turn ? ` rotate(${own.turn} 12 12)` : ''
      const corner = `translate(${n(own.x - own.size / 2)} ${n(own.y - own.size / 2)})`
      // SVG applies the list from right to left: turn around the middle (12, 12) of the icon,
      // scale, then move. Turning therefore does not shift the centre. A size of 240 at (500, 600)
      // gives `translate(380 480) scale(10.000)`.
      c.path(shape, paint, `transform="${corner} scale(${(own.size / 24).toFixed(3)})${turn}"`)
    },
    { x, y, size },
  )
  c.random.pick(looks)(c, stamp, shape)
}
