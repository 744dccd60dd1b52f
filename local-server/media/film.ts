import sharp from 'sharp'
import { Canvas, n } from '../library/artwork/canvas.ts'
import { lighter, mix, paletteOf } from '../library/artwork/colour.ts'
import { randomOf } from '../library/random.ts'

/* The sample film: a minute at sea that ends where it began. */

export const [WIDTH, HEIGHT, FPS, SECONDS] = [1920, 1080, 12, 60]

const HORIZON = 640
const SUN = { x: 700, y: HORIZON - 30, r: 90 }
const LAMP = { x: 1660, y: 270 }
const DARK = '#0b0c16'
/** On the headland, where no controls of a player cover it. */
export const DIAL = { x: 1670, y: 770, r: 28 }
export const INK = '#8f8ba3'

const colours = paletteOf('dusk', 0)
const canvas = (word: string) => new Canvas(WIDTH, HEIGHT, randomOf(word), colours)
const png = (c: Canvas) => sharp(Buffer.from(c.svg())).png().toBuffer()

function sky(): Canvas {
  const c = canvas('sky')
  const { deep, shade, mid, glow, light } = colours
  c.fill(
    c.linear([
      [0, shade],
      [0.25, mid],
      [0.48, glow],
      [0.6, light],
    ]),
  )
  c.haze(SUN.x, SUN.y, SUN.r * 6, light, 0.7)
  c.disc(SUN.x, SUN.y, SUN.r, lighter(light, 0.5))
  c.rect(
    0,
    HORIZON,
    WIDTH,
    HEIGHT,
    c.linear([
      [0, mix(glow, light, 0.3)],
      [0.2, mix(mid, shade, 0.4)],
      [1, deep],
    ]),
  )
  return c
}

function coast(): Canvas {
  const c = canvas('coast')
  const { x, y } = LAMP
  c.path(`M${x - 18} ${y + 30}H${x + 18}L${x + 36} 690L${x - 36} 690Z`, '#1d2036')
  c.path(
    `M1330 ${HEIGHT}C1420 ${HORIZON + 190} 1500 ${HORIZON + 60} 1600 ${HORIZON + 30}S1790 ${HORIZON + 10} ${WIDTH} ${HORIZON - 60}V${HEIGHT}Z`,
    DARK,
  )
  c.rect(x - 26, y + 16, 52, 14, DARK)
  c.rect(x - 15, y - 16, 30, 34, '#ffdf9c')
  c.path(`M${x - 24} ${y - 14}L${x} ${y - 44}L${x + 24} ${y - 14}Z`, DARK)
  return c
}

const random = randomOf('glints')
const glints = Array.from({ length: 70 }, (_, i) => {
  const depth = (i / 70) ** 1.6
  return {
    x: SUN.x + random.between(-1, 1) * SUN.r * (0.5 + depth),
    y: HORIZON + 6 + depth * (HEIGHT - HORIZON),
    half: SUN.r * (0.4 + depth * 1.2) * random.between(0.4, 1),
    thick: 2 + depth * 7,
    sway: 4 + depth * 26,
    /** Full swings in the minute, so that the last picture meets the first. */
    swings: random.whole(7, 13),
    phase: random() * 2 * Math.PI,
  }
})

/** What moves, at a share of the minute from 0 to 1. */
function movement(at: number): Canvas {
  const c = canvas('movement')
  const turn = 2 * Math.PI * at
  let water = ''
  for (const { x, y, half, thick, sway, swings, phase } of glints) {
    const gx = x + sway * Math.sin(turn * swings + phase)
    const wide = half * (1 + 0.25 * Math.sin(turn * swings * 2 + phase))
    water += `M${n(gx - wide)} ${n(y)}Q${n(gx)} ${n(y - thick)} ${n(gx + wide)} ${n(y)}Q${n(gx)} ${n(y + thick)} ${n(gx - wide)} ${n(y)}`
  }
  c.path(water, colours.light, 'opacity="0.7"')

  // Behind the headland when the minute ends, and outside the picture when the next one begins.
  const [bx, by, lean] = [-160 + 1780 * at, HORIZON - 174 + 5 * Math.sin(turn * 12), 2 * Math.sin(turn * 9)]
  c.add(`<g transform="translate(${n(bx)} ${n(by)}) rotate(${n(lean)} 75 170)">`)
  c.path('M10 150H140L120 176H32Z', DARK)
  c.path('M72 142V6Q128 80 132 142Z', DARK)
  c.path('M66 142V30Q28 92 24 142Z', DARK)
  c.add('</g>')
  return c
}

/** The lamp turns once in twelve seconds; seen from here its ray grows and shrinks. */
function light(at: number): Canvas {
  const c = canvas('light')
  const side = Math.cos(2 * Math.PI * at * (SECONDS / 12))
  const { x, y } = LAMP
  const far = x + side * 1700
  const wide = 30 + 70 * Math.abs(side)
  const ray = c.linear(
    [
      [0, '#ffe3a8', 0.5],
      [1, '#ffe3a8', 0],
    ],
    side < 0 ? [1, 0, 0, 0] : [0, 0, 1, 0],
  )
  c.path(
    `M${x} ${y}L${n(far)} ${n(y - 110 - wide)}L${n(far)} ${n(y - 110 + wide)}Z`,
    ray,
    `opacity="${Math.abs(side).toFixed(2)}"`,
  )
  c.haze(x, y, 90 + 60 * (1 - Math.abs(side)), '#ffd68a', 0.7)

  // A hand that goes round once a minute.
  const { x: dx, y: dy, r } = DIAL
  const angle = 2 * Math.PI * at
  const hand = `M${dx} ${dy}L${n(dx + (r - 9) * Math.sin(angle))} ${n(dy - (r - 9) * Math.cos(angle))}`
  c.line(`M${dx - r} ${dy}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0`, INK, 4)
  c.line(hand, INK, 5, 'stroke-linecap="round"')
  return c
}

/** Every picture of the minute as raw RGB, in order. */
export async function* frames(): AsyncGenerator<Buffer> {
  const [ground, land] = await Promise.all([png(sky()), png(coast())])
  const count = FPS * SECONDS
  const draw = async (i: number) =>
    sharp(ground)
      .composite([await png(movement(i / count)), land, await png(light(i / count))].map((input) => ({ input })))
      .removeAlpha()
      .raw()
      .toBuffer()
  const ahead = Array.from({ length: 8 }, (_, i) => draw(i))
  for (let i = 0; i < count; i++) {
    const next = ahead.shift()
    if (i + 8 < count) ahead.push(draw(i + 8))
    if (next) yield await next
  }
}
