import { withDeadline } from '#core/plain/deadline.ts'

/** A page that was never shown may load no media at all. */
const CLIP_MS = 2000

/** 25 ms of nothing: one channel, 8 bits, 8000 Hz. */
function silentClip(): string {
  const samples = 200
  const wave = new Uint8Array(44 + samples).fill(128, 44)
  const view = new DataView(wave.buffer)
  const text = (at: number, value: string) => {
    for (let i = 0; i < value.length; i++) wave[at + i] = value.charCodeAt(i)
  }
  text(0, 'RIFF')
  view.setUint32(4, 36 + samples, true)
  text(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, 1, true)
  view.setUint32(24, 8000, true)
  view.setUint32(28, 8000, true)
  view.setUint16(32, 1, true)
  view.setUint16(34, 8, true)
  text(36, 'data')
  view.setUint32(40, samples, true)
  return URL.createObjectURL(new Blob([wave], { type: 'audio/wav' }))
}

/** Browsers let an element sound by itself only after it has played in answer to a press. */
export class SoundLock {
  #open = false
  #clip: string | undefined
  #loading: Promise<unknown> = Promise.resolve()

  /** Plays silence in the idle elements, so that the next track may start without a press. */
  open(elements: HTMLMediaElement[]): void {
    if (this.#open) return
    this.#open = true
    this.#clip ??= silentClip()
    const clip = this.#clip
    const idle = elements.filter((element) => !element.hasAttribute('src') || this.holdsClip(element))
    const plays = idle.map((element) => {
      if (!this.holdsClip(element)) element.src = clip
      return element.play().then(
        () => {
          // The clip stays until its slot is needed: unloaded now, it makes Chromium pause a track that just begins.
          if (this.holdsClip(element)) element.pause()
        },
        (error: Error) => {
          if (error.name === 'NotAllowedError') this.#open = false
        },
      )
    })
    this.#loading = withDeadline(() => Promise.all(plays), CLIP_MS).catch(() => {})
  }

  holdsClip(element: HTMLMediaElement): boolean {
    return element.src === this.#clip
  }

  /** WebKit on GStreamer can lock up the whole page when the clip is taken away while it loads. */
  untilClipLoaded(): Promise<unknown> {
    return this.#loading
  }
}
