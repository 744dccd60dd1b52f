import { device } from '#core/tv/device.ts'
import { focusWhatCame, restFocusOn } from '#core/ui/in-place.ts'

/** "Try again" goes with its failure: the focus goes on with the first title that came, or with the next failure. */
export async function tryAgain(load: () => Promise<unknown>): Promise<void> {
  const screen = document.activeElement?.closest<HTMLElement>('main, body')
  await focusWhatCame(screen, load, ':is(li, [role=alert], [aria-live]) :is(a[href], button)')
  // Titles may still be on their way. A remote waits for them by itself.
  if (!device.tv) await restFocusOn(screen)
}
