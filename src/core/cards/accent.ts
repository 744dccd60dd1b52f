import { getBlurHashAverageColor } from 'fast-blurhash'

/** Colours of a page or a part of it, taken from its artwork. */
export interface Accent {
  /** Light enough for dark text. */
  acc: string
  /** A dark tint for large surfaces. */
  wash: string
  /** What is left of the artwork once it is softened behind a page. */
  glow: string
}

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

/** From the average colour of a BlurHash. */
export function pageAccent(placeholder: string | undefined): Accent | undefined {
  if (!placeholder || placeholder.length < 6) return
  const [r = 0, g = 0, b = 0] = getBlurHashAverageColor(placeholder).map((channel) => channel / 255)
  const max = Math.max(r, g, b)
  const min = Math.min(r, g, b)
  const chroma = max - min
  let turn = 0
  if (chroma > 0) turn = max === r ? ((g - b) / chroma) % 6 : max === g ? (b - r) / chroma + 2 : (r - g) / chroma + 4
  const hue = Math.round((turn * 60 + 360) % 360)
  const saturation = chroma && (chroma / (1 - Math.abs(max + min - 1))) * 100
  const strength = Math.round(clamp(saturation, 38, 78))
  return {
    acc: `hsl(${hue} ${strength}% 70%)`,
    wash: `hsl(${hue} ${Math.min(45, strength)}% 15%)`,
    glow: `hsl(${hue} ${Math.min(45, Math.round(chroma * 140))}% 13%)`,
  }
}

/** Without an accent of its own the page keeps the usual one. */
type Tint = Pick<Accent, 'wash'> & Partial<Accent>

let tint: Tint | undefined

/** Colours the whole page until the returned function is called; a newer tint stays. */
export function tintPage(accent: Tint): () => void {
  const { style } = document.documentElement
  tint = accent
  style.setProperty('--acc', accent.acc ?? '')
  style.setProperty('--wash', accent.wash)
  return () => {
    if (tint !== accent) return
    style.removeProperty('--acc')
    style.removeProperty('--wash')
  }
}
