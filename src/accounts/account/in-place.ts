import { tick } from 'svelte'
import type { Attachment } from 'svelte/attachments'

/** The harmless answer to a question takes the focus, so that a second press of the same key does no damage. */
export function focusFirst(place: Element | null | undefined): void {
  const control =
    place?.querySelector<HTMLElement>('[data-harmless]') ??
    place?.querySelector<HTMLElement>(':is(a[href], button, input):not(:disabled, [hidden])')
  control?.focus()
}

/** For what takes the place of the button that was pressed: the focus moves in, and back once it is gone. */
export const inPlace: Attachment = (element) => {
  const place = element.parentElement
  focusFirst(element)
  return () =>
    void tick().then(() => {
      if (document.activeElement === document.body) focusFirst(place)
    })
}
