import { weakDevice } from '#core/tv/device.ts'

/** A rectangle of the window, in pixels. */
export interface Dock {
  left: number
  top: number
  width: number
  height: number
}

const FOLD_MS = 240

const px = (value: number) => `${value}px`
const wholeWindow = (): Dock => ({ left: 0, top: 0, width: innerWidth, height: innerHeight })

/** The video in a box of its own, which floats over the page and is never moved within it. */
export class PictureBox {
  readonly box = document.createElement('div')
  readonly video = document.createElement('video')
  #last: { full: boolean; place: Dock } | undefined

  constructor() {
    this.box.id = 'player-host'
    this.box.setAttribute('role', 'region')
    this.video.playsInline = true
    this.video.preload = 'auto'
    const look = { display: 'block', width: '100%', height: '100%', objectFit: 'contain', background: '#000' }
    Object.assign(this.video.style, look)
    this.box.append(this.video)
  }

  show(): void {
    if (!this.box.isConnected) document.body.append(this.box)
  }

  remove(): void {
    this.box.remove()
    this.#last = undefined
  }

  /** Over the whole window, or in a dock just above the mini player's card; without a place it is not seen. */
  layOut(place: 'full' | Dock | undefined): void {
    const { style } = this.box
    if (!place) {
      style.cssText = 'position: fixed; width: 0; height: 0; visibility: hidden'
      return
    }
    style.cssText = 'position: fixed; overflow: hidden'
    const full = place === 'full'
    const next = full ? wholeWindow() : place
    if (full) Object.assign(style, { inset: '0', zIndex: '59' })
    else {
      const { left, top, width, height } = place
      Object.assign(style, { left: px(left), top: px(top), width: px(width), height: px(height) })
      // Presses are for the card below.
      Object.assign(style, { zIndex: '51', borderRadius: '9px', pointerEvents: 'none' })
    }
    if (this.#last && this.#last.full !== full) this.#glide(this.#last.place, next)
    this.#last = { full, place: next }
  }

  /** Between the two places, so that one sees where the picture went. */
  #glide(from: Dock, to: Dock): void {
    if (weakDevice || matchMedia('(prefers-reduced-motion: reduce)').matches) return
    const x = from.left + from.width / 2 - to.left - to.width / 2
    const y = from.top + from.height / 2 - to.top - to.height / 2
    const scale = Math.min(from.width / to.width, from.height / to.height)
    this.box.animate([{ transform: `translate(${px(x)}, ${px(y)}) scale(${scale})` }, { transform: 'none' }], {
      duration: FOLD_MS,
      easing: 'cubic-bezier(0.2, 0.7, 0.2, 1)',
    })
  }
}
