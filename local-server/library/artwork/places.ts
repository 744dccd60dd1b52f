/*
 * Paints scenes onto a Canvas that the caller owns, from back to front, so that later shapes cover
 * earlier ones. A scene takes size, palette and chance from that canvas, covers it with a
 * background, then adds its shapes as SVG path text. road and rails let vanishing paint sky and
 * ground first and build on the x it returns, while person lends one figure to several scenes. The
 * draws come from c.random in sequence, so adding, dropping or moving one changes what follows for
 * the same seed.
 */
import { type Canvas, n } from './canvas.ts'
import { darker, lighter, mix } from './colour.ts'

/** Somebody who stands there in a coat, seen from afar. */
export function person(c: Canvas, x: number, foot: number, tall: number, paint: string, hat = false): void {
  // The outline is written for a body about 100 high, with its feet at 0,0 and y negative upwards.
  // With tall 50, s is 0.5, and the point -12,-44 lands 6 left of x and 22 above foot.
  const s = tall / 100
  // Rewrites only numbers joined by a comma, so an outline must keep to commands with absolute x,y
  // pairs, such as M, L and C. A lone number after H or V would stay unscaled.
  const at = (points: string) =>
    points.replace(/(-?[\d.]+),(-?[\d.]+)/g, (_, px, py) => `${n(x + Number(px) * s)} ${n(foot + Number(py) * s)}`)
  c.path(
    at(
      'M-3,-86C-10,-84 -13,-80 -13.5,-71L-15.5,-45L-12,-44L-11,-58L-13.5,-24L-7.5,-24L-7,0L-1.5,0L-0.6,-24L0.6,-24L1.5,0L7,0L7.5,-24L13.5,-24L11,-58L12,-44L15.5,-45L13.5,-71C13,-80 10,-84 3,-86Z',
    ),
    paint,
  )
  c.disc(x, foot - 92 * s, 6.6 * s, paint)
  if (hat) c.path(at('M-12,-94.5L12,-94.5L11,-96.5L6.6,-97L5.6,-103L-5.6,-103L-6.6,-97L-11,-96.5Z'), paint)
}

export function city(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const ground = h * 0.8
  c.fill(
    c.linear([
      [0, darker(deep, 0.2)],
      [0.4, shade],
      [0.68, mid],
      [0.82, glow],
    ]),
  )
  c.haze(w * random.between(0.2, 0.8), ground, c.u(90), glow, 0.6)
  if (random.chance(0.7)) {
    const [x, y, r] = [w * random.between(0.2, 0.8), h * random.between(0.37, 0.44), c.u(random.between(6, 12))]
    c.haze(x, y, r * 4, light, 0.35)
    c.disc(x, y, r, lighter(light, 0.3), 'opacity="0.92"')
  }
  // Four rows of houses run from far (t = 0) to near (t = 1), each painted over the one before.
  // Heights fall from 0.115 to 0.483 of h in the farthest row to 0.065 to 0.273 in the nearest, so
  // that far roofs can show above near ones.
  for (const t of [0, 0.4, 0.75, 1]) {
    const colour = mix(mix(mid, glow, 0.35), darker(deep, 0.4), t)
    let [houses, windows] = ['', '']
    for (let x = -c.u(4); x < w; ) {
      const wide = c.u(random.between(6, 13) * (0.7 + t * 0.6))
      const tall = h * random.between(0.1, 0.42) * (1.15 - t * 0.5)
      const top = ground - tall + h * 0.06 * t
      houses += `M${n(x)} ${h}V${n(top)}H${n(x + wide)}V${h}Z`
      // One draw settles the roof, so the thresholds must rise: 16 in 100 houses get a mast, 18 a
      // raised block, 8 a pointed roof, and the other 58 stay flat.
      const crown = random()
      if (crown < 0.16)
        houses += `M${n(x + wide * 0.47)} ${n(top)}V${n(top - wide * 0.9)}H${n(x + wide * 0.53)}V${n(top)}Z`
      else if (crown < 0.34)
        houses += `M${n(x + wide * 0.2)} ${n(top)}V${n(top - wide * 0.22)}H${n(x + wide * 0.8)}V${n(top)}Z`
      else if (crown < 0.42)
        houses += `M${n(x)} ${n(top)}L${n(x + wide / 2)} ${n(top - wide * 0.6)}L${n(x + wide)} ${n(top)}Z`
      if (t > 0.2) {
        const step = c.u(1.5 + t * 0.9)
        for (let wy = top + step; wy < ground + h * 0.1 * t; wy += step * 1.5) {
          for (let wx = x + step * 0.6; wx < x + wide - step * 0.8; wx += step) {
            if (random.chance(0.24))
              windows += `M${n(wx)} ${n(wy)}h${n(step * 0.5)}v${n(step * 0.75)}h${n(-step * 0.5)}Z`
          }
        }
      }
      x += wide + (random.chance(0.2) ? c.u(2) : 0)
    }
    c.path(
      houses,
      c.linear([
        [0, colour],
        [1, mix(colour, glow, 0.35 * (1 - t))],
      ]),
    )
    c.path(windows, light, `opacity="${n(0.3 + t * 0.5)}"`)
  }
  c.rect(
    0,
    h * 0.86,
    w,
    h * 0.14,
    c.linear([
      [0, darker(deep, 0.4), 0],
      [1, darker(deep, 0.5)],
    ]),
  )
}

/** A wet street at night, lights out of focus, and somebody under an umbrella. */
export function rain(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const street = h * 0.74
  c.fill(
    c.linear([
      [0, darker(deep, 0.3)],
      [0.5, shade],
      [0.74, mix(shade, mid, 0.7)],
      [0.75, deep],
      [1, darker(deep, 0.4)],
    ]),
  )
  c.haze(w / 2, street, c.u(80), mid, 0.7)
  for (let i = 0; i < 30; i++) {
    const x = random() * w
    const near = random()
    // The power of 1.5 crowds the lights towards the street: a draw of 0.25 becomes 0.125, which
    // is about 0.04 of h up instead of 0.085.
    const [y, r] = [street - random() ** 1.5 * h * 0.34, c.u(1.6 + near * 5.5)]
    const colour = random.pick([glow, light, glow, mid, '#ffd9a0'])
    const see = n(0.16 + random() * 0.3)
    c.disc(x, y, r, colour, `opacity="${see}"`)
    // The reflection lies half as far below the street as its light stands above it, plus c.u(4),
    // and is narrower, taller and half as opaque. It uses the same street as the light, so the two
    // stay paired.
    c.add(
      `<ellipse cx="${n(x)}" cy="${n(street + (street - y) * 0.5 + c.u(4))}" rx="${n(r * 0.8)}" ry="${n(r * 3)}" fill="${colour}" opacity="${n(Number(see) * 0.5)}"/>`,
    )
  }
  const [x, tall] = [w * random.between(0.34, 0.66), c.u(random.between(38, 50))]
  const foot = h * 0.87
  const dark = darker(deep, 0.6)
  c.haze(x, foot - tall * 0.6, tall * 0.9, light, 0.35)
  c.path(
    `M${n(x - tall * 0.13)} ${n(foot)}L${n(x - tall * 0.22)} ${h}H${n(x + tall * 0.22)}L${n(x + tall * 0.13)} ${n(foot)}Z`,
    dark,
    'opacity="0.5"',
  )
  person(c, x, foot, tall, dark)
  const [ux, uy, r] = [x + tall * 0.05, foot - tall * 0.98, tall * 0.42]
  const rib = r / 2
  // Four scallops run along the lower edge from right to left, each one rib wide. For i = 2 the
  // curve ends at ux + rib, for i = -1 at ux - r, where the arc began. Another number of scallops
  // would need another rib, or the edge would miss that point.
  const edge = [2, 1, 0, -1]
    .map((i) => `Q${n(ux + rib * (i - 0.5))} ${n(uy - r * 0.15)} ${n(ux + rib * (i - 1))} ${n(uy)}`)
    .join('')
  c.path(
    `M${n(ux - r)} ${n(uy)}A${n(r)} ${n(r * 0.8)} 0 0 1 ${n(ux + r)} ${n(uy)}${edge}Z`,
    c.linear([
      [0, mix(glow, light, 0.2)],
      [1, mix(glow, deep, 0.45)],
    ]),
  )
  c.line(`M${n(ux)} ${n(uy - r * 0.85)}V${n(uy + tall * 0.46)}`, dark, c.u(0.7))
  let drops = ''
  for (let i = 0; i < 90; i++) {
    const [dx, dy, long] = [random() * w * 1.1, random() * h, c.u(random.between(2, 7))]
    drops += `M${n(dx)} ${n(dy)}l${n(-long * 0.16)} ${n(long)}`
  }
  c.line(drops, light, c.u(0.25), 'opacity="0.35"')
}

/**
 * Paints sky, sun and ground, and returns the sun's x, which the callers use as the point where
 * everything meets. It has to be called first, since its fill would cover anything drawn earlier.
 * The stops are shares of the whole height, hence horizon / h: with h 600 and horizon 360 they
 * fall at 0, 0.3, 0.51 and 0.6.
 */
function vanishing(c: Canvas, horizon: number): number {
  const { w, h, random } = c
  const { shade, mid, glow, light, deep } = c.colours
  c.fill(
    c.linear([
      [0, shade],
      [(horizon / h) * 0.5, mid],
      [(horizon / h) * 0.85, glow],
      [horizon / h, light],
    ]),
  )
  const x = w * random.between(0.42, 0.58)
  const r = c.u(random.between(8, 18))
  c.haze(x, horizon, r * 4, light, 0.7)
  c.disc(
    x,
    horizon - r * 0.2,
    r,
    c.linear([
      [0, lighter(light, 0.7)],
      [1, mix(light, glow, 0.5)],
    ]),
  )
  c.rect(
    0,
    horizon,
    w,
    h - horizon,
    c.linear([
      [0, mix(mid, glow, 0.4)],
      [0.25, mix(shade, mid, 0.5)],
      [1, darker(deep, 0.2)],
    ]),
  )
  return x
}

/** Poles along the way, smaller and closer together the further they are. */
function poles(c: Canvas, x: number, horizon: number, side: number): void {
  const { deep } = c.colours
  const tops: [number, number][] = []
  let d = ''
  // t is nearness: 1.15, 0.713, 0.442 and so on, eight poles before it drops to 0.03 or less.
  // Distance from x, height and thickness all shrink by the same factor, which makes the row run
  // to the vanishing point; a size without t would break the perspective.
  for (let t = 1.15; t > 0.03; t *= 0.62) {
    const px = x + side * c.u(64) * t
    const [foot, top] = [horizon + (c.h - horizon) * t * 0.55, horizon - c.u(62) * t]
    const [thick, arm] = [c.u(1.1) * t, c.u(6) * t]
    d += `M${n(px - thick)} ${n(foot)}V${n(top)}h${n(thick * 2)}V${n(foot)}ZM${n(px - arm)} ${n(top + arm * 0.5)}h${n(arm * 2)}v${n(thick * 1.3)}h${n(-arm * 2)}Z`
    tops.push([px, top + arm * 0.5])
  }
  c.path(d, darker(deep, 0.1))
  // The first pole only starts the wire, and each later one adds a curve from the arm before it.
  // The control point is lowered by 2.5 units for the first span, then by 1.67, so farther spans
  // hang less.
  const wire = tops.map(([px, py], i) => {
    const before = tops[i - 1]
    return before
      ? `Q${n((px + before[0]) / 2)} ${n((py + before[1]) / 2 + c.u(5) / (i + 1))} ${n(px)} ${n(py)}`
      : `M${n(px)} ${n(py)}`
  })
  c.line(wire.join(''), darker(deep, 0.1), c.u(0.25))
}

export function road(c: Canvas): void {
  const { h, random } = c
  const { deep, shade, light } = c.colours
  const horizon = h * random.between(0.56, 0.64)
  const x = vanishing(c, horizon)
  c.path(
    `M${n(x - c.u(0.8))} ${n(horizon)}L${n(x - c.u(46))} ${h}H${n(x + c.u(46))}L${n(x + c.u(0.8))} ${n(horizon)}Z`,
    c.linear([
      [0, mix(shade, light, 0.35)],
      [0.3, shade],
      [1, darker(deep, 0.3)],
    ]),
  )
  let marks = ''
  // Each dash fills the stretch from t down to 0.8 t and the next begins at 0.66 t, so dashes and
  // gaps shrink together. The first, from 1.1 to 0.88, starts below the picture, so the road seems
  // to go on under the viewer.
  for (let t = 1.1; t > 0.02; t *= 0.66) {
    const [near, far] = [horizon + (h - horizon) * t, horizon + (h - horizon) * t * 0.8]
    marks += `M${n(x - c.u(1.3) * t)} ${n(near)}L${n(x - c.u(1.05) * t)} ${n(far)}H${n(x + c.u(1.05) * t)}L${n(x + c.u(1.3) * t)} ${n(near)}Z`
  }
  c.path(marks, light, 'opacity="0.85"')
  poles(c, x, horizon, random.chance(0.5) ? 1 : -1)
}

export function rails(c: Canvas): void {
  const { h, random } = c
  const { deep, shade, light, glow } = c.colours
  const horizon = h * random.between(0.54, 0.62)
  const x = vanishing(c, horizon)
  let sleepers = ''
  for (let t = 1.15; t > 0.02; t *= 0.86) {
    const y = horizon + (h - horizon) * t
    sleepers += `M${n(x - c.u(36) * t)} ${n(y)}L${n(x - c.u(35) * t)} ${n(y - c.u(4.4) * t)}H${n(x + c.u(35) * t)}L${n(x + c.u(36) * t)} ${n(y)}Z`
  }
  c.path(
    sleepers,
    c.linear([
      [0, mix(shade, glow, 0.3)],
      [1, darker(deep, 0.35)],
    ]),
  )
  // Painted after the sleepers so that the rails lie on top. side also flips the relative step, so
  // both rails thicken outwards, from 25 to 28.4 units at the bottom edge.
  for (const side of [-1, 1]) {
    c.path(
      `M${n(x)} ${n(horizon)}L${n(x + side * c.u(25))} ${h}h${n(side * c.u(3.4))}Z`,
      c.linear([
        [0, lighter(light, 0.3)],
        [0.5, mix(light, glow, 0.4)],
        [1, mix(glow, shade, 0.6)],
      ]),
    )
  }
  poles(c, x, horizon, random.chance(0.5) ? 1 : -1)
}

/** An empty room; the only light falls through its window. */
export function room(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const floor = h * 0.76
  c.fill(
    c.linear([
      [0, darker(deep, 0.15)],
      [0.75, mix(deep, shade, 0.8)],
    ]),
  )
  c.rect(
    0,
    floor,
    w,
    h - floor,
    c.linear([
      [0, mix(shade, mid, 0.4)],
      [1, darker(deep, 0.2)],
    ]),
  )
  const left = random.chance(0.5)
  const sign = left ? 1 : -1
  const [x, y, wide, tall] = [w * (left ? 0.32 : 0.68), h * 0.26, c.u(30), Math.min(c.u(50), h * 0.4)]
  const lean = c.u(11) * sign
  const pane = c.linear([
    [0, light],
    [1, glow],
  ])
  for (const [i, j] of [
    [0, 0],
    [1, 0],
    [0, 1],
    [1, 1],
  ] as const) {
    const [px, py] = [x - wide / 2 + (i * wide) / 2, y + (j * tall) / 2]
    // Moves a point up or down by its distance from the window's middle, as if the wall were seen
    // at an angle. At an outer edge, half of wide away, that is 0.5 * 11 * 0.6 = 3.3 units, and
    // the sign in lean turns the slant round for a window on the right.
    const slope = (at: number) => ((at - x) / wide) * lean * 0.6
    const [l, r] = [px + c.u(0.9), px + wide / 2 - c.u(0.9)]
    c.path(
      `M${n(l)} ${n(py + slope(l) + c.u(0.9))}L${n(r)} ${n(py + slope(r) + c.u(0.9))}V${n(py + tall / 2 + slope(r) - c.u(0.9))}L${n(l)} ${n(py + tall / 2 + slope(l) - c.u(0.9))}Z`,
      pane,
    )
  }
  c.haze(x, y + tall / 2, c.u(70), glow, 0.4)
  const slide = sign * c.u(26)
  for (const i of [0, 1]) {
    const px = x - wide / 2 + (i * wide) / 2 + slide * 0.6
    // One patch of light for each column of panes. It is 13 units wide near the wall and 19 at the
    // front, because the step back is longer than the step out.
    c.path(
      `M${n(px + c.u(1))} ${n(floor + c.u(2))}h${n(wide / 2 - c.u(2))}l${n(slide)} ${n(h - floor)}h${n(-wide / 2 - c.u(4))}Z`,
      c.linear([
        [0, light, 0.75],
        [1, glow, 0.15],
      ]),
    )
  }
  const [cx, s] = [x + slide * 1.15, c.u(30)]
  const dark = darker(deep, 0.55)
  if (random.chance(0.5)) person(c, cx, floor + c.u(8), c.u(46), dark, random.chance(0.3))
  else {
    const foot = floor + c.u(9)
    c.path(
      `M${n(cx - s * 0.3)} ${n(foot)}V${n(foot - s)}h${n(s * 0.07)}v${n(s * 0.48)}h${n(s * 0.5)}V${n(foot)}h${n(-s * 0.06)}v${n(-s * 0.42)}h${n(-s * 0.44)}V${n(foot)}Z`,
      dark,
    )
  }
}

/** Light through a blind, and a hat. */
export function blinds(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  c.fill(
    c.linear(
      [
        [0, shade],
        [0.5, deep],
        [1, darker(deep, 0.5)],
      ],
      [0, 0, 1, 1],
    ),
  )
  const lean = h * random.between(0.08, 0.2) * (random.chance(0.5) ? 1 : -1)
  // The strips are 4.6 units high and 9 apart. Beginning at -0.2 h matters when lean is positive:
  // a strip may drop by 0.2 h on its way to the right, and the top right corner would otherwise
  // stay bare.
  for (let y = -h * 0.2; y < h * 1.1; y += c.u(9)) {
    c.path(
      `M0 ${n(y)}L${w} ${n(y + lean)}v${n(c.u(4.6))}L0 ${n(y + c.u(4.6))}Z`,
      c.linear(
        [
          [0, glow, 0.1],
          [0.45, light, 0.8],
          [1, mid, 0.05],
        ],
        [0, 0, 1, 0],
      ),
    )
  }
  const [x, s] = [w * random.between(0.42, 0.58), Math.min(w, h) * 0.0115]
  // Here foot is a point inside the figure, not the ground: the hat lies above it, from -43
  // upwards, and the shoulders run down to 60. The rectangle at the end starts at 58, so that the
  // two overlap without a seam.
  const foot = h * 0.62 + c.u(20)
  const dark = darker(deep, 0.75)
  const at = (points: string) =>
    points.replace(/(-?[\d.]+),(-?[\d.]+)/g, (_, px, py) => `${n(x + Number(px) * s)} ${n(foot + Number(py) * s)}`)
  c.path(
    at('M-46,60C-46,18 -34,6 -12,0L-11,-12C-18,-20 -19,-30 -18,-42L18,-42C19,-30 18,-20 11,-12L12,0C34,6 46,18 46,60Z'),
    dark,
  )
  c.path(at('M-38,-43C-22,-48 22,-48 38,-43C26,-34 -26,-34 -38,-43Z'), dark)
  c.path(
    at('M-20.5,-43C-21,-57 -19,-66 -11,-67.5C-6,-68 -3,-65.5 1,-65.5C5,-65.5 8,-68 12,-66.5C19,-64 21,-56 20.5,-43Z'),
    dark,
  )
  c.rect(0, foot + 58 * s, w, h, dark)
}

export function space(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  c.fill(
    c.linear([
      [0, darker(deep, 0.5)],
      [1, deep],
    ]),
  )
  c.haze(w * random(), h * random(), c.u(90), mid, 0.35)
  c.haze(w * random(), h * random(), c.u(70), shade, 0.6)
  for (let i = 0; i < 150; i++)
    c.disc(random() * w, random() * h, c.u(random() ** 6 * 0.6 + 0.14), light, `opacity="${n(random.between(0.2, 1))}"`)
  const close = random.chance(0.5)
  const r = close ? Math.max(w, h) * 0.62 : c.u(random.between(22, 34))
  // A close planet has its centre 0.52 r below the picture, so only the top 0.48 r rises into
  // view. With w 400 and h 600, r is 372 and about 179 of it shows.
  const [x, y] = close
    ? [w * random.between(0.2, 0.8), h + r * 0.52]
    : [w * random.between(0.4, 0.6), h * random.between(0.42, 0.56)]
  const sign = random.chance(0.5) ? 1 : -1
  c.haze(x, y, r * 1.35, glow, 0.5)
  const ring = !close && random.chance(0.6)
  const tilt = `rotate(${random.whole(-28, 28)} ${n(x)} ${n(y)})`
  // Sweep 1 draws the half of the ring that goes over the top and is painted before the planet;
  // sweep 0 draws the lower half, painted after it, so the ring seems to pass round. Both use the
  // one tilt drawn above, or their ends would not meet.
  const half = (sweep: number) =>
    `M${n(x - r * 1.9)} ${n(y)}A${n(r * 1.9)} ${n(r * 0.42)} 0 0 ${sweep} ${n(x + r * 1.9)} ${n(y)}`
  const band = (sweep: number) => {
    c.line(half(sweep), mix(glow, light, 0.5), r * 0.16, `opacity="0.7" transform="${tilt}"`)
    c.line(half(sweep), shade, r * 0.02, `opacity="0.6" transform="${tilt}"`)
  }
  if (ring) band(1)
  c.disc(
    x,
    y,
    r,
    c.radial(x + sign * r * 0.45, y - r * 0.6, r * 1.5, [
      [0, light],
      [0.25, glow],
      [0.55, mid],
      [0.8, shade],
      [1, darker(deep, 0.4)],
    ]),
  )
  if (ring) band(0)
  const [mx, my, mr] = [w * (sign > 0 ? 0.2 : 0.8), h * random.between(0.16, 0.3), c.u(random.between(2.5, 6))]
  c.disc(
    mx,
    my,
    mr,
    c.radial(mx + sign * mr * 0.5, my + mr * 0.5, mr * 1.6, [
      [0, light],
      [0.6, mid],
      [1, deep],
    ]),
  )
}

export function stage(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  c.fill(darker(deep, 0.2))
  const folds = Math.round(w / c.u(7))
  for (let i = 0; i < folds; i++) {
    const wide = w / folds
    // Each fold is 1 wider than its share and starts 0.5 early, so that no hairline shows between
    // neighbours. The curtain hangs to 0.84 h, and the floor painted next covers its lower end.
    c.rect(
      i * wide - 0.5,
      0,
      wide + 1,
      h * 0.84,
      c.linear(
        [
          [0, darker(deep, 0.1)],
          [0.4, mid],
          [0.6, mix(mid, glow, 0.25)],
          [1, shade],
        ],
        [0, 0, 1, 0],
      ),
    )
  }
  const floor = h * 0.82
  c.rect(
    0,
    floor,
    w,
    h - floor,
    c.linear([
      [0, mix(deep, shade, 0.7)],
      [1, darker(deep, 0.4)],
    ]),
  )
  // Darkens the stage from its edges inwards. The beam, the pool of light and the figure have to
  // come after it, or they would be dimmed too.
  c.rect(
    0,
    0,
    w,
    h,
    c.radial(w / 2, floor, Math.max(w, h) * 0.75, [
      [0, deep, 0],
      [0.35, deep, 0.25],
      [1, darker(deep, 0.6), 0.95],
    ]),
  )
  const x = w * random.between(0.42, 0.58)
  c.path(
    `M${n(x - c.u(4))} 0H${n(x + c.u(4))}L${n(x + c.u(27))} ${n(floor + c.u(7))}H${n(x - c.u(27))}Z`,
    c.linear([
      [0, light, 0.5],
      [1, light, 0.12],
    ]),
  )
  c.add(
    `<ellipse cx="${n(x)}" cy="${n(floor + c.u(7))}" rx="${n(c.u(27))}" ry="${n(c.u(5))}" fill="${light}" opacity="0.8"/>`,
  )
  person(c, x, floor + c.u(8), c.u(36), darker(deep, 0.6), random.chance(0.4))
}

/** Balloons over hills, for the youngest. */
export function balloons(c: Canvas): void {
  const { w, h, random } = c
  const { shade, mid, glow, light, deep } = c.colours
  c.fill(
    c.linear([
      [0, mix(shade, light, 0.25)],
      [0.75, light],
    ]),
  )
  for (let i = 0; i < 6; i++) {
    const [x, y, s] = [random() * w, random.between(0.06, 0.62) * h, c.u(random.between(4, 9))]
    // The arcs are relative: widths of 0.8, 1.8 and 0.7 make a cloud 3.3 s wide, and the rises of
    // 0.7 and 0.05 are undone by the last drop of 0.75, so Z closes along a flat base.
    c.path(
      `M${n(x - s * 1.6)} ${n(y)}a${n(s * 0.7)} ${n(s * 0.7)} 0 0 1 ${n(s * 0.8)} ${n(-s * 0.7)}a${n(s)} ${n(s)} 0 0 1 ${n(s * 1.8)} ${n(-s * 0.05)}a${n(s * 0.75)} ${n(s * 0.75)} 0 0 1 ${n(s * 0.7)} ${n(s * 0.75)}Z`,
      '#ffffff',
      'opacity="0.75"',
    )
  }
  const colours = [mid, glow, shade, mix(mid, glow, 0.5)]
  for (const [i, at] of random.some([0.2, 0.5, 0.8], 3).entries()) {
    const r = c.u([19, 11, 7][i] as number)
    const [x, y] = [w * at, h * ([0.4, 0.26, 0.5][i] as number)]
    const paint = colours[i] as string
    const skin = `M${n(x - r * 0.2)} ${n(y + r * 1.25)}C${n(x - r * 0.5)} ${n(y + r * 0.8)} ${n(x - r)} ${n(y + r * 0.5)} ${n(x - r)} ${n(y - r * 0.1)}A${n(r)} ${n(r)} 0 0 1 ${n(x + r)} ${n(y - r * 0.1)}C${n(x + r)} ${n(y + r * 0.5)} ${n(x + r * 0.5)} ${n(y + r * 0.8)} ${n(x + r * 0.2)} ${n(y + r * 1.25)}Z`
    c.path(skin, paint)
    // The balloon's own outline is the clip, so the stripes, which are taller than the balloon,
    // and the shade on its right end at its edge. The group has to be closed before the ropes and
    // the basket, which hang outside.
    c.add(`<g clip-path="${c.clip(`<path d="${skin}"/>`)}">`)
    for (const k of [-0.62, 0, 0.62])
      c.add(
        `<ellipse cx="${n(x + k * r)}" cy="${n(y)}" rx="${n(r * 0.17)}" ry="${n(r * 1.5)}" fill="${light}" opacity="0.8"/>`,
      )
    c.rect(x + r * 0.3, y - r * 2, r * 2, r * 4, deep, 'opacity="0.12"')
    c.add('</g>')
    c.line(
      `M${n(x - r * 0.17)} ${n(y + r * 1.25)}V${n(y + r * 1.55)}M${n(x + r * 0.17)} ${n(y + r * 1.25)}V${n(y + r * 1.55)}`,
      deep,
      r * 0.03,
    )
    c.rect(x - r * 0.2, y + r * 1.52, r * 0.4, r * 0.3, mix(deep, glow, 0.35), `rx="${n(r * 0.06)}"`)
  }
  for (const [i, paint] of [mix(mid, light, 0.55), mix(shade, light, 0.3), shade].entries()) {
    const y = h * (0.74 + i * 0.08)
    const bend = c.u(random.between(6, 15)) * (i % 2 ? 1 : -1)
    c.path(
      `M0 ${n(y)}C${n(w * 0.3)} ${n(y - bend)} ${n(w * 0.7)} ${n(y + bend)} ${w} ${n(y - bend * 0.3)}V${h}H0Z`,
      paint,
    )
  }
}
