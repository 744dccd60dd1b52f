/*
 * Draws the home screen as rows of cards, all from one answer of the server. `homeScreen` leaves
 * loading, failures and repeats to `loadScreen`, which gives `drawRows` a fresh view for each
 * drawing. There an entry becomes a tile and the tiles of a row a section, added in the order of
 * the answer. Removing a title from the continue row loads the whole screen anew instead of taking
 * out one card.
 */
import { playPath } from '#core/ui/text.ts'
import type { HomeEntry, HomeRow, LibraryItem } from '#library/records.ts'
import { append, busyButton, button, fill, h, listen } from '../dom.ts'
import { createTimer } from '../scope.ts'
import { itemCard } from './card.ts'
import { type BrowseContext, getJson } from './context.ts'
import { initialFocus, reach } from './controls.ts'
import { itemLink } from './items.ts'
import { loadScreen, showNotice } from './screen.ts'

/**
 * Kinds that have a heading text; `section` passes over a row of another kind. The order here does
 * not decide the order on the screen.
 */
const ROW_KINDS = ['continue', 'new_films', 'new_series', 'watchlist', 'friends', 'recommended', 'because'] as const
/** As many as fill a screen. */
const FIRST_ROWS = 2
/** Of the next card, shown beside the focused one; in pixels. */
const PEEK = 120

function continueOptions(ctx: BrowseContext, item: LibraryItem, id: string, onRemoved: () => void): HTMLElement {
  const { host } = ctx
  const label = host.text('litebrowse.continue.options', { name: item.name })
  const opener = button('⋯', toggle, { class: 'open-options', 'aria-expanded': false, 'aria-label': label })
  const remover = busyButton(host.text('litebrowse.continue.remove'), remove, { class: 'btn' })
  const alert = h('small', { role: 'alert' })
  const panel = h('div', { class: 'panel', hidden: '' }, reach(ctx, remover, `${id}:remove`), alert)

  function toggle(): void {
    panel.hidden = !panel.hidden
    opener.setAttribute('aria-expanded', String(!panel.hidden))
    if (!panel.hidden) host.focus.focusItem(`${id}:remove`)
  }

  async function remove(): Promise<void> {
    fill(alert)
    const answer = await host
      .call('DELETE /me/continue/{item_id}', { path: { item_id: item.id } })
      .catch(() => undefined)
    // The view may have been drawn again or left while the call ran; then neither a reload nor an
    // error belongs to it.
    if (!ctx.live()) return
    if (answer?.ok) onRemoved()
    else fill(alert, host.text('litebrowse.continue.error'))
  }

  return h('div', { class: 'continue-options' }, reach(ctx, opener, `${id}:options`), panel)
}

/** Cards side by side, scrolled along by the focus. */
function cardRow(tiles: HTMLElement[]): HTMLElement {
  const row = h('div', { class: 'row' }, ...tiles)
  listen(row, 'focusin', ({ target }) => {
    const [card, view] = [(target as Element).getBoundingClientRect(), row.getBoundingClientRect()]
    const peek = Math.min(PEEK, (view.width - card.width) / 2)
    // In a view 1000 wide, a card from 860 to 1100 needs no move to the left, so the second part
    // scrolls by 1100 + 120 - 1000 = 220. The peek shrinks for a wide card, or both sides could
    // not be met at once.
    row.scrollLeft += Math.min(0, card.left - peek - view.left) || Math.max(0, card.right + peek - view.right)
  })
  return row
}

function drawRows(ctx: BrowseContext, rows: HomeRow[], onRemoved: () => void): void {
  const { main, host } = ctx
  const later = createTimer(ctx)
  let firstId: string | undefined

  function tile({ item: given, resume, next }: HomeEntry, id: string, continues: boolean): HTMLElement | undefined {
    const item = resume ? { ...given, watch: resume } : given
    const path = continues ? playPath(item.id) : itemLink(item)
    if (!path) return
    // Entries without a link leave gaps in the ids, so the first tile need not be `main:0:0`.
    firstId ??= id
    const card = reach(ctx, itemCard(ctx, item, path, continues), id)
    if (!continues) return card
    append(card, next && h('span', { class: 'continue-next' }, host.text('litebrowse.continue.next')))
    return h('div', { class: 'continue-tile' }, card, continueOptions(ctx, item, id, onRemoved))
  }

  function section(row: HomeRow, r: number): HTMLElement | undefined {
    const kind = ROW_KINDS.find((each) => each === row.kind)
    if (!kind) return
    // Several friends may watch one title, and the cards do not tell whose they are.
    const entries = row.items.filter(({ item }, i, all) => all.findIndex((each) => each.item.id === item.id) === i)
    const tiles = entries
      .map((entry, i) => tile(entry, `main:${r}:${i}`, kind === 'continue'))
      .filter((each) => each !== undefined)
    const heading = h('h2', { class: 'group' }, host.text(`litebrowse.row.${kind}`))
    return tiles.length > 0 ? h('section', { class: 'rowgroup' }, heading, cardRow(tiles)) : undefined
  }

  /** One more row in each frame: a slow TV shows the first ones while it makes the others. */
  function drawFrom(r: number, count: number): void {
    const row = rows[r]
    if (!row) return
    if (count === 0) return void requestAnimationFrame(() => later.set(0, () => drawFrom(r, 1)))
    const drawn = section(row, r)
    append(main, drawn)
    // A row that came out empty does not use up the count. The first two rows with tiles are thus
    // drawn before `drawFrom` returns, and a missing `firstId` below means that no row has any.
    drawFrom(r + 1, drawn ? count - 1 : count)
  }

  drawFrom(0, FIRST_ROWS)
  if (firstId) initialFocus(ctx, firstId)
  else showNotice(ctx, 'litebrowse.home.empty')
}

export function homeScreen(ctx: BrowseContext): void {
  const loader = loadScreen(ctx, {
    load: () => getJson(ctx.host, 'GET /me/home', { query: { limit: 12 } }),
    draw: (view, { rows }) => drawRows(view, rows, () => void loader.restart(true)),
  })
}
