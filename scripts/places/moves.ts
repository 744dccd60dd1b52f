import type { Page } from 'playwright-core'

interface LayoutShift extends PerformanceEntry {
  sources: { node: Node | null; previousRect: DOMRectReadOnly; currentRect: DOMRectReadOnly }[]
}

declare global {
  interface Window {
    movedByItself?: { at: number; what: string }[]
    /** When letters of the page's own font came: the frame before that was known, and the one after it. */
    lettersCame?: { from: number; to: number }[]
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
    const letters: NonNullable<Window['lettersCame']> = []
    window.movedByItself = moved
    window.lettersCame = letters
    // Each file of letters shows as it comes; "loadingdone" tells of the last one only.
    const awaited = new Set<FontFace>()
    document.fonts.addEventListener('loading', () => {
      for (const face of document.fonts) {
        if (awaited.has(face)) continue
        awaited.add(face)
        face.loaded.then(
          () => {
            const came = { from: Number(document.timeline.currentTime), to: Number.POSITIVE_INFINITY }
            letters.push(came)
            requestAnimationFrame(() => {
              came.to = performance.now()
            })
          },
          () => {},
        )
      }
    })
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
        .filter(({ at }) => !window.lettersCame?.some(({ from, to }) => at > from - soon && at < to + soon))
        .map(({ what }) => what),
    LETTERS_MS,
  )
