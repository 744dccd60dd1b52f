import { tick } from 'svelte'
import { device } from '../tv/device.ts'
import { focusIsLost, focusWhatCame, restFocusOn } from '../ui/in-place.ts'

/**
 * "Try again" goes with its failure: the focus goes on with the first title that came, or with the next failure. Where
 * the server was asked again without a press, whoever has the focus elsewhere keeps it.
 */
export async function tryAgain(load: () => Promise<unknown>): Promise<void> {
  const pressed = document.activeElement
  const screen = pressed?.closest<HTMLElement>('main, body')
  const loading = load()
  await tick()
  if (pressed === document.body || !focusIsLost()) return void (await loading)
  await focusWhatCame(screen, () => loading, ':is(li, [role=alert], [aria-live]) :is(a[href], button)')
  // Titles may still be on their way. A remote waits for them by itself.
  if (!device.tv) await restFocusOn(screen)
}
