import { tick } from 'svelte'
import type { Attachment } from 'svelte/attachments'

/** The harmless answer to a question takes the focus, so that a second press of the same key does no damage. */
export function focusFirst(place: Element | null | undefined): void {
  const control =
    place?.querySelector<HTMLElement>('[data-harmless]') ??
    place?.querySelector<HTMLElement>(':is(a[href], button, input):not(:disabled, [hidden])')
  control?.focus()
}

/** The browser takes the focus from a disabled control only with its next frame. */
const focusIsLost = () => document.activeElement === document.body || document.activeElement?.matches(':disabled')

/** A press often disables or replaces its own button. The answer gives the focus back to it, or to what is there now. */
export function holdFocus(): () => void {
  const pressed = document.activeElement
  const place = pressed?.parentElement
  if (!(pressed instanceof HTMLElement) || pressed === document.body) return () => {}
  return () =>
    void tick().then(() => {
      if (focusIsLost()) pressed.focus()
      if (focusIsLost()) focusFirst(place)
    })
}

/** For what takes the place of the button that was pressed: the focus moves in, and back once it is gone. */
export const inPlace: Attachment = (element) => {
  const place = element.parentElement
  focusFirst(element)
  return () =>
    void tick().then(() => {
      if (focusIsLost()) focusFirst(place)
    })
}

/** For a single control that takes the place of the one that was pressed. */
export function takeFocus(element: HTMLElement): void {
  // By then the remote knows of it, too.
  void tick().then(() => element.focus())
}
