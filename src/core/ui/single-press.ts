import type { Attachment } from 'svelte/attachments'
import { on } from 'svelte/events'
import { tvKeyAction } from '../tv/keys.ts'

function swallow(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/**
 * For a control that acts without asking. A held key presses it once, and the second half of a double click does not
 * count: it may be meant for a row that has just gone.
 */
export const singlePress: Attachment<HTMLElement> = (control) => {
  const stops = [
    on(control, 'click', (event) => event.detail > 1 && swallow(event), { capture: true }),
    on(control, 'keydown', (event) => event.repeat && tvKeyAction(event) === 'select' && swallow(event)),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

/** The press that is under way does nothing; the next one counts again. */
export function dropPress(): void {
  const over = new AbortController()
  const end = (event: Event) => {
    if (event.type === 'click') swallow(event)
    over.abort()
  }
  for (const type of ['click', 'pointerdown', 'keydown'])
    addEventListener(type, end, { capture: true, signal: over.signal })
}
