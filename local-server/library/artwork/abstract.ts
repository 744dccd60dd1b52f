/*
 * Paints abstract pictures on a canvas, one function for each style. They all fill the whole
 * surface first and then lay forms over it from back to front, so the order of the calls decides
 * what stays visible. Measures come from the width, the height and the canvas unit `c.u`, colours
 * from the canvas's palette, and what varies beyond that from its `random`.
 */
import { type Canvas, n } from './canvas.ts'
import { darker, lighter, mix } from './colour.ts'

/** Quarter circles, discs and bars on a grid. */
export function shapes(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  // The cells are square, and the last row may run over the lower edge: 1600 by 900 gives 7
  // columns of about 228.6, and four rows that reach 914.
  const columns = w > h * 1.3 ? 7 : w < h * 0.9 ? 3 : 4
  const s = w / columns
  c.fill(light)
  const inks = [deep, shade, mid, glow, mid, glow]
  for (let y = 0; y < h; y += s) {
    for (let x = 0; x < w; x += s) {
      const [ground, ink] = random.some(random.chance(0.35) ? [...inks, light, light] : inks, 2) as [string, string]
      // The extra half unit lets neighbouring grounds overlap, so that no hairline shows between
      // them. Where no ground is drawn, the light fill remains.
      if (random.chance(0.6)) c.rect(x, y, s + 0.5, s + 0.5, ground)
      // Quarter turns about the middle of the cell keep each form within its square.
      const turn = `transform="rotate(${random.whole(0, 3) * 90} ${n(x + s / 2)} ${n(y + s / 2)})"`
      // Both 0 and 1 lead to the quarter circle, which therefore has two chances where the other
      // forms have one.
      const kind = random.whole(0, 5)
      if (kind <= 1) c.path(`M${n(x)} ${n(y)}h${n(s)}A${n(s)} ${n(s)} 0 0 1 ${n(x)} ${n(y + s)}Z`, ink, turn)
      else if (kind === 2) c.disc(x + s / 2, y + s / 2, s * 0.36, ink)
      else if (kind === 3)
        c.path(`M${n(x)} ${n(y + s / 2)}A${n(s / 2)} ${n(s / 2)} 0 0 1 ${n(x + s)} ${n(y + s / 2)}Z`, ink, turn)
      else if (kind === 4) c.path(`M${n(x)} ${n(y)}h${n(s)}L${n(x)} ${n(y + s)}Z`, ink, turn)
      else for (const k of [0.1, 0.4, 0.7]) c.rect(x, y + s * k, s, s * 0.15, ink, turn)
    }
  }
}

/** Rays, arches and thin lines of gold. */
export function deco(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const gold = mix(glow, light, 0.35)
  c.fill(
    c.linear([
      [0, darker(deep, 0.2)],
      [1, mix(deep, shade, 0.6)],
    ]),
  )
  const [x, y] = [w / 2, h * 0.66]
  // The diagonal is longer than the way from the centre to any edge, so the rays end outside the
  // picture.
  const far = Math.hypot(w, h)
  let rays = ''
  const count = 2 * random.whole(9, 14)
  for (let i = 0; i < count; i += 2) {
    // Angles from pi to two pi point upwards, as y grows downwards. With a count of 18 there are
    // 18 directions, and each pair of them encloses one ray: nine rays with eight equal gaps. The
    // count has to be even for the last ray to end on the horizon.
    const [a, b] = [i, i + 1].map((k) => Math.PI + (Math.PI * k) / (count - 1)) as [number, number]
    rays += `M${n(x)} ${n(y)}L${n(x + Math.cos(a) * far)} ${n(y + Math.sin(a) * far)}L${n(x + Math.cos(b) * far)} ${n(y + Math.sin(b) * far)}Z`
  }
  c.path(
    rays,
    c.radial(x, y, far * 0.75, [
      [0, glow, 0.8],
      [0.5, mid, 0.5],
      [1, shade, 0.15],
    ]),
  )
  // From large to small, since each half disc covers the middle of the one before: radii of 35,
  // 28, 21, 14 and 7 units, with the odd ones in gold.
  for (let i = 5; i > 0; i--) {
    const r = c.u(7 * i)
    c.path(`M${n(x - r)} ${n(y)}A${n(r)} ${n(r)} 0 0 1 ${n(x + r)} ${n(y)}Z`, i % 2 ? gold : mix(deep, shade, 0.5))
  }
  c.rect(
    0,
    y,
    w,
    h - y,
    c.linear([
      [0, deep],
      [1, darker(deep, 0.4)],
    ]),
  )
  let lines = `M0 ${n(y)}H${w}`
  // The distances grow like a floor coming nearer: about 1.7, 4.8, 8.8, 13.6, 19 and 25 units
  // below the horizon.
  for (let i = 1; i < 7; i++) lines += `M0 ${n(y + c.u(i ** 1.5 * 1.7))}H${w}`
  c.line(lines, gold, c.u(0.5))
  const edge = c.u(4)
  c.add(
    `<rect x="${n(edge)}" y="${n(edge)}" width="${n(w - edge * 2)}" height="${n(h - edge * 2)}" fill="none" stroke="${gold}" stroke-width="${n(c.u(0.5))}"/>`,
  )
}

/** Circle in circle, a little off: it turns when you look at it. */
export function rings(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const [ground, from, to] = random.chance(0.6) ? [deep, shade, glow] : [light, glow, mid]
  c.fill(ground)
  const [x, y] = [w * random.between(0.3, 0.7), h * random.between(0.34, 0.5)]
  const count = random.whole(5, 13)
  const widest = Math.max(w, h) * random.between(0.45, 0.75)
  const [turn, away] = [random.between(-0.9, 0.9), random.between(0.04, 0.16)]
  const halves = random.chance(0.35)
  for (let i = 0; i < count; i++) {
    // Starts with the widest and never reaches zero: five rings have 1, 0.8, 0.6, 0.4 and 0.2 of
    // the full radius.
    const r = widest * (1 - i / count)
    // The shift is a share of the radius, so the rings close in on the common centre as they get
    // smaller.
    const [cx, cy] = [x + Math.cos(i * turn) * r * away, y + Math.sin(i * turn) * r * away]
    const colour = mix(from, to, i / count)
    if (halves) {
      c.disc(cx, cy, r, colour)
      // The sweep flag alternates, so the tinted half lies on the left for even rings and on the
      // right for odd ones.
      c.path(`M${n(cx)} ${n(cy - r)}A${n(r)} ${n(r)} 0 0 ${i % 2} ${n(cx)} ${n(cy + r)}Z`, mix(colour, ground, 0.75))
    } else c.disc(cx, cy, r, i % 2 ? ground : colour)
  }
  // Half as wide as the innermost ring, whose shift is at most 0.16 of its radius, so the disc
  // stays inside it.
  c.disc(x, y, widest / count / 2, ground === deep ? light : deep)
}

/** Leaves cut from coloured paper. */
export function cutouts(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  c.fill(light)
  // The large scraps take the first four papers; the leaves choose among all six.
  const papers = random.some([deep, shade, mid, glow, mix(mid, light, 0.5), mix(glow, light, 0.45)], 6)
  for (let i = 0; i < 4; i++) {
    c.path(
      `M${n(random.between(-0.1, 0.9) * w)} ${n(random.between(-0.1, 0.9) * h)}l${n(c.u(random.between(40, 70)))} ${n(c.u(random.between(-8, 8)))}l${n(c.u(random.between(-8, 8)))} ${n(c.u(random.between(40, 80)))}l${n(c.u(random.between(-70, -40)))} ${n(c.u(random.between(-8, 8)))}Z`,
      papers[i] as string,
    )
  }
  // Longer pictures get more leaves: 9 for a square, 16 for 1600 by 900.
  for (let i = 0; i < Math.round((9 * Math.max(w, h)) / Math.min(w, h)); i++) {
    const [x, y, s] = [random() * w, random() * h, c.u(random.between(18, 34))]
    const lobes = random.whole(3, 6)
    let d = ''
    for (let k = 0; k < lobes; k++) {
      // Lobes are set from the foot up to the tip; four of them start at s, 0.5s, 0 and -0.5s.
      const at = s * (1 - (2 * k) / lobes)
      // The sine makes the middle lobes the longest: with four, about 0.58s, 0.71s, 0.68s and
      // 0.49s.
      const long = s * (0.42 + 0.3 * Math.sin(((k + 0.7) / lobes) * Math.PI))
      for (const side of [-1, 1]) {
        d += `M0 ${n(at)}C${n(side * long * 0.4)} ${n(at - s * 0.1)} ${n(side * long)} ${n(at - s * 0.3)} ${n(side * long)} ${n(at - s * 0.5)}C${n(side * long * 0.8)} ${n(at - s * 0.62)} ${n(side * long * 0.3)} ${n(at - s * 0.4)} 0 ${n(at - s * 0.34)}Z`
      }
    }
    d += `M${n(-s * 0.05)} ${n(s * 1.2)}L0 ${n(-s)}L${n(s * 0.05)} ${n(s * 1.2)}Z`
    // The leaf is drawn around the origin, and the transform on the right applies first: it turns
    // about itself and is then moved into place.
    c.path(
      d,
      papers[random.whole(0, 5)] as string,
      `transform="translate(${n(x)} ${n(y)}) rotate(${random.whole(0, 359)})"`,
    )
  }
}

/** Beams, discs and a slant, as posters looked when films were silent. */
export function beams(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  c.fill(mix(glow, light, 0.4))
  const lean = random.pick([-32, -24, 24, 32])
  const far = Math.hypot(w, h)
  // Everything up to the closing tag leans together; the discs after it stay upright.
  c.add(`<g transform="rotate(${lean} ${w / 2} ${n(h * 0.45)})">`)
  // Reaches a full diagonal to both sides of the middle, so that the turned bar leaves no bare
  // corner.
  c.rect(w / 2 - far, h * 0.3, far * 2, h * random.between(0.12, 0.2), mid)
  c.rect(w / 2 - far, h * 0.56, far * 2, c.u(3), deep)
  c.rect(w / 2 - far, h * 0.56 + c.u(5), far * 2, c.u(1.2), deep)
  c.rect(w * random.between(0.12, 0.24), -far, c.u(random.between(9, 16)), far * 3, shade)
  for (let i = 0; i < 7; i++) c.rect(w * 0.66 + i * c.u(4), h * 0.46, c.u(1.8), far, deep)
  c.add('</g>')
  const [x, y, r] = [w * random.between(0.4, 0.62), h * random.between(0.34, 0.44), c.u(random.between(24, 32))]
  c.disc(x, y, r, deep)
  c.disc(x, y, r * 0.72, light)
  c.path(`M${n(x)} ${n(y - r * 0.72)}A${n(r * 0.72)} ${n(r * 0.72)} 0 0 1 ${n(x)} ${n(y + r * 0.72)}Z`, mid)
  c.disc(x, y, r * 0.3, deep)
  c.disc(x + r * 0.1, y - r * 0.1, r * 0.09, light)
}

/** Soft bands, one behind the other. */
export function waves(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  const way = random.chance(0.5) ? [light, glow, mid, shade, deep] : [deep, shade, mid, glow, light]
  c.fill(way[0] as string)
  c.ground = way[0] as string
  const count = random.whole(9, 15)
  const [from, long, drift] = [random.between(0, 6), random.between(3, 7), random.between(0.15, 0.6)]
  for (let i = 1; i <= count; i++) {
    // A place on the palette: band 3 of 10 gives 1.2, a fifth of the way from the second colour to
    // the third. The last band gives 4, where the index of the next colour has to be capped.
    const t = (i / count) * (way.length - 1)
    const colour = mix(way[Math.floor(t)] as string, way[Math.min(way.length - 1, Math.floor(t) + 1)] as string, t % 1)
    // Dividing by one more than the count keeps the line of the last band above the lower edge.
    const y = (h * i) / (count + 1)
    // The two sines drift in opposite directions from band to band, so the crests change their
    // shape and do not merely slide along.
    const crest = Array.from({ length: 25 }, (_, k) => {
      const bend =
        Math.sin(from + (k / 24) * long + i * drift) + 0.4 * Math.sin(from * 2 + (k / 24) * long * 2.3 - i * drift)
      return `L${n((w * k) / 24)} ${n(y + bend * c.u(8))}`
    })
    c.path(
      `M0 ${h}${crest.join('')}V${h}Z`,
      c.linear([
        [0, lighter(colour, 0.12)],
        [0.3, colour],
      ]),
    )
  }
}

/** Clouds of colour that run into each other. */
export function glows(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, mid, glow, light } = c.colours
  c.fill(random.pick([deep, shade, glow]))
  for (const colour of random.some([mid, glow, shade, light, mid, deep, glow], 7)) {
    c.haze(w * random.between(0, 1), h * random.between(0, 1), Math.max(w, h) * random.between(0.45, 0.85), colour, 1)
  }
  if (random.chance(0.5)) {
    const r = c.u(random.between(18, 30))
    const way = random.chance(0.5) ? [light, glow] : [deep, mid]
    c.disc(
      w / 2,
      h * 0.46,
      r,
      c.linear([
        [0, way[0] as string],
        [1, way[1] as string, 0],
      ]),
    )
  }
}

/** Threads stretched between two curves. */
export function threads(c: Canvas): void {
  const { w, h, random } = c
  const { deep, shade, glow, light, mid } = c.colours
  c.fill(
    c.linear([
      [0, darker(deep, 0.2)],
      [1, mix(deep, shade, 0.5)],
    ]),
  )
  const [a, b, turn] = [random.between(0.6, 2.4), random.between(0.6, 2.4), random.between(1, 4)]
  const count = 64
  for (let i = 0; i < count; i++) {
    // Dividing by 63 lets the threads include both ends of the curves. One end moves down while
    // the other moves up, which makes them cross.
    const t = i / (count - 1)
    const [x1, y1] = [w * (0.5 + 0.42 * Math.sin(t * Math.PI * a)), h * (0.1 + 0.66 * t)]
    const [x2, y2] = [w * (0.5 + 0.42 * Math.cos(t * Math.PI * b + turn)), h * (0.78 - 0.66 * t)]
    // The colour passes through light at the middle thread, where both halves of the blend meet.
    c.line(
      `M${n(x1)} ${n(y1)}L${n(x2)} ${n(y2)}`,
      t < 0.5 ? mix(glow, light, t * 2) : mix(light, mid, t * 2 - 1),
      c.u(0.22),
      'opacity="0.8"',
    )
  }
}

/** A ball made of dots. */
export function dots(c: Canvas): void {
  const { w, h, random } = c
  const { deep, mid, glow, light } = c.colours
  const dark = random.chance(0.5)
  c.fill(dark ? deep : light)
  const step = c.u(4.6)
  const [x, y, r] = [w * random.between(0.4, 0.6), h * 0.44, c.u(40)]
  const [lx, ly] = [x + r * random.between(-0.5, 0.5), y - r * 0.45]
  for (let gy = step / 2; gy < h; gy += step) {
    for (let gx = step / 2; gx < w; gx += step) {
      const inside = Math.hypot(gx - x, gy - y) < r
      // Runs from 1 at the light's point down to 0 at 1.7 radii and beyond.
      const near = 1 - Math.min(1, Math.hypot(gx - lx, gy - ly) / (r * 1.7))
      // On a dark ground the dots grow towards the light, from 0.12 to 0.52 of a step; on a light
      // ground they shrink from 0.5 to 0.1.
      const size = inside ? (dark ? 0.12 + near * 0.4 : 0.5 - near * 0.4) : 0.07
      c.disc(
        gx,
        gy,
        step * size,
        inside ? (dark ? mix(mid, light, near) : mix(mid, glow, near)) : mix(mid, dark ? deep : light, 0.4),
      )
    }
  }
}
