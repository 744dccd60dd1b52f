import { isTextEntry } from '#core/tv/fields.ts'
import { tvKeyAction } from '#core/tv/keys.ts'
import type { FocusManager } from '#core/tv/manager.ts'
import { listen } from './dom.ts'

/** Of the screen's height, kept free above and below the focus so that what comes next shows. */
const MARGIN = 0.15

function reveal(element: HTMLElement): void {
  const { top, bottom } = element.getBoundingClientRect()
  const [highest, lowest] = [innerHeight * MARGIN, innerHeight * (1 - MARGIN)]
  // What fits on the first screen is shown with its headings.
  if (bottom + pageYOffset <= lowest) scrollTo(0, 0)
  else if (top < highest) scrollBy(0, top - highest)
  else if (bottom > lowest) scrollBy(0, bottom - lowest)
}

/** Lets the remote reach an element; answers how to take it out again. */
export function registerElement(manager: FocusManager, element: HTMLElement, group: string, id: string): () => void {
  const stopFollowing = listen(element, 'focus', () => manager.setCurrent(id))
  const unregister = manager.register({
    id,
    group,
    aside: false,
    disabled: () => false,
    rect: () => element.getBoundingClientRect(),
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

export const keyHandler =
  (manager: FocusManager) =>
  (event: KeyboardEvent): void => {
    if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return
    const action = tvKeyAction(event)
    if (action && !isTextEntry(event.target) && manager.handle(action)) event.preventDefault()
  }
