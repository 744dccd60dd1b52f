import { tick } from 'svelte'
import { device } from '#core/tv/device.ts'
import { focus } from '#core/tv/focus.ts'
import { focusIsLost } from '#core/ui/in-place.ts'

const tiles = () => [...document.querySelectorAll<HTMLElement>('[data-grid] :is([data-id], [data-ref])')]
const keyOf = ({ dataset }: HTMLElement) => dataset.ref || dataset.id
const focusedTile = () => tiles().find((tile) => tile === document.activeElement)

function focusTile(key: unknown): boolean {
  if (device.tv) return focus.focusItem(`item:${key}`)
  const tile = tiles().find((each) => keyOf(each) === key)
  tile?.focus({ preventScroll: true })
  return tile !== undefined
}

/** A finger or a mouse has no use for the focus. */
export const isByKeyboard = (): boolean => device.tv || focusedTile()?.matches(':focus-visible') === true

let arrivals = 0

/** Puts the focus on the tile that opened the title one comes back from; a remote else starts at the first one. */
export async function focusOnArrival(first: string, opened: unknown): Promise<void> {
  const own = ++arrivals
  // The grid draws the tile once it knows where it is.
  for (let attempt = 0; attempt < (opened ? 20 : 1); attempt++) {
    await new Promise(requestAnimationFrame)
    // Somebody has gone on before the first picture was drawn.
    if (own !== arrivals || focus.goneOn) return
    if (focus.current?.group === 'mini' || focusedTile() || (opened && focusTile(opened))) return
  }
  if (device.tv) focusTile(first)
}

/** Notes the focused tile; the answer brings the focus back when the new titles have cost it its element. */
export function holdTile(keys: () => string[], reveal: (index: number) => void): () => Promise<void> {
  const tile = focusedTile()
  const key = tile && keyOf(tile)
  return async () => {
    await tick()
    if (!key || !focusIsLost()) return
    const now = keys()
    const index = now.indexOf(key)
    if (index >= 0) {
      reveal(index)
      await tick()
      tiles()
        .find((tile) => keyOf(tile) === key)
        ?.focus()
    } else if (device.tv) {
      now[0] ? focusTile(now[0]) : focus.focusItem('chip:requested')
    }
  }
}
