import { device } from '#core/tv/device.ts'
import { focus } from '#core/tv/focus.ts'

/** For a bar that closes under the focus: the screen behind it takes over. */
export function focusScreen(): void {
  if (!device.tv) document.getElementById('main')?.focus({ preventScroll: true })
  else if (!focus.focusGroup('main')) focus.focusGroup('nav')
}

/** For a bar that comes up: it may cover the control that somebody is on. */
export function keepFocusInView(): void {
  const { activeElement } = document
  if (activeElement?.matches('main :focus-visible')) activeElement.scrollIntoView({ block: 'nearest' })
}
