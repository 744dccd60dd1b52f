import { tick } from 'svelte'
import { recallScreen, rememberScreen } from '#core/app/screen-memory.ts'
import { focus } from '#core/tv/focus.ts'
import type { HomeRow } from '../records.ts'

interface Place {
  rows: HomeRow[]
  /** How far each row was turned. */
  lefts: number[]
  focused: string | undefined
}

const strips = () => [...document.querySelectorAll('main [data-strip]')]

export function rememberPlace(rows: HomeRow[]): void {
  const place: Place = { rows, lefts: strips().map(({ scrollLeft }) => scrollLeft), focused: focus.current?.id }
  rememberScreen('home', place, scrollY)
}

/** Where home was left, when the history leads back to it; a link opens it anew. */
export function takePlace(): { rows: HomeRow[]; restore: () => Promise<void> } | undefined {
  const known = history.state?.orvanHome && recallScreen<Place>('home')
  history.replaceState({ ...history.state, orvanHome: true }, '')
  if (!known) return
  const { rows, lefts, focused } = known.snapshot
  return {
    rows,
    async restore() {
      await tick()
      for (const [i, strip] of strips().entries()) strip.scrollLeft = lefts[i] ?? 0
      if (focused) focus.focusItem(focused)
      scrollTo(0, known.scrollY)
    },
  }
}
