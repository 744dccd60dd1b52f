import { onDestroy, onMount, tick } from 'svelte'
import { focus } from '../tv/focus.ts'
import { focusIsLost } from '../ui/lost-focus.ts'
import { router } from './router.svelte.ts'
import { type RememberedScreen, recallScreen, rememberScreen, takeTileFlag } from './screen-memory.ts'

/** Where somebody stands on a page. */
export interface Place {
  /** How wide the window was. */
  width: number
  /** Where the page's grid of cards was, if it has one. */
  grid: DOMRect | undefined
  /** How far each row was turned. */
  turned: number[]
  /** What the remote was on. */
  focused: string | undefined
  /** What it was on in the screen itself, before it went on to the rail or a sheet. */
  inside: string | undefined
  /** The link that a keyboard opened, where there is no remote. */
  link: string | undefined
  /** Which of the rows had the focus. */
  row: number
}

interface Left extends Place {
  search: string
  /** What the parts of the screen had read, by their names. */
  read: Map<string, unknown>
}

const parts = new Map<string, () => unknown>()
/** The address of the screen that keeps its place. */
let kept: string | undefined
/** How many stand in for a screen: when an address changes, the next comes before the last one goes. */
let standIns = 0

const gridBox = () => document.querySelector('[data-grid]')?.getBoundingClientRect()

/** A phone may have been turned since: each row of the grid then holds more cards, or fewer. */
function topInGrid(before: DOMRect | undefined): number | undefined {
  const now = gridBox()
  if (now && before?.height) return scrollY + now.top - (before.top * now.height) / before.height
}

const strips = () => [...document.querySelectorAll('main [data-strip]')]

/** The place that the history leads back to; a link opens its screen anew. */
function leftHere(): RememberedScreen<Left> | undefined {
  const left = router.returning ? recallScreen<Left>(router.path) : undefined
  return left?.snapshot.search === router.search ? left : undefined
}

/** Of a row that loads as it is turned only the first cards are back; the last of them is the nearest to those that followed. */
const focusLastCard = (strip: Element | undefined) => [...(strip?.querySelectorAll('a') ?? [])].pop()?.focus()

/** Who opened it with a finger or a mouse has no use for the focus. */
const openedByKeyboard = () => document.activeElement?.closest('main a:focus-visible')?.getAttribute('href')

function focusLink(href: string, row: number): boolean {
  const links = (strips()[row] ?? document).querySelectorAll<HTMLElement>('a[href]')
  const link = [...links].find((each) => each.getAttribute('href') === href)
  link?.focus({ preventScroll: true })
  return link !== undefined
}

/** What the server has yet to send may make the page long enough only later. Who does anything meanwhile has gone on. */
function scrollBack(top: number, leaving: AbortSignal): void {
  const page = document.documentElement
  const reached = () => page.scrollHeight - page.clientHeight >= top
  scrollTo(0, top)
  if (reached()) return
  const growth = new ResizeObserver(() => {
    if (!reached()) return
    scrollTo(0, top)
    growth.disconnect()
  })
  growth.observe(document.body)
  const stop = () => growth.disconnect()
  for (const sign of ['pointerdown', 'wheel', 'keydown']) {
    addEventListener(sign, stop, { capture: true, once: true, passive: true })
  }
  leaving.addEventListener('abort', stop)
}

async function goBackTo(
  { scrollY, snapshot: { width, grid, turned, focused, inside, link, row } }: RememberedScreen<Place>,
  leaving: AbortSignal,
) {
  await tick()
  // Who has taken the remote elsewhere meanwhile stays there.
  if (leaving.aborted || (focus.goneOn && !focusIsLost())) return
  for (const [i, strip] of strips().entries()) strip.scrollLeft = turned[i] ?? 0
  const top = innerWidth === width ? scrollY : (topInGrid(grid) ?? scrollY)
  // A remote's focus brings itself into view.
  if (focused) scrollTo(0, top)
  else scrollBack(top, leaving)
  // The way back from the rail leads there.
  if (inside) focus.remember('main', inside)
  const goOn = () => {
    if (!focused) return !link || focusLink(link, row)
    // A sheet has gone meanwhile.
    return focus.focusItem(focused) || (inside !== undefined && focus.focusItem(inside))
  }
  if (goOn()) return
  if (focused) focusLastCard(strips()[row])
  let moved = false
  // The key that led back may still be down.
  const notice = ({ repeat }: KeyboardEvent) => (moved ||= !repeat)
  addEventListener('keydown', notice, { capture: true, signal: leaving })
  // Grids draw their cards once they know where they are. Who presses a key meanwhile has gone on.
  for (let frame = 0; frame < 20; frame++) {
    await new Promise(requestAnimationFrame)
    if (moved || leaving.aborted || goOn()) return
  }
}

/** Leads back to where somebody was, once what makes the page that long has `come`. Answers how to give it up. */
export function returnTo(left: RememberedScreen<Place>, come?: Promise<unknown>): () => void {
  const leaving = new AbortController()
  const forget = router.onLeave(stop)
  function stop() {
    leaving.abort()
    forget()
  }
  void Promise.resolve(come).then(() => goBackTo(left, leaving.signal))
  return stop
}

/** Hears where somebody was when they leave this address, or something stands in for it. Answers how to stop. */
export function onLeft(note: (place: Place) => void): () => void {
  const { path } = router
  kept = path
  const forget = router.onLeave(() => {
    if (standIns > 0) return
    note({
      width: innerWidth,
      grid: gridBox(),
      turned: strips().map(({ scrollLeft }) => scrollLeft),
      focused: focus.current?.id,
      inside: focus.lastIn('main'),
      link: openedByKeyboard() ?? undefined,
      row: strips().findIndex((strip) => strip.contains(document.activeElement)),
    })
  })
  return () => {
    if (kept === path) kept = undefined
    forget()
  }
}

/**
 * For a screen while it is created: it is found again as it was left, once what makes it that long has `come`. Answers
 * whether it comes back just now.
 */
export function keepPlace(come?: Promise<unknown>): boolean {
  const left = leftHere()
  onMount(() => {
    const stopReturning = left && returnTo(left, come)
    const stopNoting = onLeft((place) => {
      const read = new Map([...parts].map(([name, note]) => [name, note()]))
      rememberScreen(router.path, { ...place, search: router.search, read } satisfies Left, scrollY)
    })
    return () => {
      stopReturning?.()
      stopNoting()
    }
  })
  return left !== undefined
}

/** For what stands in for a screen: the screen is found again as it was left, whether it was kept or is made anew. */
export function standIn(): void {
  const { path } = router
  // Without a network a link still opens its screen anew, once that can be drawn.
  if (kept === path) router.giveWay()
  standIns++
  focus.startScreen()
  onDestroy(() => {
    standIns--
    const left = router.path === path ? leftHere() : undefined
    if (left) returnTo(left)
  })
}

/** On a TV, Back leads from a page to the screen that linked to it, and only from the tab's first one up. Answers how to stop. */
export function backToOpener(): () => void {
  // The shell goes by it while the page that a tile opens is on its way.
  takeTileFlag()
  return focus.pushBack(() => history.state?.orvanInner === true && router.back())
}

/** For what such a screen reads from the server. The answer gives what was there when the screen was left, once. */
export function keepRead<T>(name: string, note: () => T | undefined): () => T | undefined {
  onMount(() => {
    parts.set(name, note)
    return () => {
      if (parts.get(name) === note) parts.delete(name)
    }
  })
  let left = leftHere()?.snapshot.read.get(name) as T | undefined
  return () => {
    const given = left
    left = undefined
    return given
  }
}
