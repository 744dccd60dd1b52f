/*
 * Paints whole landscapes on a Canvas, one exported function for each scene. A scene works from
 * back to front: sky, lights, distant land, then the foreground, each covering the lower part of
 * what came before. ridge and hills make lists of heights, area closes such a list down to the
 * bottom edge, and the scene fills it with a gradient mixed from the canvas's palette. Random
 * values come from the canvas's own source in call order, so adding or moving a draw changes what
 * the later ones receive.
 */
import { type Canvas, n } from './canvas.ts'
import { darker, lighter, mix } from './colour.ts'

/** The outline of a mountain range: the middle of every stretch is moved up or down, by less each time. */
function ridge({ w, random }: Canvas, base: number, height: number, rough: number): number[] {
  // Starts with a left edge, a peak and a right edge. Each pass turns n points into 2n - 1, so 3
  // grows through 5, 9, 17, 33 and 65 to 129, the first count of at least 96. A rough below 1
  // makes the shifts shrink, and a higher one gives a more jagged line.
  let line = [random.between(-1, 0.4), random.between(0, 1), random.between(-1, 0.4)]
  for (let reach = 0.9; line.length < 96; reach *= rough) {
    line = line.flatMap((y, i) => {
      const next = line[i + 1]
      // The last point has no right neighbour, so it passes through alone and the range keeps its
      // end.
      return next === undefined ? [y] : [y, (y + next) / 2 + random.between(-reach, reach)]
    })
  }
  // Heights are subtracted because y grows downwards in SVG.
  return line.map((y) => base - y * height).map((y) => Math.min(y, base + w))
}

/** A soft line of hills. */
function hills({ random }: Canvas, base: number, height: number): number[] {
  // Three sine waves with random stretch and phase; the faster ones are lower, at 1/2.3 and 1/4.1
  // of the first. Together they stay within about 1.68 times the height around the base. Callers
  // count on the 41 points: snow takes index 20 as the middle and field divides by 40.
  const waves = [1, 2.3, 4.1].map((f) => [f * random.between(0.7, 1.3), random.between(0, 7), 1 / f] as const)
  return Array.from({ length: 41 }, (_, i) =>
    waves.reduce((y, [f, at, size]) => y - Math.sin((i / 40) * f * 4 + at) * size * height, base),
  )
}

/**
 * Spreads the points evenly over the full width and closes the shape through both bottom corners.
 * The line needs at least two points, or the division is by zero.
 */
const area = ({ w, h }: Canvas, line: number[]): string =>
  `M0 ${h}${line.map((y, i) => `L${n((w * i) / (line.length - 1))} ${n(y)}`).join('')}L${w} ${h}Z`

function sky(c: Canvas, horizon: number, night = false): void {
  const { deep, shade, mid, glow, light } = c.colours
  // The gradient spans the whole canvas, so its stops are scaled to the horizon. With a horizon at
  // 0.66 of the height, the day sky reaches glow at 0.528 and light at 0.66. Below that the last
  // colour simply continues until the scene paints over it.
  const at = horizon / c.h
  c.fill(
    c.linear(
      night
        ? [
            [0, darker(deep, 0.3)],
            [at * 0.55, deep],
            [at, mix(shade, mid, 0.4)],
          ]
        : [
            [0, shade],
            [at * 0.4, mid],
            [at * 0.8, glow],
            [at, light],
          ],
    ),
  )
}

function stars(c: Canvas, below: number, count: number): void {
  const { random, w } = c
  for (let i = 0; i < count; i++) {
    const size = c.u(random.chance(0.12) ? 0.42 : 0.2)
    // The power pulls values towards 0, so stars crowd near the top and thin out towards the lower
    // limit.
    c.disc(random() * w, random() ** 1.4 * below, size, c.colours.light, `opacity="${n(random.between(0.3, 1))}"`)
  }
}

function sun(c: Canvas, x: number, y: number, r: number): void {
  const { light, glow } = c.colours
  // The haze reaches five radii and goes down first, so that the disc keeps a crisp edge on top of
  // it.
  c.haze(x, y, r * 5, light, 0.55)
  c.disc(
    x,
    y,
    r,
    c.linear([
      [0, lighter(light, 0.6)],
      [1, mix(light, glow, 0.35)],
    ]),
  )
}

function birds(c: Canvas, x: number, y: number, paint: string): void {
  const { random } = c
  let d = ''
  for (let i = 0; i < random.whole(4, 8); i++) {
    const [bx, by, s] = [
      x + random.between(-14, 14) * c.u(1),
      y + random.between(-7, 7) * c.u(1),
      c.u(random.between(0.8, 1.6)),
    ]
    // Each bird is two curves that meet at the body, with wing tips and bends above it. All of
    // them share one path and so one stroke.
    d += `M${n(bx - s)} ${n(by - s * 0.4)}Q${n(bx - s * 0.3)} ${n(by - s * 0.6)} ${n(bx)} ${n(by)}Q${n(bx + s * 0.3)} ${n(by - s * 0.6)} ${n(bx + s)} ${n(by - s * 0.4)}`
  }
  c.line(d, paint, c.u(0.3), 'stroke-linecap="round"')
}

export function mountains(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, glow, light } = c.colours
  const horizon = h * 0.66
  const night = random.chance(0.35)
  sky(c, horizon, night)
  if (night) stars(c, horizon * 0.8, 70)
  sun(c, w * random.between(0.25, 0.75), horizon - h * random.between(0.14, 0.3), c.u(random.between(5, 13)))
  // Distance fades towards the sky: by day the far range starts from the bright glow, by night
  // from the dark shade.
  const far = night ? mix(shade, glow, 0.25) : mix(glow, shade, 0.35)
  const mist = night ? mix(shade, light, 0.3) : light
  const layers = 5
  for (let i = 0; i < layers; i++) {
    // t runs from 0 for the farthest range to 1 for the nearest. The power of 0.8 darkens the
    // middle ranges a little sooner, as 0.25 becomes about 0.33.
    const t = i / (layers - 1)
    const colour = mix(far, darker(deep, 0.35), t ** 0.8)
    // The nearest range stands at 72% of the way down from the horizon, about 0.905 of the height.
    // Ranges also get lower as they come closer, from 0.17 to 0.10 of the height.
    const base = horizon + (h - horizon) * t * 0.72
    c.path(
      area(c, ridge(c, base, h * (0.17 - t * 0.07), 0.56)),
      c.linear([
        [0, colour],
        [1, mix(colour, mist, 0.55 * (1 - t))],
      ]),
    )
  }
  if (random.chance(0.5)) birds(c, w * random.between(0.3, 0.7), horizon - h * 0.2, deep)
}

/**
 * Draws a tree as one closed outline: from the tip down the left side, around the trunk, and up
 * the right side. The trunk ends slightly below the foot, so the tree is rooted in the ground it
 * stands on.
 */
const conifer = ({ random }: Canvas, x: number, foot: number, height: number): string => {
  const half = height * random.between(0.15, 0.21)
  const tiers = 6
  const side = (sign: number) =>
    Array.from({ length: tiers }, (_, i) => {
      // The left side is walked downwards, t from 1/6 to 1, and the right side upwards, t from 1
      // to 1/6. Both therefore visit the same tier heights.
      const t = sign < 0 ? (i + 1) / tiers : 1 - i / tiers
      const [wide, narrow] = [x + sign * half * t, x + sign * half * t * 0.55]
      const y = foot - height * (1 - t * 0.93)
      // Each tier is a wide tip and a notch at 55% of its width. Walking up the right side needs
      // the notch first, or the outline would cross itself.
      return sign < 0
        ? `L${n(wide)} ${n(y)}L${n(narrow)} ${n(y - height * 0.012)}`
        : `L${n(narrow)} ${n(y - height * 0.012)}L${n(wide)} ${n(y)}`
    }).join('')
  const trunk = height * 0.014
  return `M${n(x)} ${n(foot - height)}${side(-1)}L${n(x - trunk)} ${n(foot + height * 0.03)}L${n(x + trunk)} ${n(foot + height * 0.03)}${side(1)}Z`
}

export function forest(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const night = random.chance(0.5)
  c.fill(
    c.linear(
      night
        ? [
            [0, deep],
            [0.45, shade],
            [0.75, mix(mid, glow, 0.5)],
          ]
        : [
            [0, mix(mid, glow, 0.6)],
            [0.5, mix(glow, light, 0.6)],
            [0.8, light],
          ],
    ),
  )
  if (night) stars(c, h * 0.4, 40)
  sun(c, w * random.between(0.3, 0.7), h * random.between(0.38, 0.47), c.u(random.between(7, 13)))
  const mist = night ? mix(mid, light, 0.35) : light
  // Four rows of trees from far to near: the foot moves from 0.62 to 0.98 of the height, and the
  // tree size from 16 to 62 units.
  for (const t of [0, 0.3, 0.62, 1]) {
    const foot = h * (0.62 + t * 0.36)
    const tall = c.u(16 + t * 46)
    const colour = mix(mix(mist, shade, 0.45), darker(deep, 0.3), t)
    const line = hills(c, foot, c.u(3))
    // Ground and trees go into a single path, so one gradient runs over both and no seam shows
    // between them.
    let trees = area(c, line)
    // Trees begin and end beyond the edges so that crowns are cut off by the frame instead of
    // stopping short of it. The step is a positive share of the tree size, which lets the loop
    // end.
    for (let x = -tall * 0.2; x < w + tall * 0.2; x += tall * random.between(0.13, 0.34)) {
      // Finds the hill point nearest to x. As x can lie outside the picture, the index is held
      // within the line; otherwise the height would be undefined.
      const y = line[Math.min(line.length - 1, Math.max(0, Math.round((x / w) * (line.length - 1))))] as number
      trees += conifer(c, x, y + c.u(1), tall * random.between(0.55, 1.1))
    }
    c.path(
      trees,
      c.linear([
        [0, colour],
        [0.75, colour],
        [1, mix(colour, mist, 0.5 * (1 - t))],
      ]),
    )
  }
}

export function sea(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const horizon = h * random.between(0.56, 0.64)
  const night = random.chance(0.4)
  sky(c, horizon, night)
  if (night) stars(c, horizon * 0.8, 60)
  const [x, r] = [w * random.between(0.3, 0.7), c.u(random.between(7, 16))]
  const low = random.chance(0.5)
  // A low sun has its centre only 0.35 of a radius above the horizon. The water painted later
  // hides its lower part, so it seems to be setting.
  sun(c, x, low ? horizon - r * 0.35 : horizon - h * 0.22, r)
  if (random.chance(0.6)) {
    const far = ridge(c, horizon + c.u(1), c.u(6), 0.55)
    const [from, to] = random.chance(0.5) ? [0, 0.42] : [0.6, 1]
    // Shapes the ridge into a headland by multiplying its height with half a sine wave: nothing at
    // from and to, full height halfway, at 0.21 for the range 0 to 0.42. The last factor is needed
    // because the sine turns positive again farther along and would raise a second piece of land.
    const range = far.map((y, i) => {
      const t = i / (far.length - 1)
      return (
        horizon -
        Math.max(0, horizon - y) *
          Math.max(0, Math.sin(((t - from) / (to - from)) * Math.PI)) *
          (t > from && t < to ? 1 : 0)
      )
    })
    // The shape reaches down to the bottom edge, so it has to come before the water, which covers
    // all below the horizon.
    c.path(area(c, range), mix(night ? shade : glow, deep, 0.4))
  }
  c.rect(
    0,
    horizon,
    w,
    h - horizon,
    c.linear([
      [0, mix(night ? mid : glow, light, night ? 0.1 : 0.25)],
      [0.12, mid],
      [0.5, shade],
      [1, deep],
    ]),
  )
  let [glitter, swell] = ['', '']
  for (let i = 0; i < 64; i++) {
    // The power packs the rows towards the horizon, as seen in perspective: halfway through the
    // loop t is only about 0.31. Reach and thickness grow with t, so waves get larger towards the
    // viewer.
    const t = (i / 64) ** 1.7
    const y = horizon + c.u(0.6) + (h - horizon) * t
    const reach = r * (0.7 + t * 2.6)
    const thick = c.u(0.22 + t * 1.1)
    const gx = x + random.between(-1, 1) * reach * 0.8
    const half = reach * random.between(0.12, 0.5)
    glitter += `M${n(gx - half)} ${n(y)}Q${n(gx)} ${n(y - thick)} ${n(gx + half)} ${n(y)}Q${n(gx)} ${n(y + thick)} ${n(gx - half)} ${n(y)}`
    const sx = random() * w
    const long = c.u(5 + t * 30)
    swell += `M${n(sx - long)} ${n(y)}Q${n(sx)} ${n(y - thick * 1.6)} ${n(sx + long)} ${n(y)}Q${n(sx)} ${n(y + thick * 0.5)} ${n(sx - long)} ${n(y)}`
  }
  c.path(swell, mix(shade, mid, 0.5), 'opacity="0.5"')
  c.path(glitter, light, 'opacity="0.75"')
  // Sail holds two of the four places, so it gets a double share.
  const what = random.pick(['sail', 'sail', 'rock', 'none'])
  if (what === 'sail') {
    const s = c.u(random.between(5, 11))
    // The boat is placed on the other half of the picture from the sun, clear of the glitter's
    // centre.
    const [bx, by] = [w * (x > w / 2 ? random.between(0.16, 0.34) : random.between(0.66, 0.84)), horizon + c.u(4)]
    const hull = `M${n(bx - s * 0.5)} ${n(by)}L${n(bx + s * 0.55)} ${n(by)}L${n(bx + s * 0.34)} ${n(by + s * 0.18)}L${n(bx - s * 0.36)} ${n(by + s * 0.18)}Z`
    c.path(
      `${hull}M${n(bx)} ${n(by - s * 0.06)}L${n(bx)} ${n(by - s * 1.3)}Q${n(bx + s * 0.5)} ${n(by - s * 0.6)} ${n(bx + s * 0.52)} ${n(by - s * 0.06)}Z`,
      darker(deep, 0.2),
    )
    c.path(
      `M${n(bx - s * 0.06)} ${n(by - s * 0.06)}L${n(bx - s * 0.06)} ${n(by - s * 1.1)}Q${n(bx - s * 0.4)} ${n(by - s * 0.5)} ${n(bx - s * 0.42)} ${n(by - s * 0.06)}Z`,
      darker(deep, 0.2),
    )
  } else if (what === 'rock') {
    c.path(area(c, ridge(c, h * 0.97, h * 0.07, 0.6)), darker(deep, 0.4))
  }
}

export function lighthouse(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const horizon = h * 0.72
  sky(c, horizon, true)
  stars(c, horizon * 0.75, 70)
  const left = random.chance(0.5)
  const [x, tall] = [w * (left ? 0.3 : 0.7), c.u(random.between(44, 56))]
  const foot = h * 0.76
  const lamp = foot - tall
  // The beams point away from the side the tower stands on, across the wider part of the picture.
  const sign = left ? 1 : -1
  // Three beams share the lamp as their point, the widest being the faintest. Where they overlap
  // the light adds up, which gives a bright core with soft sides.
  for (const [spread, strength] of [
    [0.2, 0.2],
    [0.1, 0.35],
    [0.04, 0.5],
  ] as const) {
    // The far end lies outside the frame, so no blunt end of the beam is seen.
    const far = w * 1.3 * sign
    c.path(
      `M${n(x)} ${n(lamp)}L${n(x + far)} ${n(lamp - w * (0.16 + spread))}L${n(x + far)} ${n(lamp - w * (0.16 - spread))}Z`,
      c.radial(x, lamp, w * 1.1, [
        [0, light, strength],
        [1, light, 0],
      ]),
    )
  }
  c.rect(
    0,
    horizon,
    w,
    h - horizon,
    c.linear([
      [0, mix(shade, mid, 0.6)],
      [0.3, shade],
      [1, darker(deep, 0.3)],
    ]),
  )
  // Bends a ridge into a headland with its top near the tower: the rock is raised by 0.05 of the
  // height and sinks with the distance from x. At 0.7 of the width away it ends about 0.2 of the
  // height lower, and the minimum stops it at the bottom edge.
  const rock = ridge(c, h * 0.83, c.u(5), 0.6).map((y, i, all) => {
    const away = Math.abs((i / (all.length - 1)) * w - x) / w
    return Math.min(h, y + away ** 1.4 * h * 0.42 - h * 0.05)
  })
  c.path(area(c, rock), darker(deep, 0.35))
  const [top, bottom] = [c.u(2.5), c.u(4.4)]
  const tower = `M${n(x - top)} ${n(lamp + c.u(4))}L${n(x + top)} ${n(lamp + c.u(4))}L${n(x + bottom)} ${n(foot + c.u(6))}L${n(x - bottom)} ${n(foot + c.u(6))}Z`
  // The gradient runs sideways and starts on the side the beams point to, so that side of the
  // tower is the brightest.
  c.path(
    tower,
    c.linear(
      [
        [0, mix(shade, light, 0.75)],
        [0.5, mix(shade, light, 0.35)],
        [1, shade],
      ],
      left ? [1, 0, 0, 0] : [0, 0, 1, 0],
    ),
  )
  // The stripes are plain rectangles as wide as the tower's foot, and the clip trims them to its
  // sloping walls. The group is opened here and closed by a separate add, so marks added in
  // between are clipped too.
  c.add(`<g clip-path="${c.clip(`<path d="${tower}"/>`)}">`)
  for (const at of [0.2, 0.55])
    c.rect(x - bottom, lamp + tall * at, bottom * 2, tall * 0.16, mix(deep, glow, 0.45), 'opacity="0.75"')
  c.add('</g>')
  c.rect(x - top * 1.5, lamp + c.u(3.2), top * 3, c.u(1), darker(deep, 0.2))
  c.rect(x - top * 0.8, lamp - c.u(1.6), top * 1.6, c.u(5), lighter(light, 0.4))
  c.path(
    `M${n(x - top * 1.1)} ${n(lamp - c.u(1.4))}L${n(x)} ${n(lamp - c.u(5))}L${n(x + top * 1.1)} ${n(lamp - c.u(1.4))}Z`,
    darker(deep, 0.2),
  )
  // Comes last so that the glow also lies over the roof and the lantern.
  c.haze(x, lamp + c.u(0.8), c.u(24), light, 0.8)
}

export function desert(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const horizon = h * 0.5
  sky(c, horizon)
  sun(c, w * random.between(0.25, 0.75), h * random.between(0.37, 0.43), c.u(random.between(8, 15)))
  const dunes = 5
  for (let i = 0; i < dunes; i++) {
    const t = i / (dunes - 1)
    // The dunes' base lines go from 0.53 to 0.84 of the height, and their waves get taller on the
    // way.
    const base = horizon + (h - horizon) * (0.06 + t * 0.62)
    const crest = hills(c, base, c.u(4 + t * 9))
    const lit = mix(mix(light, glow, 0.7), mid, t)
    c.path(
      area(c, crest),
      c.linear([
        [0, lit],
        [1, mix(lit, shade, 0.5)],
      ]),
    )
    // The far side of a dune lies in shadow: from its highest point a curve runs down towards the viewer.
    const peak = crest.indexOf(Math.min(...crest))
    // The smallest y is the highest point, and with equal heights the first one is taken.
    const [px, py] = [(w * peak) / (crest.length - 1), crest[peak] as number]
    const sign = random.chance(0.5) ? 1 : -1
    // The list has to begin at the peak whichever way the shadow falls, so the left part is
    // reversed. With the peak at index 10 and the shadow to the right, the last step is k = 30,
    // which lands exactly on the right edge.
    const rest = sign > 0 ? crest.slice(peak) : crest.slice(0, peak + 1).reverse()
    const along = rest.map((y, k) => `L${n(px + (sign * w * k) / (crest.length - 1))} ${n(y)}`).join('')
    // Follows the crest to the edge, goes down to the corner and back along the bottom past the
    // peak's own position, then curves up to the peak. Using the crest's own points keeps the
    // shadow from sticking out above the dune.
    c.path(
      `M${n(px)} ${n(py)}${along}L${n(sign > 0 ? w : 0)} ${h}L${n(px - sign * c.u(22))} ${h}Q${n(px + sign * c.u(26))} ${n(py + c.u(26))} ${n(px)} ${n(py)}Z`,
      c.linear([
        [0, mix(shade, mid, 0.35), 0.85],
        [0.7, mix(deep, shade, 0.5 + t * 0.2), 0.8],
        [1, deep, 0.7],
      ]),
    )
  }
}

export function snow(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const night = random.chance(0.6)
  c.fill(
    c.linear(
      night
        ? [
            [0, deep],
            [0.5, shade],
            [0.72, mid],
          ]
        : [
            [0, mid],
            [0.4, glow],
            [0.7, light],
          ],
    ),
  )
  if (night) stars(c, h * 0.4, 50)
  c.haze(w * 0.5, h * 0.62, c.u(70), night ? glow : light, 0.5)
  c.path(
    area(c, ridge(c, h * 0.66, h * 0.12, 0.55)),
    c.linear([
      [0, mix(glow, night ? shade : mid, 0.45)],
      [1, mix(glow, light, 0.4)],
    ]),
  )
  const hill = hills(c, h * 0.76, c.u(5))
  let wood = ''
  for (let i = 0; i < 34; i++) {
    const at = random.whole(0, hill.length - 1)
    const tall = c.u(random.between(9, 20))
    // Keeps a clearing in the middle for the house: indices 15 to 25 of the 41 are skipped, so
    // fewer than 34 trees may stand.
    if (Math.abs(at / (hill.length - 1) - 0.5) > 0.14)
      wood += conifer(c, (at / (hill.length - 1)) * w, (hill[at] as number) + c.u(2), tall)
  }
  // The trees go down before the hill, which then covers their feet, set two units below its
  // crest.
  c.path(wood, mix(deep, shade, 0.4))
  const ground = night ? mix(glow, light, 0.25) : light
  c.path(
    area(c, hill),
    c.linear([
      [0, ground],
      [1, mix(ground, night ? shade : mid, 0.65)],
    ]),
  )
  const [x, s] = [w * 0.5 + c.u(random.between(-6, 6)), c.u(7)]
  // Index 20 is the middle of the hill. The house may stand up to six units to either side, and
  // the extra 1.5 units sink it into the snow.
  const y = (hill[20] as number) + c.u(1.5)
  c.path(
    `M${n(x - s)} ${n(y)}V${n(y - s * 0.75)}L${n(x)} ${n(y - s * 1.5)}L${n(x + s)} ${n(y - s * 0.75)}V${n(y)}Z`,
    darker(deep, 0.1),
  )
  // The snow on the roof is a bent strip, wider than the walls so that it forms eaves.
  c.path(
    `M${n(x - s * 1.25)} ${n(y - s * 0.62)}L${n(x)} ${n(y - s * 1.62)}L${n(x + s * 1.25)} ${n(y - s * 0.62)}L${n(x)} ${n(y - s * 1.36)}Z`,
    lighter(light, 0.6),
  )
  c.rect(x - s * 0.3, y - s * 0.66, s * 0.6, s * 0.42, '#ffd27a')
  c.haze(x, y - s * 0.45, s * 3.4, '#ffc05e', 0.6)
  for (let i = 0; i < 70; i++) {
    // The cube makes most flakes small: 0.5 becomes 0.125. Larger flakes are also fainter, from
    // 0.85 down to 0.35, so they look near and out of focus.
    const near = random() ** 3
    c.disc(random() * w, random() * h, c.u(0.25 + near * 1.1), '#ffffff', `opacity="${n(0.85 - near * 0.5)}"`)
  }
}

export function field(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const horizon = h * random.between(0.6, 0.68)
  sky(c, horizon)
  sun(c, w * random.between(0.2, 0.8), horizon - h * random.between(0.05, 0.25), c.u(random.between(6, 12)))
  for (let i = 0; i < 4; i++) {
    const [x, y, long] = [random() * w, h * random.between(0.1, 0.4), c.u(random.between(16, 40))]
    c.add(
      `<ellipse cx="${n(x)}" cy="${n(y)}" rx="${n(long)}" ry="${n(c.u(random.between(1, 2.4)))}" fill="${light}" opacity="0.35"/>`,
    )
  }
  c.path(
    area(c, hills(c, horizon, c.u(4))),
    c.linear([
      [0, mix(glow, mid, 0.5)],
      [1, mid],
    ]),
  )
  // Kept in a variable because the tree further down takes its footing from this line.
  const near = hills(c, horizon + h * 0.08, c.u(3.5))
  c.path(
    area(c, near),
    c.linear([
      [0, mix(mid, shade, 0.45)],
      [0.5, shade],
      [1, deep],
    ]),
  )
  const gone = w * random.between(0.35, 0.65)
  let furrows = ''
  // Furrows fan out from one area on the horizon: 1.6 units apart at the top and 13 at the bottom.
  // Each starts as a point and is 3.4 units wide at the lower edge; outer ones run out of the
  // frame.
  for (let i = -14; i <= 14; i++) {
    const foot = gone + i * c.u(13)
    furrows += `M${n(gone + i * c.u(1.6))} ${n(horizon + h * 0.1)}L${n(foot)} ${h}L${n(foot + c.u(3.4))} ${h}Z`
  }
  c.path(
    furrows,
    c.linear([
      [0, glow, 0],
      [0.4, glow, 0.3],
      [1, glow, 0.1],
    ]),
  )
  // Picks one of the hill's 41 points between 15% and 85% of the width, so the tree stands on the
  // line and away from the edges.
  const at = random.whole(6, 34)
  const [x, y, s] = [(w * at) / 40, (near[at] as number) + c.u(1), c.u(random.between(9, 15))]
  const dark = darker(deep, 0.15)
  c.path(
    `M${n(x - s * 0.05)} ${n(y)}L${n(x - s * 0.03)} ${n(y - s)}L${n(x + s * 0.03)} ${n(y - s)}L${n(x + s * 0.06)} ${n(y)}Z`,
    dark,
  )
  // Overlapping discs in the trunk's colour merge into one silhouette with an uneven rim.
  for (let i = 0; i < 11; i++)
    c.disc(x + random.between(-0.5, 0.5) * s, y - s * random.between(0.75, 1.5), s * random.between(0.2, 0.36), dark)
  birds(c, w * random.between(0.3, 0.7), horizon * 0.6, shade)
}

export function deepSea(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  c.fill(
    c.linear([
      [0, mix(glow, light, 0.4)],
      [0.25, mid],
      [0.65, shade],
      [1, darker(deep, 0.25)],
    ]),
  )
  // The rays enter close together, within 0.2 of the width from this point, but land up to 0.9
  // away, so they seem to spread from one light above.
  const from = w * random.between(0.2, 0.8)
  for (let i = 0; i < 9; i++) {
    const [top, foot] = [from + random.between(-0.2, 0.2) * w, from + random.between(-0.9, 0.9) * w]
    const wide = c.u(random.between(2, 7))
    // A ray widens from 0.6 to 4.8 times its measure and fades to nothing at its lower end, which
    // hides the straight cut there.
    c.path(
      `M${n(top - wide * 0.3)} 0H${n(top + wide * 0.3)}L${n(foot + wide * 2.4)} ${n(h * 0.85)}H${n(foot - wide * 2.4)}Z`,
      c.linear([
        [0, light, 0.34],
        [1, light, 0],
      ]),
    )
  }
  for (let school = 0; school < 3; school++) {
    // Position, size and direction are drawn once for a school, so its fish swim the same way. The
    // spread is measured in fish sizes, which keeps small schools tight.
    const [x, y, s] = [w * random(), h * random.between(0.3, 0.75), c.u(random.between(1.2, 3.2))]
    const sign = random.chance(0.5) ? 1 : -1
    let fish = ''
    for (let i = 0; i < 11; i++) {
      const [fx, fy] = [x + random.between(-8, 8) * s, y + random.between(-4, 4) * s]
      // The nose lies one size ahead of the centre and the tail 1.4 behind; the sign mirrors the
      // outline.
      fish += `M${n(fx + sign * s)} ${n(fy)}Q${n(fx)} ${n(fy - s * 0.7)} ${n(fx - sign * s * 0.8)} ${n(fy)}L${n(fx - sign * s * 1.4)} ${n(fy - s * 0.45)}V${n(fy + s * 0.45)}L${n(fx - sign * s * 0.8)} ${n(fy)}Q${n(fx)} ${n(fy + s * 0.7)} ${n(fx + sign * s)} ${n(fy)}Z`
    }
    c.path(fish, deep, 'opacity="0.65"')
  }
  for (let i = 0; i < 26; i++) c.disc(random() * w, random() * h, c.u(random.between(0.3, 1.2)), light, 'opacity="0.3"')
  // The sea floor is painted last, so it covers bubbles and fish that fall behind it.
  c.path(area(c, ridge(c, h * 0.95, h * 0.08, 0.62)), darker(deep, 0.4))
}
