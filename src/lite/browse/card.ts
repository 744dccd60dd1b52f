/*
 * Builds the link that stands for a title in a list, with its picture, request state, progress and
 * name. `itemCard` settles shape and picture first, as both decide how the image is loaded, then
 * puts the result of `progressBar` into the poster.
 */
import type { LibraryItem } from '#library/records.ts'
import { append, h } from '../dom.ts'
import type { BrowseContext } from './context.ts'
import { imageUrl, loadImage, posterUrl } from './images.ts'
import { requestText, resumePosition, subtitleOf } from './items.ts'

const IMAGE_WIDTH = 240
const PORTRAIT = { width: 200, height: 300 }
const LANDSCAPE = { width: 240, height: 135 }

export function progressBar(item: LibraryItem): HTMLElement | undefined {
  const [position, duration] = [resumePosition(item), item.watch?.duration_s]
  // A length of zero ends here too, before it could become a divisor.
  if (!position || !duration) return
  const played = h('span')
  // 1350 of 5400 seconds give 25%; a position beyond the end stays at 100%.
  played.style.width = `${Math.min(100, Math.round((100 * position) / duration))}%`
  return h('span', { class: 'bar', 'aria-hidden': true }, played)
}

export function itemCard(ctx: BrowseContext, item: LibraryItem, path: string, wide = false): HTMLAnchorElement {
  const { host } = ctx
  const isEpisode = item.kind === 'episode'
  const landscape = wide || isEpisode
  // An episode is landscape without being asked, but goes straight to `posterUrl`; other wide
  // cards try their backdrop first.
  const backdrop = landscape && !isEpisode ? item.backdrop : undefined
  const address = imageUrl(host, backdrop, IMAGE_WIDTH) ?? posterUrl(host, item, IMAGE_WIDTH)
  const subtitle = subtitleOf(host, item)

  const poster = h('span', { class: item.request ? 'poster pending' : 'poster' })
  if (address) {
    poster.classList.add('loading')
    poster.append(loadImage(ctx, address, landscape ? LANDSCAPE : PORTRAIT, () => poster.classList.remove('loading')))
  }
  append(poster, item.request && h('span', { class: 'request' }, requestText(host, item.request)), progressBar(item))
  return h(
    'a',
    { class: landscape ? 'card landscape' : 'card', href: host.href(path) },
    poster,
    h('span', { class: 'name' }, item.name),
    subtitle && h('span', { class: 'sub' }, subtitle),
  )
}
