import type { LibraryItem, LibraryItemDetail } from '#library/records.ts'
import { dim, fill, listen } from '../../dom.ts'
import type { ScreenHost } from '../../host.ts'
import { type BrowseContext, getJson } from '../context.ts'
import { itemLink } from '../items.ts'
import { loadScreen } from '../screen.ts'

export const itemAt = (id: string): string => `/items/${encodeURIComponent(id)}`

export const getItem = (host: ScreenHost, id: string) => getJson<LibraryItemDetail>(host, itemAt(id))

/** Puts an item's own screen in the place of this one; answers whether it has one. */
export function redirect({ main, host }: BrowseContext, item: LibraryItem): boolean {
  const link = itemLink(item)
  if (link) host.go(link, true)
  else main.append(dim(host.text('litebrowse.gone')))
  return link !== undefined
}

/** A screen's way to start playback, with the line that tells of a start that failed. */
export interface Starter {
  notice: HTMLElement
  playFrom(item: LibraryItem, position: number): Promise<void>
}

/**
 * Loads a screen that offers to play, and again after every playback: its buttons would otherwise
 * go back to the old position, and the next report would overwrite the new one.
 */
export function loadPlayable<T>(
  ctx: BrowseContext,
  load: () => Promise<T>,
  draw: (view: BrowseContext, data: T, starter: Starter) => void,
): void {
  const { main, host } = ctx
  const { focus } = host
  const notice = dim('', 'alert')
  let isStale = false
  let heldPress: string | undefined
  let kept: string | undefined

  async function playFrom(item: LibraryItem, position: number): Promise<void> {
    fill(notice)
    if (await host.play(item.id, position)) fill(notice, host.t('liteplay.error'))
  }

  const loader = loadScreen(ctx, {
    async load() {
      const data = await load()
      kept = isStale ? focus.current?.id : undefined
      return data
    },
    draw(view, data) {
      draw(view, data, { notice, playFrom })
      if (kept && !focus.focusItem(kept)) focus.focusItem('main:play')
    },
  })

  function holdPress(event: Event): void {
    if (!isStale) return
    event.stopPropagation()
    heldPress = focus.current?.id
  }

  async function renew(saved: Promise<void>): Promise<void> {
    isStale = true
    await saved
    if (ctx.live()) await loader.refresh()
    isStale = false
    if (ctx.live() && heldPress && heldPress === focus.current?.id) focus.handle('select')
    heldPress = undefined
  }

  ctx.own(listen(main, 'click', holdPress, true))
  ctx.own(host.onStopped(renew))
}
