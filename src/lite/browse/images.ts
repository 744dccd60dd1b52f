import type { ImageRecord } from '#core/api/records.ts'
import { pictureAddress, pictureGrant } from '#core/plain/picture-address.ts'
import type { LibraryItem } from '#library/records.ts'
import { h } from '../dom.ts'
import { createTimer } from '../scope.ts'
import type { BrowseContext, BrowseHost } from './context.ts'

const SLOW_MS = 5000

const address = ({ api, imageGrant }: BrowseHost, folder: string, { ref }: ImageRecord, width: number) =>
  pictureAddress(api, `${folder}/${encodeURIComponent(ref)}`, `w=${width}`, pictureGrant(imageGrant()))

export const imageUrl = (host: BrowseHost, image: ImageRecord | undefined, width: number) =>
  image && address(host, 'img', image, width)

export const posterUrl = (
  host: BrowseHost,
  { image, request_poster }: Pick<LibraryItem, 'image' | 'request_poster'>,
  width: number,
) => (request_poster ? address(host, 'discover/image', request_poster, width) : imageUrl(host, image, width))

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
