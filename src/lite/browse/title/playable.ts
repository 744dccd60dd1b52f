import type { LibraryItem } from '#library/records.ts'
import { FRESH_MS } from '#playback/told-place.ts'
import { dim, fill, listen } from '../../dom.ts'
import type { ScreenHost, StartResult } from '../../host.ts'
import { bumpLibrary } from '../changes.ts'
import { type BrowseContext, getJson } from '../context.ts'
import { itemLink } from '../items.ts'
import { loadScreen } from '../screen.ts'

export const getItem = (host: ScreenHost, item_id: string) =>
  getJson(host, 'GET /items/{item_id}', { path: { item_id } })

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

/** A press on a button whose position is out of date: it waits for the new one, and counts then. */
class HeldPress {
  #ctx: BrowseContext
  isHolding = false
  #id: string | undefined

  constructor(ctx: BrowseContext) {
    this.#ctx = ctx
    ctx.own(listen(ctx.main, 'click', (event) => this.#take(event), true))
  }

  hold(): void {
    this.isHolding = true
  }

  /** The press is dropped when the focus has moved on, or its button has gone. */
  release(): void {
    const { live, host } = this.#ctx
    const id = this.#id
    this.isHolding = false
    this.#id = undefined
    if (live() && id && id === host.focus.current?.id) host.focus.handle('select')
  }

  #take(event: Event): void {
    const button = this.isHolding && (event.target as Element).closest('button')
    if (!button) return
    event.stopPropagation()
    // Safari does not focus what is tapped.
    button.focus()
    this.#id = this.#ctx.host.focus.current?.id
  }
}

/** A start that came before its title's screen, which tells when it fails. */
let early: { address: string; start: Promise<StartResult> } | undefined

export function playEarly({ host }: BrowseContext, { id, watch }: LibraryItem): void {
  early = { address: location.href, start: host.play(id, watch?.position_s ?? 0) }
}

/**
 * Loads a screen that offers to play, again after every playback, and before a press when it has stood for long, as on
 * a TV that was off: its buttons would otherwise go back to the old position, and the next report would overwrite the
 * new one.
 */
export function loadPlayable<T>(
  ctx: BrowseContext,
  load: () => Promise<T>,
  draw: (view: BrowseContext, data: T, starter: Starter) => void,
): void {
  const { host } = ctx
  const notice = dim('', 'alert')

  async function follow(start: Promise<StartResult>): Promise<void> {
    fill(notice)
    if (await start) fill(notice, host.t('liteplay.error'))
  }

  const playFrom = (item: LibraryItem, position: number) => follow(host.play(item.id, position))
  let readAt = 0
  const loader = loadScreen(ctx, {
    load() {
      readAt = Date.now()
      return load()
    },
    draw: (view, data) => draw(view, data, { notice, playFrom }),
  })
  if (early?.address === location.href) void follow(early.start)
  early = undefined

  async function renew(saved?: Promise<void>): Promise<void> {
    press.hold()
    await saved
    // The list that led here shows how much has been watched.
    bumpLibrary()
    if (ctx.live()) await loader.refresh()
    press.release()
  }
  ctx.own(host.onStopped(renew))
  // Before the press is looked at, so that it is held. What is being saved or read already is waited for.
  ctx.own(listen(ctx.main, 'click', () => void (press.isHolding || Date.now() - readAt < FRESH_MS || renew()), true))
  const press = new HeldPress(ctx)
}
