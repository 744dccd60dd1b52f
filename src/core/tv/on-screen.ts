import type { Rect } from './manager.ts'

/** The place an element takes in the layout, without the scaling that marks the focus. */
export function layoutRect(element: HTMLElement): Rect {
  const box = element.getBoundingClientRect()
  const { offsetWidth: width, offsetHeight: height } = element
  return { left: box.left + (box.width - width) / 2, top: box.top + (box.height - height) / 2, width, height }
}

/** Whether it has left the screen, or the row it stands in has been scrolled past it by half at least. */
export function isOutOfSight(element: HTMLElement): boolean {
  const { left, width, top, height } = layoutRect(element)
  if (top + height <= 0 || top >= innerHeight) return true
  const centre = left + width / 2
  for (let row = element.parentElement; row; row = row.parentElement) {
    if (row.scrollWidth <= row.clientWidth || getComputedStyle(row).overflowX === 'visible') continue
    const edge = row.getBoundingClientRect()
    return centre < edge.left || centre > edge.right
  }
  return false
}
