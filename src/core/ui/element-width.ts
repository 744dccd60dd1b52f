type Report = (width: number) => void

const reports = new Map<Element, Report>()
const measured = new Map<Element, number>()
let frame = 0

// One observer for all pictures: a grid of hundreds is told in a single call.
const observer =
  typeof ResizeObserver === 'function'
    ? new ResizeObserver((entries) => {
        for (const { target, contentRect } of entries) measured.set(target, contentRect.width)
        if (!frame) frame = requestAnimationFrame(deliver)
      })
    : undefined

function deliver(): void {
  frame = 0
  for (const [element, width] of measured) if (width > 0) reports.get(element)?.(width)
  measured.clear()
}

/** Reports an element's width at most once a frame, never 0; answers how to stop. */
export function observeWidth(element: Element, report: Report): () => void {
  reports.set(element, report)
  observer?.observe(element)
  return () => {
    observer?.unobserve(element)
    reports.delete(element)
    measured.delete(element)
  }
}
