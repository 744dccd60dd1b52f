/** Colours are `#rrggbb`; they are mixed in OKLab, where the way between two of them stays clean. */

type Triple = [number, number, number]

/**
 * Turns an sRGB channel from 0 to 1 into linear light, which the matrices below need: 0.5 becomes
 * about 0.214. The straight piece near black avoids the steep start of a pure power curve.
 */
const linear = (c: number) => (c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4)
/**
 * The inverse of linear, used on the way back to hex.
 */
const gamma = (c: number) => (c <= 0.0031308 ? c * 12.92 : 1.055 * c ** (1 / 2.4) - 0.055)

/**
 * Reads two hex digits each at 1, 3 and 5, which skips the hash: #ff8000 gives 255, 128 and 0. All
 * six digits are needed, as #fff would leave nothing to parse for blue and turn the result into
 * NaN.
 */
function toLab(colour: string): Triple {
  const [r, g, b] = [1, 3, 5].map((at) => linear(Number.parseInt(colour.slice(at, at + 2), 16) / 255)) as Triple
  // The weights in each of these three rows add up to 1, so a grey gives equal l, m and s, and its
  // two colour axes come out at practically zero.
  const l = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b)
  const m = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b)
  const s = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b)
  return [
    0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s,
    0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s,
  ]
}

/**
 * Undoes toLab step by step: back to the cone values, cubed to cancel the cube roots, then to
 * linear red, green and blue.
 */
function fromLab([light, a, b]: Triple): string {
  const l = (light + 0.3963377774 * a + 0.2158037573 * b) ** 3
  const m = (light - 0.1055613458 * a - 0.0638541728 * b) ** 3
  const s = (light - 0.0894841775 * a - 1.291485548 * b) ** 3
  const channels = [
    4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s,
    -1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s,
    -0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s,
  ]
  // A mix can land slightly outside what sRGB can show, so channels are clamped first. Without
  // that, a negative would print a minus sign and a value above 1 could print three digits. The
  // padding keeps small values at two digits, so 10 becomes 0a.
  return `#${channels
    .map((c) => Math.round(255 * gamma(Math.min(1, Math.max(0, c)))))
    .map((c) => c.toString(16).padStart(2, '0'))
    .join('')}`
}

/**
 * A share of 0 gives the first colour and 1 the second. The share is not clamped, so a value
 * outside that range runs past the ends until fromLab cuts it off.
 */
export function mix(from: string, to: string, share: number): string {
  const [a, b] = [toLab(from), toLab(to)]
  return fromLab(a.map((value, i) => value + ((b[i] as number) - value) * share) as Triple)
}

/** 0 black, 1 white, as the eye sees it. */
export const lightness = (colour: string): number => toLab(colour)[0]

/**
 * The target is a near-black with a touch of violet, so even a share of 1 does not reach pure
 * black.
 */
export const darker = (colour: string, share: number): string => mix(colour, '#07060b', share)
export const lighter = (colour: string, share: number): string => mix(colour, '#fffaf0', share)

/** From the deepest shadow to the light of the picture. */
export interface Palette {
  deep: string
  shade: string
  mid: string
  glow: string
  light: string
}

/**
 * The order of the words decides their role, darkest first, with one space between them and no
 * hash, which is added here.
 */
const named = (colours: string): Palette => {
  const [deep, shade, mid, glow, light] = colours.split(' ').map((colour) => `#${colour}`) as [
    string,
    string,
    string,
    string,
    string,
  ]
  return { deep, shade, mid, glow, light }
}

/** By mood, so that a title gets colours that suit it. */
export const palettes = {
  dusk: [
    '1b1530 45295a 9c3f6c ef7d5b ffd9a0',
    '14213d 2f3e6b 8a4f7d e8896b ffe0b5',
    '201a2f 5a2a4c b2455a f49d5c fff0c2',
  ],
  dawn: [
    '22304a 4f6d8f a9a3b5 f3b9a0 fff1da',
    '1e3a4c 3f7886 9fbfb0 f6cfa2 fff7e3',
    '2d2a4a 67608f bd93ae f7c2ab fff0df',
  ],
  night: [
    '060a1a 0f1d3a 1f3c66 4f86a8 d8ecf2',
    '0a0c16 1a2038 363c66 7b7fb0 e9e4f5',
    '05141a 0c2c36 175361 46a1a0 dff5ea',
  ],
  noir: [
    '0b0b0d 1f1f24 4b4a50 a39e97 f2ede2',
    '0e0c0b 2a2320 5e4d43 b59a7d f5e9d3',
    '0a0d10 1c262d 43555f 98a9ac f0f1ea',
  ],
  ember: [
    '170a0c 431417 8e2a1f e2632b ffcf7a',
    '1a0b14 4e1430 a12a3f ee6a45 ffd08a',
    '120c08 3b2010 86471a df8f2f ffe3a1',
  ],
  forest: [
    '08150f 17352a 3b6a4b 98a96a f3ecc2',
    '0c1a1c 1d3d3f 4c7a72 a5c1a1 f4f3dc',
    '10170b 2c3c1c 657a35 b9b35f f8efc4',
  ],
  ice: [
    '122338 2b5072 6c9dbb bddbe6 fbfeff',
    '1a2233 3d5273 8799b8 cfd8e8 ffffff',
    '0f2a33 25606d 69a9ad bfe2dc fafffb',
  ],
  sand: [
    '2a1712 6d3b24 bd7a45 e9b878 fff0cf',
    '2b1d1a 70493a b98a6a e6c39a fff5e0',
    '33150f 8a3a22 cf7443 f0ad6d ffe8c0',
  ],
  sea: [
    '06202b 0e4a5a 1f8390 7cc7bd fbf0d0',
    '0a1b33 173f6b 2f77a6 8bbfd0 fdf3dc',
    '0c2326 1d5350 4b9484 b3d3ae fff2cd',
  ],
  neon: [
    '0c0620 2a0f52 7a1f8f f0469a ffe08a',
    '040d24 0c2a5e 1c5fc4 2fd4d9 fff3c9',
    '120522 3c0d45 a11a5d ff5a50 ffd56b',
  ],
  rose: [
    '2b1020 6e2744 bf5c73 f0a79a fff0e3',
    '301522 7b3a54 c47d8f efc0b5 fff6ec',
    '251425 5c3561 a96f9c e8b1bd fff1ec',
  ],
  autumn: [
    '20110c 5a2a17 a8512a e0953f ffe6a9',
    '1d1410 4c3323 94653c d6a35a fcedc6',
    '2a0f10 6f1f1d b5482b e79a45 fdeab5',
  ],
  candy: [
    '23305c 3f6fb5 ef6f6c ffc15e fff6dd',
    '1f4a4f 2f9c95 f2786d ffcf6e fffbe6',
    '3b2a5e 7b5cc4 f27fa5 ffcb77 fff8ea',
  ],
  ink: [
    '151617 2b2d2f c7402d e8dfcc f7f1e3',
    '131a26 22304a d98d2b ecdfc4 faf4e6',
    '191512 33291f 2f6f73 eadcc0 f9f2e2',
  ],
} as const satisfies Record<string, readonly string[]>

export type Mood = keyof typeof palettes

/**
 * The variant wraps around the list: with three entries, variant 4 picks the second. It has to be
 * a whole number of 0 or more, since a negative one would find no entry to split.
 */
export const paletteOf = (mood: Mood, variant: number): Palette =>
  named(palettes[mood][variant % palettes[mood].length] as string)
