import type { Page } from 'playwright-core'

interface LayoutShift extends PerformanceEntry {
  sources: { node: Node | null; previousRect: DOMRectReadOnly; currentRect: DOMRectReadOnly }[]
}

declare global {
  interface Window {
    movedByItself?: string[]
  }
}

/** Has every document of the page note what moves up or down while nobody presses anything. */
export const watchMoves = (page: Page): Promise<unknown> =>
  page.addInitScript(() => {
    const moved: string[] = []
    window.movedByItself = moved
    const screen = () => document.querySelector('main')
    new PerformanceObserver((list) => {
      for (const { sources } of list.getEntries() as LayoutShift[]) {
        for (const { node, previousRect, currentRect } of sources) {
          const distance = Math.round(currentRect.top - previousRect.top)
          // A banner above it moves the screen as a whole, which is no fault of the screen.
          const isPart = screen()?.contains(node) && node?.parentNode !== screen()
          if (isPart && Math.abs(distance) > 8) moved.push(`${distance} px: ${node?.textContent?.trim().slice(0, 60)}`)
        }
      }
    }).observe({ type: 'layout-shift', buffered: true })
  })

export const movesOf = (page: Page): Promise<string[]> => page.evaluate(() => window.movedByItself ?? [])
