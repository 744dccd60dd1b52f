/** How a grid of equal tiles fills a width; all in pixels. */
export function gridColumns(width: number, min: number, gap: number) {
  const columns = Math.max(1, Math.floor((width + gap) / (min + gap)))
  return { columns, tile: Math.max(0, (width - gap * (columns - 1)) / columns) }
}

export interface View {
  rows: number
  rowHeight: number
  /** How far the grid's top lies above that of the viewport; negative below it. */
  above: number
  viewHeight: number
}

/** The rows in view and `overscan` more on each side, the last one not included. */
export function rowsInView({ rows, rowHeight, above, viewHeight }: View, overscan = 0): Range {
  const first = Math.floor(above / rowHeight)
  const last = Math.ceil((above + viewHeight) / rowHeight)
  return [Math.max(0, Math.min(rows - 1, first - overscan)), Math.min(rows, Math.max(1, last + overscan))]
}

/** From the first to before the last. */
export type Range = [from: number, to: number]

/** What to draw next: all that is needed now, and of what is wanted soon only a few more on each side. */
export function drawTowards(drawn: Range, needed: Range, wanted: Range, step: number): Range {
  const within = (place: number) => Math.min(wanted[1], Math.max(wanted[0], place))
  return [Math.min(needed[0], within(drawn[0] - step)), Math.max(needed[1], within(drawn[1] + step))]
}
