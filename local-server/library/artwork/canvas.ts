/*
 * Builds an SVG picture as text, in two lists that only grow: definitions for gradients and clips,
 * and marks for the shapes that use them. A paint method stores a definition and returns a
 * reference such as url(#d0), which the caller passes as the paint of a drawing method. Marks are
 * kept in call order, so a later shape covers an earlier one, and svg() joins both lists with the
 * definitions first.
 */
import type { Random } from '../random.ts'
import type { Palette } from './colour.ts'

/** Offset from 0 to 1, colour, and how opaque it is (1 when left out). */
export type Stop = readonly [at: number, colour: string, opacity?: number]

/**
 * Rounds to one decimal to keep path text short: 12.345 becomes 12.3, and 7 stays 7.
 */
export const n = (value: number): string => String(Math.round(value * 10) / 10)

/** An SVG picture in the making. Sizes are given in hundredths of the shorter side: `c.u(5)`. */
export class Canvas {
  readonly w: number
  readonly h: number
  readonly random: Random
  readonly colours: Palette
  /** The colour behind the title, when it is plain. */
  ground: string | undefined
  #definitions: string[] = []
  #marks: string[] = []

  constructor(w: number, h: number, random: Random, colours: Palette) {
    this.w = w
    this.h = h
    this.random = random
    this.colours = colours
  }

  u(share: number): number {
    return (Math.min(this.w, this.h) * share) / 100
  }

  add(...marks: string[]): void {
    this.#marks.push(...marks)
  }

  #define(tag: string, attributes: string, content: string): string {
    // The number is taken before the push, so the first definition is d0. Removing entries from
    // the list would make ids repeat.
    const id = `d${this.#definitions.length}`
    this.#definitions.push(`<${tag} id="${id}" ${attributes}>${content}</${tag}>`)
    return `url(#${id})`
  }

  #stops = (stops: readonly Stop[]) =>
    stops
      .map(([at, colour, opacity = 1]) => {
        const see = opacity === 1 ? '' : ` stop-opacity="${Math.round(opacity * 1000) / 1000}"`
        return `<stop offset="${Math.round(at * 1000) / 1000}" stop-color="${colour}"${see}/>`
      })
      .join('')

  /** From top to bottom of what it fills, or along a line given in shares of it. */
  linear(stops: readonly Stop[], [x1, y1, x2, y2]: readonly number[] = [0, 0, 0, 1]): string {
    return this.#define('linearGradient', `x1="${x1}" y1="${y1}" x2="${x2}" y2="${y2}"`, this.#stops(stops))
  }

  radial(x: number, y: number, r: number, stops: readonly Stop[]): string {
    // In user space the centre and radius are in picture units, so haze can give the same x, y and
    // r to the gradient and to its disc.
    return this.#define(
      'radialGradient',
      `gradientUnits="userSpaceOnUse" cx="${n(x)}" cy="${n(y)}" r="${n(r)}"`,
      this.#stops(stops),
    )
  }

  clip(shape: string): string {
    return this.#define('clipPath', '', shape)
  }

  fill(paint: string): void {
    this.add(`<rect width="${this.w}" height="${this.h}" fill="${paint}"/>`)
  }

  path(d: string, paint: string, more = ''): void {
    this.add(`<path d="${d}" fill="${paint}"${more && ` ${more}`}/>`)
  }

  line(d: string, paint: string, width: number, more = ''): void {
    this.add(`<path d="${d}" fill="none" stroke="${paint}" stroke-width="${n(width)}"${more && ` ${more}`}/>`)
  }

  disc(x: number, y: number, r: number, paint: string, more = ''): void {
    this.add(`<circle cx="${n(x)}" cy="${n(y)}" r="${n(r)}" fill="${paint}"${more && ` ${more}`}/>`)
  }

  rect(x: number, y: number, w: number, h: number, paint: string, more = ''): void {
    this.add(`<rect x="${n(x)}" y="${n(y)}" width="${n(w)}" height="${n(h)}" fill="${paint}"${more && ` ${more}`}/>`)
  }

  /** Light that fades out around a point. */
  haze(x: number, y: number, r: number, colour: string, strength: number): void {
    // The squared fall-off leaves no visible rim: a strength of 0.5 gives 0.5, 0.32, 0.18, 0.08,
    // 0.02 and 0.
    const soft = [0, 0.2, 0.4, 0.6, 0.8, 1].map((at): Stop => [at, colour, strength * (1 - at) ** 2])
    this.disc(x, y, r, this.radial(x, y, r, soft))
  }

  svg(): string {
    return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${this.w} ${this.h}" width="${this.w}" height="${this.h}"><defs>${this.#definitions.join('')}</defs>${this.#marks.join('')}</svg>`
  }
}
