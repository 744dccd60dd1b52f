import type { Page } from 'playwright-core'

interface LayoutShift extends PerformanceEntry {
  sources: { node: Node | null; previousRect: DOMRectReadOnly; currentRect: DOMRectReadOnly }[]
}

declare global {
  interface Window {
    movedByItself?: string[]
  }
}

/** Less is a line that has found its letters: those of rarer alphabets come when a name needs them. */
const LEAST = { across: 24, down: 8 }

/** Has every document of the page note what moves while nobody presses anything. */
export const watchMoves = (page: Page): Promise<unknown> =>
  page.addInitScript((least) => {
    const moved: string[] = []
    window.movedByItself = moved
    new PerformanceObserver((list) => {
      for (const { sources } of list.getEntries() as LayoutShift[]) {
        for (const { node, previousRect, currentRect } of sources) {
          // What keeps its right edge has only grown.
          const grown = currentRect.right === previousRect.right && currentRect.right < innerWidth
          const across = grown ? 0 : Math.round(currentRect.left - previousRect.left)
          const down = Math.round(currentRect.top - previousRect.top)
          if (Math.abs(across) <= least.across && Math.abs(down) <= least.down) continue
          const text =
            node?.textContent?.trim().slice(0, 60) ||
            (node instanceof Element ? node.outerHTML.slice(0, 80) : 'gone since')
          moved.push(`moves by ${across}, ${down} px: ${text}`)
        }
      }
    }).observe({ type: 'layout-shift', buffered: true })
  }, LEAST)

export const movesOf = (page: Page): Promise<string[]> => page.evaluate(() => window.movedByItself ?? [])
