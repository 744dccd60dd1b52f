import { device } from '#core/tv/device.ts'
import { focus } from '#core/tv/focus.ts'

/** For a bar that closes under the focus: the screen behind it takes over. */
export function focusScreen(): void {
  if (!device.tv) document.getElementById('main')?.focus({ preventScroll: true })
  else if (!focus.focusGroup('main')) focus.focusGroup('nav')
}
