import { tvKeyAction } from '../tv/keys.ts'

const CONTROL = 'a[href], button, summary, label, [role="button"], [type="checkbox"], [type="radio"]'
/** Also in their label: a double click picks a word there, and a held key repeats a letter. */
const TYPED = 'input:not([type="checkbox"], [type="radio"]), textarea, select'
/** Meant to be pressed fast, or held: steppers, seeking, the volume, the digits of a PIN. */
const FAST = '[data-fast]'
/** Has asked a question since it was pressed, and would now answer it. */
const ASKS = '[data-asks] *'

/** So soon nobody presses again on purpose. */
const DOUBLE_MS = 250
/** Not 0: that is when the page began, and its first press may follow at once. */
const NEVER = Number.NEGATIVE_INFINITY
/**
 * A double tap hits one spot: two controls lie further apart. What a control has brought under the finger waits
 * longer, since nobody has read it yet, while a switch may soon be tapped off again.
 */
const DOUBLE_TAP = { ms: 300, otherMs: 600, px: 24 }

/** The last press with a finger or a mouse that counted: one that was ignored must not make the next one wait, too. */
let last = { at: NEVER, x: 0, y: 0 }

const controlAt = (target: EventTarget | null) => (target instanceof Element ? target.closest(CONTROL) : null)

const isPressed = (target: EventTarget | null): boolean => !!controlAt(target) && !(target as Element).matches(TYPED)

const isSingle = (target: EventTarget | null): boolean => isPressed(target) && !(target as Element).closest(FAST)

/** Hits a picture, or the veil behind what has just opened: those act on presses, too. */
const isBeside = (target: EventTarget | null): boolean =>
  target instanceof Element && !controlAt(target) && !target.matches(TYPED) && !target.closest(FAST)

function swallow(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/**
 * One press is one press, for every control of the page that does not say `data-fast`. The second half of a double
 * click may be meant for a row that has just gone, and a held key for a control that has lost the focus since.
 */
export function watchPresses(): void {
  let pressed: EventTarget | null = null
  let pressedAt = NEVER
  const capture = { capture: true }
  /** Phones count taps each in their own way, and begin anew with another control. Absent for most of a mouse's. */
  let tappedAgain: boolean | undefined
  /** The control that took the first half, if one did. */
  let tapped: Element | null = null
  /** What was pressed last in a list. */
  let listed: Element | null = null
  /** When it left its list, which may be long after its press: only then did the next row move up. */
  let leftAt = NEVER
  const leaving = new MutationObserver(() => {
    if (listed?.isConnected) return
    leftAt = performance.now()
    leaving.disconnect()
  })
  function awaitLeaving(control: Element | null) {
    leaving.disconnect()
    listed = control
    const list = control?.closest('li, tr')?.parentElement
    if (list) leaving.observe(list, { childList: true, subtree: true })
  }
  // What a key or a script clicks has no count. A mouse goes on counting as long as it is pressed fast.
  const isAgain = ({ detail, timeStamp }: MouseEvent) =>
    detail > 0 && (tappedAgain ?? (detail === 2 || (detail > 2 && timeStamp - last.at < DOUBLE_TAP.otherMs)))
  const isSecond = (event: MouseEvent) =>
    isAgain(event) && (isSingle(event.target) || (!!tapped && isBeside(event.target)))
  addEventListener(
    'pointerdown',
    (event) => {
      const { target, pointerType, timeStamp, clientX, clientY } = event
      const control = controlAt(target)
      const isNear = Math.hypot(clientX - last.x, clientY - last.y) < DOUBLE_TAP.px
      const isOther = !!tapped && (control !== tapped || tapped.matches(ASKS))
      const isSoon = timeStamp - Math.max(last.at, leftAt) < (isOther ? DOUBLE_TAP.otherMs : DOUBLE_TAP.ms)
      const again = isNear && isSoon
      tappedAgain = pointerType === 'touch' || leftAt > last.at ? again : undefined
      if (!again) tapped = isSingle(target) ? control : null
      else if (tapped && isBeside(target)) swallow(event)
    },
    capture,
  )
  addEventListener(
    'click',
    (event) => {
      if (isSecond(event)) return swallow(event)
      if (event.detail === 0) return
      last = { at: event.timeStamp, x: event.clientX, y: event.clientY }
      awaitLeaving(tapped)
    },
    capture,
  )
  addEventListener('dblclick', (event) => tapped && isBeside(event.target) && swallow(event), capture)
  // Nor does it move the focus to what has just appeared there, be it a control or not.
  addEventListener(
    'mousedown',
    (event) => {
      if (isAgain(event) && (tapped || isSecond(event))) event.preventDefault()
    },
    capture,
  )
  addEventListener(
    'keydown',
    (event) => {
      const { target, key, repeat, timeStamp } = event
      const enter = tvKeyAction(event) === 'select'
      const presses = enter || key === ' '
      // Keys have no double click of their own. The second half may meet what the first has given the focus.
      const isSoon = timeStamp - pressedAt < DOUBLE_MS || timeStamp - leftAt < DOUBLE_TAP.otherMs
      const second = repeat || (presses && isSoon)
      // Also one that may be held: at its end a stepper would go back again.
      const ignored = second && presses && (target === pressed ? isSingle(target) : isPressed(target))
      if (!presses) {
        // Tells that the next press is meant, be it of a key or not.
        pressedAt = NEVER
        leftAt = NEVER
        leaving.disconnect()
      } else if (!ignored) {
        pressedAt = timeStamp
        awaitLeaving(controlAt(target))
      }
      if (!second) pressed = target
      else if (ignored) swallow(event)
      // In a field it would send the form again and again, or one that has just opened.
      else if ((repeat || target !== pressed) && enter && target instanceof HTMLInputElement) swallow(event)
    },
    capture,
  )
  // The space bar presses when it is let go.
  addEventListener(
    'keyup',
    (event) => event.key === ' ' && event.target !== pressed && isPressed(event.target) && swallow(event),
    capture,
  )
}

/** Whether a second tap would hit it, rather than the other one. */
export function isUnderLastPress(control: Element, other: Element): boolean {
  const distanceTo = (element: Element) => {
    const { left, right, top, bottom } = element.getBoundingClientRect()
    return Math.hypot(Math.max(left - last.x, last.x - right, 0), Math.max(top - last.y, last.y - bottom, 0))
  }
  return distanceTo(control) < Math.min(DOUBLE_TAP.px, distanceTo(other))
}

/** The press that is under way does nothing; the next one counts again. */
export function dropPress(): void {
  const over = new AbortController()
  const end = (event: Event) => {
    if (event.type === 'click') swallow(event)
    over.abort()
  }
  for (const type of ['click', 'pointerdown', 'keydown'])
    addEventListener(type, end, { capture: true, signal: over.signal })
}
