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
  overscan: number
}

/** The rows to draw, the last one not included. */
export function rowsInView({ rows, rowHeight, above, viewHeight, overscan }: View): [from: number, to: number] {
  const first = Math.floor(above / rowHeight)
  const last = Math.ceil((above + viewHeight) / rowHeight)
  return [Math.max(0, Math.min(rows - 1, first - overscan)), Math.min(rows, Math.max(1, last + overscan))]
}
