import { device } from '#core/tv/device.ts'
import { focusable } from '#core/tv/focus.ts'

/**
 * Focuses a heading that a link leads to, and keeps it in view while the groups above it are still arriving.
 * Answers the undo.
 */
export function revealHeading(heading: HTMLElement): () => void {
  // The remote goes on from here, not from where the screen usually starts.
  const stop = focusable(heading, { group: 'main', id: 'notify:heading', aside: true })
  heading.dataset.rest = ''
  heading.focus()

  const growth = new ResizeObserver(() => heading.scrollIntoView({ block: device.tv ? 'center' : 'start' }))
  growth.observe(document.body)
  const listening = new AbortController()
  for (const move of ['wheel', 'pointerdown', 'keydown']) {
    addEventListener(move, () => growth.disconnect(), { capture: true, passive: true, signal: listening.signal })
  }

  return () => {
    growth.disconnect()
    listening.abort()
    stop?.destroy?.()
  }
}
