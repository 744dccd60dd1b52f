import { router } from '#core/app/router.svelte.ts'
import { takeTileFlag } from '#core/app/screen-memory.ts'
import { focus } from '#core/tv/focus.ts'

/** Back leads from a page to the tile that opened it, not up; answers how to stop that. */
export function backToTile(): () => void {
  const fromTile = takeTileFlag()
  return focus.pushBack(() => fromTile && router.back())
}
