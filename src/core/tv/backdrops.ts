/*
 * Collects the backdrops of the home rows' items, shuffles them and hands back at most 24, with
 * the items' names.
 */
import type { Features } from '../shell/features.ts'

export type LoadRows = Features['homeRows']

export interface Backdrop {
  ref: string
  name: string
}

const SAVER_MAX_BACKDROPS = 24

/** Pictures for the screensaver, each once, in an order of their own every time. */
export function saverBackdrops(rows: Awaited<ReturnType<LoadRows>>): Backdrop[] {
  const names = new Map<string, string>()
  for (const { item } of rows.flatMap((row) => row.items)) {
    if (item.backdrop && !names.has(item.backdrop.ref)) names.set(item.backdrop.ref, item.name)
  }
  const pictures = [...names].map(([ref, name]) => ({ ref, name }))
  // Swaps from the end down and draws from the places up to and including `last`, so that no order
  // is favoured.
  for (let last = pictures.length - 1; last > 0; last--) {
    const other = Math.floor(Math.random() * (last + 1))
    ;[pictures[last], pictures[other]] = [pictures[other] as Backdrop, pictures[last] as Backdrop]
  }
  // Cut after the shuffle, or pictures past the 24th could never appear.
  return pictures.slice(0, SAVER_MAX_BACKDROPS)
}
