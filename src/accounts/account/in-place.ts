import { tick } from 'svelte'
import type { Attachment } from 'svelte/attachments'

/** The harmless answer to a question takes the focus, so that a second press of the same key does no damage. */
const first = (place: Element | null) =>
  place?.querySelector<HTMLElement>('[data-harmless]') ??
  place?.querySelector<HTMLElement>(':is(a[href], button, input):not(:disabled, [hidden])')

/** For what takes the place of the button that was pressed: the focus moves in, and back once it is gone. */
export const inPlace: Attachment = (element) => {
  const place = element.parentElement
  first(element)?.focus()
  return () =>
    void tick().then(() => {
      if (document.activeElement === document.body) first(place)?.focus()
    })
}
