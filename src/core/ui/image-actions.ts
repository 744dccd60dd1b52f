import type { Action } from 'svelte/action'
import { connectivity } from '../app/connectivity.svelte.ts'
import { serverBase } from '../app/server.ts'
import { DEFAULT_DEADLINE_MS } from '../plain/deadline.ts'

const isOwn = (address: string) =>
  address !== '' && new URL(address, document.baseURI).origin === new URL(serverBase()).origin

/**
 * Browsers wait for an image of a lost server for minutes. Once the loss is confirmed the image
 * gets its error, so that the owner shows what it has instead.
 */
export const imageDeadline: Action<HTMLImageElement, string | undefined> = (image, address) => {
  let generation = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let observer: IntersectionObserver | undefined

  const reset = () => {
    generation++
    clearTimeout(timer)
    observer?.disconnect()
    observer = undefined
  }

  const watch = () => {
    if (image.complete) return
    const watched = generation
    timer = setTimeout(async () => {
      if (image.complete) return
      await connectivity.confirmLoss(connectivity.recovered)
      if (connectivity.unreachable && watched === generation && !image.complete) image.dispatchEvent(new Event('error'))
    }, DEFAULT_DEADLINE_MS)
  }

  const start = (next: string | undefined) => {
    reset()
    if (!next || !isOwn(next)) return
    if (image.loading !== 'lazy' || !('IntersectionObserver' in globalThis)) return watch()
    // The browser has not asked for it before it comes near the view.
    observer = new IntersectionObserver((entries) => {
      if (!entries.some((entry) => entry.isIntersecting)) return
      observer?.disconnect()
      watch()
    })
    observer.observe(image)
  }

  image.addEventListener('load', reset)
  image.addEventListener('error', reset)
  start(address)
  return {
    update: start,
    destroy() {
      reset()
      image.removeEventListener('load', reset)
      image.removeEventListener('error', reset)
    },
  }
}

export interface StoredPicture {
  data: BlobPart
  type: string
}

/** Shows picture bytes that are stored on the device. */
export const posterImage: Action<HTMLImageElement, StoredPicture | undefined> = (image, picture) => {
  let shown: string | undefined
  let data: StoredPicture['data'] | undefined
  const show = (next: StoredPicture | undefined) => {
    if (next && next.data === data) return
    data = next?.data
    const previous = shown
    shown = next && URL.createObjectURL(new Blob([next.data], { type: next.type }))
    if (shown) image.src = shown
    else image.removeAttribute('src')
    if (previous) URL.revokeObjectURL(previous)
  }
  show(picture)
  return { update: show, destroy: () => show(undefined) }
}
