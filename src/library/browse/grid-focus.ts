import { tick } from 'svelte'
import { device } from '#core/tv/device.ts'
import { focus } from '#core/tv/focus.ts'
import { focusIsLost } from '#core/ui/in-place.ts'

const TILE = '[data-grid] :is([data-id], [data-ref])'
const keyOf = ({ dataset }: HTMLElement) => dataset.ref || dataset.id

const focusTile = (key: string) => focus.focusItem(`item:${key}`)

/** For a remote in a new section; who has gone on meanwhile stays there. */
export function startAtTile(key: string): void {
  if (!focus.goneOn && focus.current?.group !== 'mini') focusTile(key)
}

/** Notes the focused tile; the answer brings the focus back when the new titles have cost it its element. */
export function holdTile(keys: () => string[], reveal: (index: number) => void): () => Promise<void> {
  const tile = document.activeElement?.closest<HTMLElement>(TILE)
  const key = tile && keyOf(tile)
  return async () => {
    await tick()
    if (!key || !focusIsLost()) return
    const now = keys()
    const index = now.indexOf(key)
    if (index >= 0) {
      reveal(index)
      await tick()
      const again = [...document.querySelectorAll<HTMLElement>(TILE)].find((each) => keyOf(each) === key)
      again?.focus()
    } else if (device.tv) {
      now[0] ? focusTile(now[0]) : focus.focusItem('chip:requested')
    }
  }
}
