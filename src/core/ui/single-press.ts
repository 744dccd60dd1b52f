import { tvKeyAction } from '../tv/keys.ts'
import { NEAR_PX, type Press, Presses } from './presses.ts'

const CONTROL = 'a[href], button, summary, label, [role="button"], [type="checkbox"], [type="radio"]'
/** Also in their label: a double click picks a word there, and a held key repeats a letter. */
const TYPED = 'input:not([type="checkbox"], [type="radio"]), textarea, select'

const presses = new Presses<Element>()

/** The press of a mouse, a finger or a pen that is under way. */
let current: (Press<Element> & { counts: boolean; byMouse: boolean; hasClicked?: boolean }) | undefined

/** When each part of the page came up. */
const arrivals = new WeakMap<Node, number>()

function arrivalOf(control: Element): number {
  let latest = Number.NEGATIVE_INFINITY
  for (let part: Node | null = control; part; part = part.parentNode)
    latest = Math.max(latest, arrivals.get(part) ?? latest)
  return latest
}

function pressOf({ target, timeStamp: at }: Event): Press<Element> {
  if (!(target instanceof Element)) return { at }
  const isTyped = target.matches(TYPED)
  const on = isTyped ? target : target.closest(CONTROL)
  if (!on) return { at }
  const isFast = isTyped || !!on.closest('[data-fast]')
  const asks = !!on.closest('[data-asks]')
  return { at, on, isFast, asks, cameAt: arrivalOf(on), screen: location.pathname }
}

function swallow(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** One press is one press, for every control of the page: `Presses` says which ones count, and the others do nothing. */
export function watchPresses(): void {
  const capture = { capture: true }
  new MutationObserver((changes) => {
    const at = performance.now()
    for (const { addedNodes } of changes) for (const node of addedNodes) arrivals.set(node, at)
    if (presses.last?.on?.isConnected === false) presses.leave(at)
  }).observe(document, { childList: true, subtree: true })

  // Safari 11 and 12 have no pointers.
  const begins = 'PointerEvent' in window ? 'pointerdown' : 'mousedown'
  addEventListener(
    begins,
    (event) => {
      const press = { ...pressOf(event), place: { x: event.clientX, y: event.clientY } }
      current = { ...press, counts: presses.counts(press), byMouse: (event as PointerEvent).pointerType === 'mouse' }
      if (!current.counts) swallow(event)
      // A busy button hears no click, but was pressed all the same.
      else if (press.on?.matches(':disabled')) presses.add(press)
    },
    capture,
  )
  for (const type of ['mousedown', 'click', 'dblclick'] as const) {
    addEventListener(
      type,
      (event) => {
        // Keys, screen readers and voice control only click.
        if (!current || event.detail === 0 || (type === 'click' && current.hasClicked)) return
        current.hasClicked ||= type === 'click'
        // Phones count taps each in their own way.
        if (current.byMouse && event.detail === 2) current.counts &&= presses.counts({ ...current, isSecond: true })
        if (!current.counts) swallow(event)
        else if (type === 'click') presses.add({ ...current, at: event.timeStamp })
      },
      capture,
    )
  }

  // Whoever moves a little while they press would drag the picture or the link instead; words go where they are dragged.
  addEventListener(
    'dragstart',
    (event) => event.target instanceof Element && !event.target.matches(TYPED) && event.preventDefault(),
    capture,
  )

  addEventListener(
    'keydown',
    (event) => {
      const isEnter = tvKeyAction(event) === 'select'
      if (!isEnter && event.key !== ' ') return presses.forget()
      const press = { ...pressOf(event), isSecond: event.repeat }
      // A busy button has lost the focus, but is still meant.
      if (presses.last?.on?.matches(':disabled')) press.on ??= presses.last.on
      // There it sends a form.
      if (isEnter && press.on?.matches('input')) press.isFast = false
      if (presses.counts(press)) return presses.add(press)
      swallow(event)
      // It is one press for as long as it is held.
      if (event.repeat && presses.last) presses.last.at = event.timeStamp
    },
    capture,
  )
  // Not every text comes from keys.
  addEventListener('input', (event) => event instanceof InputEvent && presses.forget(), capture)
  // The space bar presses when it is let go.
  addEventListener(
    'keyup',
    (event) => event.key === ' ' && pressOf(event).on !== presses.last?.on && swallow(event),
    capture,
  )
}

/** For how long nothing had been pressed on that spot, or by a key, before the press that clicks now. */
export const pauseBefore = ({ timeStamp }: MouseEvent): number =>
  timeStamp - (presses.before?.at ?? Number.NEGATIVE_INFINITY)

/** Whether a second tap would hit it, rather than the other one. */
export function isUnderLastPress(control: Element, other: Element): boolean {
  const place = presses.last?.place
  if (!place) return false
  const distanceTo = (element: Element) => {
    const { left, right, top, bottom } = element.getBoundingClientRect()
    return Math.hypot(Math.max(left - place.x, place.x - right, 0), Math.max(top - place.y, place.y - bottom, 0))
  }
  return distanceTo(control) < Math.min(NEAR_PX, distanceTo(other))
}

/** The press that is under way does nothing; the next one counts again. */
export function dropPress(): void {
  if (current) current.counts = false
}
