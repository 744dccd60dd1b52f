/*
 * Draws faces as SVG from nothing but a name and a few choices. portrait and band both ask wall
 * for a canvas with a coloured ground, let bust paint one person at a time onto it, and return the
 * finished text. The generator made from the name runs through all of this in sequence, so the
 * same name gives the same people, and a new draw anywhere alters what comes after it.
 */
import { randomOf } from '../random.ts'
import { Canvas, n } from './canvas.ts'
import { darker, lighter, type Mood, mix, paletteOf } from './colour.ts'

/**
 * The order of these lists carries meaning: bust counts the first three skins as fair, the first
 * four hairs as dark and those from index 7 on as grey. A new colour has to go into the right
 * stretch.
 */
const skins = ['#f6d7c3', '#eec1a2', '#e0a984', '#c98b62', '#a66a45', '#7c4a30', '#5a3524']
const hairs = ['#1d1614', '#2c1d17', '#4a2f20', '#6f4526', '#a8743a', '#d3a95c', '#9a3f22', '#8d8a88', '#d8d4cf']
const moods: Mood[] = ['dusk', 'dawn', 'sea', 'rose', 'autumn', 'forest', 'ice', 'ink', 'candy', 'ember']

/** Somebody's head and shoulders, drawn with few strokes; `s` is a hundredth of the width they take. */
function bust(c: Canvas, woman: boolean, x: number, y: number, s: number): void {
  const { random, h } = c
  const { deep, shade, mid, glow, light } = c.colours
  // Outlines are written around 0,0 in the middle of the head. Mirroring only negates x, so one
  // drawing serves for both eyes, both halves of a collar and either direction of the light or the
  // parting.
  const at = (points: string, mirrored = false) =>
    points.replace(
      /(-?[\d.]+),(-?[\d.]+)/g,
      (_, px, py) => `${n(x + Number(px) * s * (mirrored ? -1 : 1))} ${n(y + Number(py) * s)}`,
    )

  const skin = random.pick(skins)
  const shadow = mix(skin, '#5b2430', 0.24)
  const old = random.chance(0.2)
  // Fair hair goes with fair skin.
  const hair = random.pick(old ? hairs.slice(7) : hairs.slice(0, skins.indexOf(skin) < 3 ? 7 : 4))
  const hairLight = lighter(hair, 0.1)
  const cloth = random.pick([deep, shade, mix(mid, deep, 0.3), mix(glow, deep, 0.25), lighter(light, 0.3)])
  const style = woman
    ? random.pick(['long', 'bob', 'bun', 'curls', 'long', 'pixie'] as const)
    : random.pick(['short', 'side', 'curls', 'bald', 'short', 'side', 'swept'] as const)
  const lean = random.chance(0.5)

  if (style === 'long')
    c.path(at('M-25,-10C-30,16 -27,40 -31,58L31,58C27,40 30,16 25,-10C24,-36 -24,-36 -25,-10Z'), darker(hair, 0.25))
  if (style === 'bob')
    c.path(at('M-25,-10C-29,8 -27,22 -23,25L23,25C27,22 29,8 25,-10C24,-36 -24,-36 -25,-10Z'), darker(hair, 0.25))
  if (style === 'bun') c.disc(x + (lean ? 6 : -4) * s, y - 35 * s, 10.5 * s, hair)
  if (style === 'curls') {
    const low = woman ? 16 : -4
    for (let i = 0; i < 22; i++) {
      // Runs from 0.92 to 2.08 times pi, and since y grows downwards this passes over the top of
      // the head. The ends lie about 20 units to either side, just below the arc's centre.
      const turn = Math.PI * (0.92 + (i / 21) * 1.16)
      const r = random.between(7, 9.5)
      c.disc(x + Math.cos(turn) * 21 * s, y + (-11 + Math.sin(turn) * 20) * s, r * s, i % 3 ? hair : hairLight)
    }
    if (woman)
      for (const side of [-1, 1])
        for (let i = 0; i < 4; i++) c.disc(x + side * 23 * s, y + (low - i * 8) * s, 8 * s, i % 2 ? hair : hairLight)
  }

  // Turns the bottom edge of the picture back into the units of at, plus 2 to overshoot it. For
  // portrait that is (600 - 276) / 4 + 2 = 83, which at places at 608, so the clothes leave no gap
  // below.
  const foot = (h - y) / s + 2
  c.path(
    at(
      `M-9,14L-9,27C-16,32 -37,34 -43,50C-46,58 -47,70 -47,${foot}L47,${foot}C47,70 46,58 43,50C37,34 16,32 9,27L9,14Z`,
    ),
    cloth,
  )
  c.path(at('M-9,14L-9,28C-6,37 6,37 9,28L9,14Z'), shadow)
  const collar = random.whole(0, 3)
  if (collar === 0) {
    c.path(at('M-10,27L0,41L-9,50L-17,30Z'), lighter(cloth, 0.22))
    c.path(at('M-10,27L0,41L-9,50L-17,30Z', true), lighter(cloth, 0.22))
  } else if (collar === 1) c.path(at('M-11,25C-10,38 10,38 11,25L14,29C12,44 -12,44 -14,29Z'), lighter(cloth, 0.16))
  else if (collar === 2) {
    c.path(at(`M-10,27L0,52L10,27L14,30L3,${foot}L-3,${foot}L-14,30Z`), lighter(light, 0.5))
    c.path(at('M-2.5,44L2.5,44L4,70L0,76L-4,70Z'), mix(mid, deep, 0.2))
  }

  // The comparison runs before the choice: with lean true, the left ear (side -1) gets the shadow
  // colour, matching the face shadow, which lean mirrors to the left. The face painted next hides
  // the inner part of both ears.
  for (const side of [-1, 1]) c.disc(x + side * 19.6 * s, y + 0.5 * s, 4 * s, side < 0 === lean ? shadow : skin)
  const face = at('M-19.5,-8C-20,12 -13,24 0,24.5C13,24 20,12 19.5,-8C19,-30 -19,-30 -19.5,-8Z')
  c.path(face, skin)
  // Shadow, cheeks and beard are drawn wider than the face and trimmed by this clip. Eyes, nose
  // and fringe come after the group is closed, so they are not cut off.
  c.add(`<g clip-path="${c.clip(`<path d="${face}"/>`)}">`)
  c.path(at('M6,-32C13,-14 12,8 3,26L26,26L26,-32Z', lean), shadow, 'opacity="0.55"')
  for (const side of [-1, 1]) c.disc(x + side * 11 * s, y + 8 * s, 4.6 * s, '#e2574c', 'opacity="0.13"')
  if (!woman && random.chance(0.4)) {
    c.path(at('M-21,0C-17,6 -13,7 -9,8C-5,5.5 5,5.5 9,8C13,7 17,6 21,0L21,30L-21,30Z'), hair, 'opacity="0.92"')
    c.path(at('M-5,12.5C-2,11.4 2,11.4 5,12.5C3,15 -3,15 -5,12.5Z'), mix(skin, '#a8433f', 0.55))
  }
  c.add('</g>')

  const ink = darker(mix(hair, '#2a1a18', 0.6), 0.2)
  for (const side of [false, true]) {
    c.line(at('M-12.5,-7.6C-10.5,-9.6 -7,-9.6 -4.8,-8.2', side), ink, s * (woman ? 1 : 1.6), 'stroke-linecap="round"')
    c.path(at('M-11.4,-2C-10,-4.2 -6.6,-4.2 -5.2,-2C-6.8,-0.6 -9.8,-0.6 -11.4,-2Z', side), '#fffaf2')
    c.disc(x + (side ? 8.3 : -8.3) * s, y - 2.3 * s, 1.6 * s, ink)
    c.line(at('M-11.8,-2C-10,-4.6 -6.6,-4.6 -5,-2.2', side), ink, s * (woman ? 1 : 0.6), 'stroke-linecap="round"')
  }
  c.line(
    at('M0.6,-3C1.6,1 2.6,3.6 2.4,5C1.6,6 0,6.2 -1.4,5.8', lean),
    mix(shadow, '#5b2430', 0.35),
    s * 0.8,
    'stroke-linecap="round"',
  )
  if (woman) {
    c.path(
      at('M-5.4,12.4C-3,10.6 -1,10.8 0,11.5C1,10.8 3,10.6 5.4,12.4C3,16 -3,16 -5.4,12.4Z'),
      mix(skin, '#b3262e', 0.62),
    )
  } else c.line(at('M-5,12.6C-2,14.2 2,14.2 5,12.2'), mix(shadow, '#7a2230', 0.55), s * 1.1, 'stroke-linecap="round"')

  const fringe = {
    long: 'M-20.5,0C-24,-22 -14,-33 1,-32.5C15,-32.5 23,-22 20.5,0C19,-10 14,-17 5,-21C-2,-15 -15,-13 -20.5,0Z',
    bob: 'M-21,2C-24,-22 -14,-32.5 0,-32.5C14,-32.5 24,-22 21,2C19.6,-4 18.6,-9 17,-12C7,-10.4 -7,-10.4 -17,-12C-18.6,-9 -19.6,-4 -21,2Z',
    bun: 'M-20.5,-3C-23,-22 -13,-31 0,-31C13,-31 23,-22 20.5,-3C17,-14 9,-21 0,-21.5C-9,-21 -17,-14 -20.5,-3Z',
    pixie:
      'M-20.5,2C-25,-22 -13,-33 2,-32.5C17,-32 24,-20 20.5,1C19,-6 17,-10 14,-14C6,-9 -8,-10 -15,-15C-18,-10 -19.4,-4 -20.5,2Z',
    curls: 'M-19,-10C-19,-24 -10,-29 0,-29C10,-29 19,-24 19,-10C14,-18 8,-19 0,-18.5C-8,-19 -14,-18 -19,-10Z',
    short:
      'M-20.3,-3C-22.5,-22 -12,-30.5 0,-30.5C12,-30.5 22.5,-22 20.3,-3C18.8,-8 18,-12 16,-15.5C7,-18.5 -7,-18.5 -16,-15.5C-18,-12 -18.8,-8 -20.3,-3Z',
    side: 'M-20.3,-3C-24,-22 -13,-33 3,-32C16,-32 23,-21 20.3,-3C18.6,-9 17.5,-12 16,-14C6,-12 -4,-16 -9,-21C-12,-17 -18,-12 -20.3,-3Z',
    swept:
      'M-20.3,-4C-22,-20 -16,-30 -4,-33C9,-36 22,-29 20.3,-4C18.6,-10 17,-15 13,-19C4,-20.5 -7,-20 -14,-18C-17,-14 -19,-9 -20.3,-4Z',
    bald: '',
  }[style]
  if (fringe)
    c.path(
      at(fringe, lean),
      c.linear([
        [0, hairLight],
        [1, hair],
      ]),
    )
  if (random.chance(old ? 0.5 : 0.16)) {
    for (const side of [-1, 1])
      c.disc(x + side * 8.3 * s, y - 2 * s, 6.2 * s, 'none', `stroke="${ink}" stroke-width="${n(s * 1.1)}"`)
    c.line(at('M-2.2,-2.6C-1,-3.8 1,-3.8 2.2,-2.6'), ink, s * 1.1)
  }
}

/**
 * The draws for mood and palette are spent before the canvas exists, and the same generator then
 * goes on into the disc here and the bust afterwards.
 */
function wall(word: string, w: number, h: number): Canvas {
  const random = randomOf(`face ${word}`)
  const c = new Canvas(w, h, random, paletteOf(random.pick(moods), random.whole(0, 2)))
  const { shade, mid, glow, light } = c.colours
  const [top, foot] = random.pick([
    [mix(glow, light, 0.5), glow],
    [mid, shade],
    [mix(mid, light, 0.4), mid],
  ]) as [string, string]
  c.fill(
    c.linear([
      [0, top],
      [1, foot],
    ]),
  )
  c.disc(w * random.between(0.3, 0.7), h * 0.42, w * 0.46, mix(top, light, 0.35), 'opacity="0.5"')
  return c
}

export function portrait(name: string, woman: boolean): string {
  const c = wall(name, 400, 600)
  bust(c, woman, 200, 276, 4)
  return c.svg()
}

/** Two or three people who make music together. */
export function band(name: string, people: number): string {
  const c = wall(name, 500, 500)
  // The third person is smaller, higher and painted first, so the two in front overlap them. Those
  // two are each 94 * 2.7 = 254 wide and share a strip of about 24 in the middle. Any number up to
  // 2 gives two people, any above it three.
  if (people > 2) bust(c, c.random.chance(0.5), 250, 205, 2.5)
  for (const x of [135, 365]) bust(c, c.random.chance(0.5), x, 265, 2.7)
  return c.svg()
}
