import { tick } from 'svelte'
import type { Attachment } from 'svelte/attachments'
import { device } from '../tv/device.ts'
import { focusable } from '../tv/focus.ts'

/** The harmless answer to a question takes the focus, so that a second press of the same key does no damage. */
export function focusFirst(place: Element | null | undefined): void {
  const control =
    place?.querySelector<HTMLElement>('[data-harmless]') ??
    place?.querySelector<HTMLElement>(':is(a[href], button, input):not(:disabled, [hidden])')
  control?.focus()
}

/** The browser takes the focus from a disabled control only with its next frame. */
export const focusIsLost = () =>
  document.activeElement === document.body || document.activeElement?.matches(':disabled')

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

let endRest = () => {}

/** The remote moves on from stops only, so the place is one while it has the focus. */
function makeStop(place: HTMLElement) {
  const stop = focusable(place, { group: 'main', aside: true, byCorner: true })
  place.toggleAttribute('data-rest', true)
  endRest = () => {
    stop?.destroy?.()
    place.removeAttribute('data-rest')
    endRest = () => {}
  }
  place.addEventListener('blur', endRest, { once: true })
}

/** Where no control is left to take a lost focus, it rests on the place itself. */
export async function restFocusOn(place: HTMLElement | null | undefined): Promise<void> {
  await tick()
  if (!place || !focusIsLost()) return
  // A place that went with its focus never lost it.
  endRest()
  const stop = device.tv && place.closest<HTMLElement>('[data-stop]')
  if (stop) return stop.focus()
  place.tabIndex = -1
  if (device.tv) makeStop(place)
  place.focus({ preventScroll: !device.tv })
}

/** For "Show more", whose button goes or moves to the far end: the focus goes on with the first control that came. */
export async function focusWhatCame(
  place: Element | null | undefined,
  load: () => Promise<unknown>,
  controls = 'li :is(a[href], button)',
): Promise<void> {
  const listed = () => [...(place?.querySelectorAll<HTMLElement>(controls) ?? [])]
  const [pressed, before] = [document.activeElement, new Set(listed())]
  await load()
  await tick()
  if (document.activeElement !== pressed && !focusIsLost()) return
  listed()
    .find((control) => !before.has(control))
    ?.focus()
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
