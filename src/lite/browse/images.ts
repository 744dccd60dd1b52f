import type { ImageRecord } from '#core/api/records.ts'
import type { LibraryItem } from '#library/records.ts'
import { h } from '../dom.ts'
import { createTimer } from '../scope.ts'
import type { BrowseContext, BrowseHost } from './context.ts'

const SLOW_MS = 5000

export function imageUrl({ api, imageGrant }: BrowseHost, image: ImageRecord | undefined, width: number) {
  const grant = imageGrant()
  return (
    image && `${api}/img/${encodeURIComponent(image.ref)}?w=${width}${grant ? `&g=${encodeURIComponent(grant)}` : ''}`
  )
}

export function posterUrl(host: BrowseHost, item: Pick<LibraryItem, 'image' | 'request_poster'>, width: number) {
  const { image, request_poster } = item
  if (!request_poster) return imageUrl(host, image, width)
  return `${host.api}/discover/image/${encodeURIComponent(request_poster.ref)}?w=${width}`
}

/** An image that takes itself out of the page when it fails. A slow one is given up only with its server. */
export function loadImage(
  ctx: BrowseContext,
  address: string,
  size: { width: number; height: number },
  done?: () => void,
) {
  const image = h('img', { alt: '', ...size, src: address })
  const slow = createTimer(ctx)
  function end(arrived: boolean): void {
    slow.clear()
    if (!arrived) {
      image.removeAttribute('src')
      image.remove()
    }
    done?.()
  }
  image.onload = () => end(true)
  image.onerror = () => end(false)
  slow.set(SLOW_MS, async () => {
    if ((await ctx.host.confirmLoss()) && !image.complete) end(false)
  })
  // Pictures that have been scrolled past would hold up those in view, and the next page of titles too.
  ctx.own(() => image.complete || image.removeAttribute('src'))
  return image
}
