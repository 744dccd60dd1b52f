import type { Page } from 'playwright-core'

interface LayoutShift extends PerformanceEntry {
  sources: { node: Node | null; previousRect: DOMRectReadOnly; currentRect: DOMRectReadOnly }[]
}

declare global {
  interface Window {
    movedByItself?: { at: number; what: string }[]
    /** When letters of the page's own font arrived. */
    lettersCame?: number[]
  }
}

/** Less nobody misses, and words sidle while their neighbours find their letters. */
const LEAST = { across: 24, down: 8 }
/** So soon after new letters a line is as wide as it will stay. */
const LETTERS_MS = 250

/** Has every document of the page note what moves while nobody presses anything. */
export const watchMoves = (page: Page): Promise<unknown> =>
  page.addInitScript((least) => {
    const moved: NonNullable<Window['movedByItself']> = []
    const letters: number[] = []
    window.movedByItself = moved
    window.lettersCame = letters
    document.fonts.addEventListener('loadingdone', () => letters.push(performance.now()))
    new PerformanceObserver((list) => {
      for (const { startTime: at, sources } of list.getEntries() as LayoutShift[]) {
        for (const { node, previousRect, currentRect } of sources) {
          // A badge on a picture may say something new.
          if (node?.parentElement?.closest('.art')) continue
          // What keeps its right edge has only grown.
          const grown = currentRect.right === previousRect.right && currentRect.right < innerWidth
          const across = grown ? 0 : Math.round(currentRect.left - previousRect.left)
          const down = Math.round(currentRect.top - previousRect.top)
          if (Math.abs(across) <= least.across && Math.abs(down) <= least.down) continue
          const text = node?.textContent?.trim() || (node instanceof Element ? node.outerHTML : 'gone since')
          moved.push({ at, what: `moves by ${across}, ${down} px: ${text.slice(0, 80)}` })
        }
      }
    }).observe({ type: 'layout-shift', buffered: true })
  }, LEAST)

export const movesOf = (page: Page): Promise<string[]> =>
  page.evaluate(
    (soon) =>
      (window.movedByItself ?? [])
        .filter(({ at }) => !window.lettersCame?.some((came) => Math.abs(came - at) < soon))
        .map(({ what }) => what),
    LETTERS_MS,
  )
