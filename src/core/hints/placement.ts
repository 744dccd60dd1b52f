interface Size {
  width: number
  height: number
}

const GAP = 10
const MARGIN = 12

interface Placement {
  left: number
  top: number
  /** Which way it points, and how far from its left edge. */
  points: 'up' | 'down'
  tip: number
}

/** Where a bubble stands: above its anchor where there is room, else below, and always inside the window. */
export function placeBubble(
  anchor: Pick<DOMRect, 'left' | 'top' | 'bottom' | 'width'>,
  bubble: Size,
  window: Size,
): Placement {
  const above = anchor.top - GAP - bubble.height
  const fits = above >= MARGIN
  const centre = anchor.left + anchor.width / 2
  const left = Math.max(MARGIN, Math.min(window.width - bubble.width - MARGIN, centre - bubble.width / 2))
  return {
    left,
    top: fits ? above : Math.min(window.height - bubble.height - MARGIN, anchor.bottom + GAP),
    points: fits ? 'down' : 'up',
    tip: centre - left,
  }
}
