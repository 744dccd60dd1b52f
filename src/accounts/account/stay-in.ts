import { tick } from 'svelte'
import { device } from '#core/tv/device.ts'
import { focus } from '#core/tv/focus.ts'
import { focusFirst, focusIsLost } from '#core/ui/in-place.ts'

/** For a row that went with the button that was pressed: the focus stays in its section. */
export async function stayIn(heading: HTMLElement | undefined): Promise<void> {
  await tick()
  // A remote moves on from controls only.
  if (device.tv) focusFirst(heading?.closest('section'))
  if (focusIsLost() && !focus.focusGroup('main')) heading?.focus({ preventScroll: true })
}
