import { decodeBlurHash, getBlurHashAverageColor } from 'fast-blurhash'
import type { Action } from 'svelte/action'
import { weakDevice } from '../tv/device.ts'
import { isScrolling } from './scrolling.ts'

const DIGITS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz#$%*+,-.:;=?@[]^_{|}~'

function isValid(hash: string): boolean {
  if (hash.length < 6) return false
  const size = DIGITS.indexOf(hash.charAt(0))
  return hash.length === 4 + 2 * ((size % 9) + 1) * (Math.floor(size / 9) + 1)
}

/** RGBA pixels; nothing for text that is no BlurHash. */
export const decodeBlurhash = (hash: string, width: number, height: number): Uint8ClampedArray | undefined =>
  isValid(hash) ? decodeBlurHash(hash, width, height) : undefined

/** The average colour as a CSS colour; empty for text that is no BlurHash. */
export const blurhashAverage = (hash: string): string =>
  hash.length < 6 ? '' : `rgb(${getBlurHashAverageColor(hash).join(' ')})`

const PAINT_WIDTH = 16

/** A painted BlurHash as a CSS image; empty when it cannot be painted. */
export function placeholderImage(hash: string, ratio: number): string {
  try {
    const height = Math.max(1, Math.round(PAINT_WIDTH / ratio))
    const pixels = decodeBlurhash(hash, PAINT_WIDTH, height)
    const canvas = document.createElement('canvas')
    canvas.width = PAINT_WIDTH
    canvas.height = height
    const context = canvas.getContext('2d')
    if (!pixels || !context) return ''
    const image = context.createImageData(PAINT_WIDTH, height)
    image.data.set(pixels)
    context.putImageData(image, 0, 0)
    return `url(${canvas.toDataURL()})`
  } catch {
    return ''
  }
}

interface Job {
  hash: string
  ratio: number
  done: (paint: string) => void
  cancelled: boolean
}

const CACHE_LIMIT = 500
const SLICE_MS = 6
const IDLE_LEFT_MS = 2

/** Paints placeholders in idle time, in slices too short to be felt while scrolling. */
export class PlaceholderQueue {
  #cache = new Map<string, string>()
  #jobs: Job[] = []
  #scheduled = false
  #paint: typeof placeholderImage

  constructor(paint = placeholderImage) {
    this.#paint = paint
  }

  cached(hash: string, ratio: number): string | undefined {
    return this.#cache.get(`${hash}@${ratio}`)
  }

  /** Answers how to take the job back. */
  add(hash: string, ratio: number, done: (paint: string) => void): () => void {
    const job: Job = { hash, ratio, done, cancelled: false }
    this.#jobs.push(job)
    this.#schedule()
    return () => {
      job.cancelled = true
    }
  }

  #schedule(): void {
    if (this.#scheduled) return
    this.#scheduled = true
    if (typeof requestIdleCallback === 'function') {
      requestIdleCallback((idle) => this.#run(() => idle.timeRemaining() < IDLE_LEFT_MS), { timeout: 300 })
    } else {
      setTimeout(() => {
        const start = performance.now()
        this.#run(() => performance.now() - start > SLICE_MS)
      }, 16)
    }
  }

  #run(isOver: () => boolean): void {
    this.#scheduled = false
    for (let job = this.#jobs.shift(); job; job = this.#jobs.shift()) {
      if (job.cancelled) continue
      job.done(this.#painted(job))
      if (isOver()) break
    }
    if (this.#jobs.length > 0) this.#schedule()
  }

  #painted({ hash, ratio }: Job): string {
    const known = this.cached(hash, ratio)
    if (known !== undefined) return known
    const paint = this.#paint(hash, ratio)
    if (this.#cache.size > CACHE_LIMIT) this.#cache.clear()
    this.#cache.set(`${hash}@${ratio}`, paint)
    return paint
  }
}

export const placeholderQueue = new PlaceholderQueue()

export interface Placeholder {
  hash: string | undefined
  /** Width divided by height. */
  ratio: number
}

/** Paints a BlurHash behind an element; weak devices get its average colour. */
export const blurhashPlaceholder: Action<HTMLElement, Placeholder> = (element, placeholder) => {
  let cancel: (() => void) | undefined

  const show = (paint: string) => {
    const painted = paint.startsWith('url(')
    element.style.backgroundImage = painted ? paint : ''
    if (!painted) element.style.backgroundColor = paint
  }

  const apply = ({ hash, ratio }: Placeholder) => {
    cancel?.()
    element.style.backgroundImage = ''
    if (!hash) return
    // While the page moves, the picture may well be here before there is time for more than a colour.
    const hurried = weakDevice || isScrolling()
    if (hurried) element.style.backgroundColor = blurhashAverage(hash)
    if (weakDevice) return
    const known = hurried ? undefined : placeholderQueue.cached(hash, ratio)
    if (known === undefined) cancel = placeholderQueue.add(hash, ratio, show)
    else show(known)
  }

  apply(placeholder)
  return { update: apply, destroy: () => cancel?.() }
}
