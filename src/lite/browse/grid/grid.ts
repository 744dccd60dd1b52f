import { gridColumns, type Range } from '#core/lists/grid-window.ts'
import { tvKeyAction } from '#core/tv/keys.ts'
import type { LibraryItem } from '#library/records.ts'
import { fill, h, listen } from '../../dom.ts'
import { createScope } from '../../scope.ts'
import { itemCard } from '../card.ts'
import type { BrowseContext } from '../context.ts'
import { reach } from '../controls.ts'
import { itemLink } from '../items.ts'
import { keyOf, type Listing } from './listing.ts'

const CELL_WIDTH = 200
const GAP = 20
/** On a phone two cards share the width, and their posters get lower with them. */
const NARROWEST = 120
const POSTER_RATIO = 1.5
/** Below a poster, in units of the page's text size: two lines of a name, one of details, and the space around them. */
const TEXT_HEIGHT = 5.75
/** Kept on each side of what is in view, and of the focus. */
const SPARE_ROWS = 2

interface Cell {
  item: LibraryItem
  box: HTMLElement
  link: HTMLAnchorElement
  /** Lives as long as the cell is in the page. */
  ctx: BrowseContext & { end(): void }
}

export const cardId = (index: number): string => `main:g${index}`

/** Virtual scrolling: as tall as all titles of a listing, with cards only near the view and the focus. */
export class Grid {
  /** Of the card that was pressed last. */
  openedKey: string | undefined
  #ctx: BrowseContext
  #box: HTMLElement
  #listing: Listing
  #cells = new Map<number, Cell>()
  #columns = 1
  #cellWidth = CELL_WIDTH
  #rowHeight = 0
  #frame = 0
  /** Presses of Down that have run ahead of the loaded titles. */
  #owedRows = 0

  constructor(ctx: BrowseContext, box: HTMLElement, listing: Listing) {
    this.#ctx = ctx
    this.#box = box
    this.#listing = listing
    for (const type of ['scroll', 'resize']) ctx.own(listen(window, type, () => this.#drawSoon()))
    ctx.own(listen<KeyboardEvent>(box, 'keydown', (event) => this.#onKey(event)))
    ctx.own(() => {
      cancelAnimationFrame(this.#frame)
      for (const index of this.#cells.keys()) this.#unmount(index)
    })
  }

  draw(): void {
    if (!this.#ctx.live()) return
    const { items, total } = this.#listing
    const { width, top } = this.#box.getBoundingClientRect()
    const cellWidth = Math.min(CELL_WIDTH, Math.max(NARROWEST, (width - GAP) / 2))
    const textSize = Number.parseFloat(getComputedStyle(document.documentElement).fontSize)
    const rowHeight = cellWidth * POSTER_RATIO + TEXT_HEIGHT * textSize
    const { columns } = gridColumns(width, cellWidth, GAP)
    const rows = Math.ceil(total / columns)
    const endRow = Math.ceil((innerHeight - top) / rowHeight) + SPARE_ROWS
    this.#box.style.height = `${rows * rowHeight}px`
    if (columns !== this.#columns || cellWidth !== this.#cellWidth || rowHeight !== this.#rowHeight) {
      this.#columns = columns
      this.#cellWidth = cellWidth
      this.#rowHeight = rowHeight
      this.#box.style.setProperty('--card', `${cellWidth}px`)
      for (const [index, { box }] of this.#cells) this.#place(box, index)
    }

    const windows: Range[] = [[Math.floor(-top / rowHeight) - SPARE_ROWS, endRow]]
    const focused = this.#focused()
    if (focused !== undefined) windows.push([this.#rowOf(focused) - SPARE_ROWS, this.#rowOf(focused) + SPARE_ROWS + 1])
    const wanted = new Map<number, LibraryItem>()
    for (const [first, end] of windows) {
      const from = Math.max(0, first) * columns
      const slice = items.slice(from, Math.max(0, Math.min(end, rows)) * columns)
      for (const [n, item] of slice.entries()) wanted.set(from + n, item)
    }

    for (const [index, { item }] of this.#cells) {
      const now = wanted.get(index)
      if (!now || keyOf(now) !== keyOf(item)) this.#unmount(index)
    }
    for (const [index, item] of wanted) this.#show(index, item)
    if (items.length < total && Math.min(rows, endRow) * columns > items.length - SPARE_ROWS * columns) {
      void this.#loadMore()
    }
  }

  /** Draws a listing whose titles may have moved. The focus stays with its title; answers false when that is gone. */
  redraw(): boolean {
    const cell = this.#cells.get(this.#focused() ?? -1)
    this.draw()
    if (!cell || cell.ctx.live()) return true
    const index = this.indexOf(keyOf(cell.item))
    return index >= 0 && this.focusCard(index)
  }

  indexOf(key: string | undefined): number {
    return this.#listing.items.findIndex((item) => keyOf(item) === key)
  }

  focusCard(index: number): boolean {
    if (!this.#cells.has(index)) {
      scrollBy(0, this.#box.getBoundingClientRect().top + this.#rowOf(index) * this.#rowHeight)
      this.draw()
    }
    return this.#ctx.host.focus.focusItem(cardId(index))
  }

  #rowOf(index: number): number {
    return Math.floor(index / this.#columns)
  }

  #focused(): number | undefined {
    return [...this.#cells].find(([, { link }]) => link === document.activeElement)?.[0]
  }

  #drawSoon(): void {
    this.#frame ||= requestAnimationFrame(() => {
      this.#frame = 0
      this.draw()
    })
  }

  #place({ style }: HTMLElement, index: number): void {
    style.left = `${(index % this.#columns) * (this.#cellWidth + GAP)}px`
    style.top = `${this.#rowOf(index) * this.#rowHeight}px`
  }

  #show(index: number, item: LibraryItem): void {
    const cell = this.#cells.get(index)
    if (!cell) return void this.#cells.set(index, this.#mount(index, item))
    if (cell.item !== item && JSON.stringify(cell.item) !== JSON.stringify(item)) {
      // The link itself stays, as it may have the focus.
      const card = itemCard(cell.ctx, item, itemLink(item) ?? '')
      cell.link.href = card.href
      fill(cell.link, ...card.childNodes)
    }
    cell.item = item
  }

  #mount(index: number, item: LibraryItem): Cell {
    const ctx = { ...this.#ctx, ...createScope() }
    const link = reach(ctx, itemCard(ctx, item, itemLink(item) ?? ''), cardId(index))
    const box = h('div', { role: 'listitem' }, link)
    listen(link, 'focus', () => this.draw())
    listen(link, 'click', () => {
      this.openedKey = keyOf(item)
    })
    this.#place(box, index)
    // Tab and screen readers go by the order in the page, also after scrolling up.
    const next = Math.min(...[...this.#cells.keys()].filter((other) => other > index))
    this.#box.insertBefore(box, this.#cells.get(next)?.box ?? null)
    return { item, box, link, ctx }
  }

  #unmount(index: number): void {
    const cell = this.#cells.get(index)
    this.#cells.delete(index)
    cell?.ctx.end()
    cell?.box.remove()
  }

  async #loadMore(): Promise<void> {
    if (this.#listing.isLoading || !this.#listing.hasMore) return
    if (await this.#listing.loadMore()) this.draw()
    else this.#owedRows = 0
    this.#moveOwed()
  }

  #waitsForRow(): boolean {
    const { items, hasMore } = this.#listing
    return hasMore && (this.#focused() ?? Number.NaN) + this.#columns >= items.length
  }

  #onKey(event: KeyboardEvent): void {
    const action = tvKeyAction(event)
    if (action !== 'down') this.#owedRows = 0
    else if (this.#waitsForRow()) {
      event.preventDefault()
      this.#owedRows++
      void this.#loadMore()
    }
  }

  #moveOwed(): void {
    for (; this.#owedRows > 0 && !this.#waitsForRow(); this.#owedRows--) {
      const from = this.#focused()
      if (from !== undefined) this.focusCard(Math.min(from + this.#columns, this.#listing.items.length - 1))
    }
    if (this.#owedRows > 0) void this.#loadMore()
  }
}
