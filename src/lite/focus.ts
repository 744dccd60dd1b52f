import { isTextEntry } from '#core/tv/fields.ts'
import { type FocusAction, tvKeyAction } from '#core/tv/keys.ts'
import type { FocusManager, Rect } from '#core/tv/manager.ts'
import { isOutOfSight } from '#core/tv/on-screen.ts'
import { listen } from './dom.ts'

/** Of the screen's height, kept free above and below the focus so that what comes next shows. */
const MARGIN = 0.15
/** Of the screen's height: what a press scrolls, and the longest text that the focus may pass over. */
const READ = 0.5

function reveal(element: HTMLElement): void {
  const { top, height } = element.getBoundingClientRect()
  // A text may be longer than the screen: it is shown from its beginning.
  const bottom = top + Math.min(height, innerHeight / 2)
  const [highest, lowest] = [innerHeight * MARGIN, innerHeight * (1 - MARGIN)]
  // What fits on the first screen is shown with its headings.
  if (bottom + pageYOffset <= lowest) scrollTo(0, 0)
  else if (top < highest) scrollBy(0, top - highest)
  else if (bottom > lowest) scrollBy(0, bottom - lowest)
}

/** The banners lie over the page, at its foot. For the remote they go on past its edge: every row ends at them. */
function bannerRect(element: HTMLElement): Rect {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { left, top, width: width && width + 2 * innerWidth, height }
}

/** Lets the remote reach an element; answers how to take it out again. */
export function registerElement(manager: FocusManager, element: HTMLElement, group: string, id: string): () => void {
  const stopFollowing = listen(element, 'focus', () => manager.setCurrent(id))
  const unregister = manager.register({
    id,
    group,
    aside: false,
    disabled: () => false,
    rect: () => (group === 'up' ? bannerRect(element) : element.getBoundingClientRect()),
    outOfSight: () => isOutOfSight(element),
    activate: () => element.click(),
    focus() {
      element.focus()
      if (group === 'main') reveal(element)
    },
  })
  return () => {
    stopFollowing()
    unregister()
  }
}

/** A text has no control to focus: where one goes on past the screen, Up and Down scroll through it first. */
function scrollText(manager: FocusManager, action: FocusAction): boolean {
  const from = manager.reachable
  if (from?.group !== 'main' || (action !== 'up' && action !== 'down')) return false
  const isDown = action === 'down'
  const next = manager.next(action)
  if (next?.group === 'main') {
    const [upper, lower] = isDown ? [from.rect(), next.rect()] : [next.rect(), from.rect()]
    const isShown = isDown ? lower.top < innerHeight : upper.top + upper.height > 0
    if (isShown || lower.top - upper.top - upper.height < innerHeight * READ) return false
  }
  const before = pageYOffset
  scrollBy(0, innerHeight * (isDown ? READ : -READ))
  // The rail stands beside the text: who goes on pressing Down at its end stays there.
  return Math.abs(pageYOffset - before) >= 1 || (isDown && next?.group === 'nav')
}

export const keyHandler =
  (manager: FocusManager) =>
  (event: KeyboardEvent): void => {
    if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return
    const action = tvKeyAction(event)
    if (!action || isTextEntry(event.target)) return
    if (scrollText(manager, action) || manager.handle(action, event.repeat)) event.preventDefault()
  }
