import { focusable, hasRemote } from '../tv/focus.ts'

/** Controls that a key which is still down, or pressed once more, may press without harm. */
const HARMLESS =
  ':is(a[href]:not([href*="/play/"]), select, summary, [type="radio"], [aria-selected="true"], [aria-haspopup], [data-harmless])' +
  ':not(:disabled, [aria-disabled="true"], [tabindex="-1"])'

/** What a lost focus does not leave: beyond it stands something else. */
const BOUNDS = 'section, form, dialog, main, [role="tabpanel"]'

/** The browser takes the focus from a disabled control only with its next frame. */
const hasFallen = (): boolean =>
  !document.activeElement || document.activeElement === document.body || document.activeElement.matches(':disabled')

/** Where the focus was put when its control went; whoever knows a better place may still move it. */
let standIn: Element | undefined | null
/** The control that it stands in for. */
let missing: Element | undefined
/** Actions that give the focus back themselves once they are done. */
let held = 0

/** For an action that disables its control while it works. Answers the end of that. */
export function holdSpot(): () => void {
  let holds = true
  held++
  return () => {
    if (holds) held--
    holds = false
  }
}

/** An action is at work that gives the focus back itself. */
export const spotIsHeld = (): boolean => held > 0

export const focusIsLost = (): boolean => hasFallen() || document.activeElement === standIn

/** Where a control stands, noted while it is there. */
export interface Spot {
  control: HTMLElement
  /** Its row in a list and those beside it, the next one first: that moves up. */
  rows: HTMLElement[]
  around: HTMLElement[]
  x: number
  y: number
  path: string
}

function middleOf(element: Element) {
  const { left, width, top } = element.getBoundingClientRect()
  return { x: left + width / 2, y: top + scrollY }
}

export function spotOf(control: HTMLElement): Spot {
  const around: HTMLElement[] = []
  for (let each = control.parentElement; each; each = each.parentElement) around.push(each)
  const row = control.closest<HTMLElement>('li, tr')
  const rows = [row, row?.nextElementSibling, row?.previousElementSibling]
  return {
    control,
    rows: rows.filter((each): each is HTMLElement => each instanceof HTMLElement),
    around,
    ...middleOf(control),
    path: location.pathname,
  }
}

let endRest = () => {}

/** The remote moves on from stops only, so the place is one while it has the focus. */
function makeStop(place: HTMLElement) {
  const stop = focusable(place, { group: 'main', aside: true, byCorner: true })
  place.toggleAttribute('data-rest', true)
  endRest = () => {
    stop?.destroy?.()
    place.removeAttribute('data-rest')
    endRest = () => {}
  }
  place.addEventListener('blur', endRest, { once: true })
}

/** Where no control is left to take a lost focus, it rests on the place itself. */
export function rest(place: HTMLElement): void {
  // A place that went with its focus never lost it.
  endRest()
  const stop = hasRemote() && place.closest<HTMLElement>('[data-stop]')
  if (!stop) {
    place.tabIndex = -1
    if (hasRemote()) makeStop(place)
  }
  ;(stop || place).focus({ preventScroll: !hasRemote() })
}

const isThere = (element: HTMLElement) => element.isConnected

/**
 * Gives a lost focus back to its control, else to the nearest harmless one in its row, beside it or around it, else to
 * the row or the heading itself. Nothing that acts without asking gets it.
 */
export function focusNear(spot: Spot): void {
  if (!focusIsLost()) return
  standIn = undefined
  findPlace(spot)
  if (document.activeElement === spot.control || hasFallen()) return
  standIn = document.activeElement
  missing = spot.control
}

function findPlace({ control, rows, around, x, y, path }: Spot): void {
  // Also a control that was only moved has lost it.
  if (isThere(control)) control.focus({ preventScroll: true })
  // A new screen, or the next step of one, says itself where it starts.
  if (!hasFallen() || path !== location.pathname || around.some((each) => each.matches('[data-steps]'))) return

  const distance = (element: Element) => {
    const middle = middleOf(element)
    return Math.abs(middle.y - y) + 0.01 * Math.abs(middle.x - x)
  }
  function focusIn(place: HTMLElement): boolean {
    const [nearest] = [...place.querySelectorAll<HTMLElement>(HARMLESS)]
      .filter((each) => each.getClientRects().length > 0)
      .sort((a, b) => distance(a) - distance(b))
    // Who pressed with a finger or a mouse stays where they are.
    nearest?.focus({ preventScroll: true })
    if (nearest?.matches(':focus-visible')) nearest.scrollIntoView({ block: 'nearest' })
    return !hasFallen()
  }

  const row = rows.find(isThere)
  if (row) {
    if (!focusIn(row)) rest(row)
    return
  }
  const places = around.filter((each) => isThere(each) && document.body.contains(each) && each !== document.body)
  for (const place of places) {
    // A bar beside the screen, or the whole screen, leaves it to what comes next.
    if (place.matches('#app, .floating-bars') || place.querySelector('main')) return
    if (focusIn(place)) return
    if (!place.matches(BOUNDS) && place !== places.at(-1)) continue
    rest(place.querySelector<HTMLElement>('h1, h2, h3') ?? place)
    return
  }
}

let last: Spot | undefined

/** Of the control that had the focus last, whether or not it is still there. */
export const lastSpot = (): Spot | undefined => last

/** Looks after every control of the page that goes with the focus on it, alone, with its row or with its list. */
export function watchFocus(): void {
  addEventListener(
    'focusin',
    ({ target }) => {
      if (target instanceof HTMLElement) last = spotOf(target)
      // Somebody took it, and may lose it again for another reason.
      if (target !== standIn) missing = undefined
    },
    { capture: true },
  )
  new MutationObserver((changes) => {
    const changed = (control: Element) =>
      changes.some(({ type, target }) => type === 'attributes' && target === control)
    const wasTakenOut = (control: Element) =>
      changes.some(({ removedNodes }) => [...removedNodes].some((node) => node.contains(control)))
    if (missing instanceof HTMLElement && changed(missing) && focusIsLost()) missing.focus({ preventScroll: true })
    if (!last || !hasFallen()) return
    if (wasTakenOut(last.control) || (held === 0 && last.control.matches(':disabled'))) focusNear(last)
  }).observe(document, { childList: true, subtree: true, attributeFilter: ['disabled'] })
}
