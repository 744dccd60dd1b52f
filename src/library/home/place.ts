import { tick } from 'svelte'
import { recallScreen, rememberScreen } from '#core/app/screen-memory.ts'
import { focus } from '#core/tv/focus.ts'
import type { HomeRow } from '../records.ts'

interface Place {
  rows: HomeRow[]
  /** How far each row was turned. */
  lefts: number[]
  focused: string | undefined
  /** Which of the rows had the focus. */
  row: number
}

const strips = () => [...document.querySelectorAll('main [data-strip]')]

/** Only the first page of a row is remembered; its last card is the nearest to those that followed. */
function focusLastCard(strip: Element | undefined): boolean {
  const card = [...(strip?.querySelectorAll('a') ?? [])].pop()
  card?.focus()
  return card !== undefined
}

export function rememberPlace(rows: HomeRow[]): void {
  const place: Place = {
    rows,
    lefts: strips().map(({ scrollLeft }) => scrollLeft),
    focused: focus.current?.id,
    row: strips().findIndex((strip) => strip.contains(document.activeElement)),
  }
  rememberScreen('home', place, scrollY)
}

/** Where home was left, when the history leads back to it; a link opens it anew. */
export function takePlace(): { rows: HomeRow[]; restore: () => Promise<void> } | undefined {
  const known = history.state?.orvanHome && recallScreen<Place>('home')
  history.replaceState({ ...history.state, orvanHome: true }, '')
  if (!known) return
  const { rows, lefts, focused, row } = known.snapshot
  return {
    rows,
    async restore() {
      await tick()
      for (const [i, strip] of strips().entries()) strip.scrollLeft = lefts[i] ?? 0
      // Without its focus a TV starts at the top, where the focus is then.
      if (!focused || focus.focusItem(focused) || focusLastCard(strips()[row])) scrollTo(0, known.scrollY)
    },
  }
}
