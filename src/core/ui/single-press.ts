import { tvKeyAction } from '../tv/keys.ts'

const CONTROL = 'a[href], button, summary, label, [role="button"], [type="checkbox"], [type="radio"]'
/** Also in their label: a double click picks a word there, and a held key repeats a letter. */
const TYPED = 'input:not([type="checkbox"], [type="radio"]), textarea, select'
/** Meant to be pressed fast, or held: steppers, seeking, the volume, the digits of a PIN. */
const FAST = '[data-fast]'

/** So soon nobody presses the same control again on purpose. */
const DOUBLE_MS = 250
/** A hasty finger is slower than a key, and hits the same spot: two controls lie further apart. */
const DOUBLE_TAP = { ms: 400, px: 24 }

const isSingle = (target: EventTarget | null): boolean => {
  const control = target instanceof Element && target.closest(CONTROL)
  return !!control && !target.matches(TYPED) && !control.closest(FAST)
}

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
  let pressedAt = 0
  const capture = { capture: true }
  /** Phones call every tap the first one. */
  let tappedAgain = false
  let last = { at: Number.NEGATIVE_INFINITY, x: 0, y: 0 }
  const isSecond = ({ detail, target }: MouseEvent) => (detail > 1 || (detail === 1 && tappedAgain)) && isSingle(target)
  addEventListener(
    'pointerdown',
    ({ pointerType, timeStamp, clientX, clientY }) => {
      tappedAgain =
        pointerType === 'touch' &&
        timeStamp - last.at < DOUBLE_TAP.ms &&
        Math.hypot(clientX - last.x, clientY - last.y) < DOUBLE_TAP.px
    },
    capture,
  )
  addEventListener(
    'click',
    (event) => {
      // What a key or a script clicks has no place.
      if (event.detail > 0) last = { at: event.timeStamp, x: event.clientX, y: event.clientY }
      if (isSecond(event)) swallow(event)
    },
    capture,
  )
  // Nor does it move the focus to what has just appeared there, be it a control or not.
  let beganOnControl = false
  addEventListener(
    'mousedown',
    (event) => {
      if (event.detail === 1 && !tappedAgain) beganOnControl = isSingle(event.target)
      else if (beganOnControl || isSecond(event)) event.preventDefault()
    },
    capture,
  )
  addEventListener(
    'keydown',
    (event) => {
      const { target, key, repeat, timeStamp } = event
      const enter = tvKeyAction(event) === 'select'
      const presses = enter || key === ' '
      // Keys have no double click of their own.
      const second = repeat || (presses && target === pressed && timeStamp - pressedAt < DOUBLE_MS)
      pressedAt = presses ? timeStamp : 0
      if (!second) pressed = target
      else if (presses && isSingle(target)) swallow(event)
      // In a field it would send the form again and again.
      else if (repeat && enter && target instanceof HTMLInputElement) swallow(event)
    },
    capture,
  )
  // The space bar presses when it is let go.
  addEventListener(
    'keyup',
    (event) => event.key === ' ' && event.target !== pressed && isSingle(event.target) && swallow(event),
    capture,
  )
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
