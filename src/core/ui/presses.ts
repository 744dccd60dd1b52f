/** A press of a mouse, a finger, a pen or a key. */
export interface Press<Control = unknown> {
  at: number
  /** Keys have none. */
  place?: Place | undefined
  /** What it hits; absent where there is no control, as on a picture or the veil behind a sheet. */
  on?: Control | undefined
  /** The control is meant to be pressed fast, or held. */
  isFast?: boolean
  /** The control has a question, which the press would answer. */
  asks?: boolean
  /** When the control has come up on the page. */
  cameAt?: number
  /** The address of the page. */
  screen?: string
  /** The system takes it for one with the last: the key is still down, or it is a slow double click. */
  isSecond?: boolean
}

export interface Place {
  x: number
  y: number
}

/** Two controls lie further apart. */
export const NEAR_PX = 24
/** So soon nobody presses again on purpose, nor the menu that has only just come up. */
const SOON_MS = 250
/** Phones take two taps so soon for a double tap. */
const TAPPED_MS = 300
/** What was pressed has gone, and nobody has seen yet what stands there now. */
const GONE_MS = 300
/** The first press has moved something else under the finger, or given it the focus. */
const OTHER_MS = 500
/** Nobody reads a question faster. */
const ASKED_MS = 700

const isNear = ({ place: a }: Press, { place: b }: Press) =>
  a && b ? Math.hypot(a.x - b.x, a.y - b.y) < NEAR_PX : a === b

/** Tells whether a press counts, or still belongs to the one before it. */
export class Presses<Control> {
  /** The last one that did something: one that did not count must not make the next one wait, too. */
  last: Press<Control> | undefined
  /** The one before that, if it was in the same place. */
  before: Press<Control> | undefined
  /** When what was pressed last left the page, alone, with its row or with its screen. */
  #goneAt: number | undefined

  counts(press: Press<Control>): boolean {
    const { last } = this
    const isSame = press.on === last?.on
    if (isSame && !press.on) return true
    // Digits and steppers lie side by side, and a finger hits the one that is meant.
    if (press.isFast && (!last || isSame || (last.isFast && press.place))) return true
    if (press.isSecond) return false
    if (!last || !isNear(press, last)) return true

    const { at, cameAt = 0 } = press
    const goneAt = this.#goneAt
    // A key goes on in the menu, or on the screen, that it has opened.
    const goesOn = !press.place && (press.screen !== last.screen || (!goneAt && cameAt > last.at))
    const again = press.place ? TAPPED_MS : SOON_MS
    const wait = press.asks ? ASKED_MS : isSame ? again : goesOn || !last.on ? SOON_MS : OTHER_MS
    if (at - last.at < wait) return false
    if (!goneAt) return at - cameAt >= SOON_MS
    // Who has pressed in vain before goes on without looking.
    const isImpatient = last.on === this.before?.on
    return at - Math.max(cameAt, goneAt) >= (isImpatient ? OTHER_MS : GONE_MS)
  }

  /** A press that counts has done its work. */
  add(press: Press<Control>): void {
    this.before = this.last && isNear(press, this.last) ? this.last : undefined
    this.last = press
    this.#goneAt = undefined
  }

  /** What was pressed last is no longer there. */
  leave(at: number): void {
    this.#goneAt ??= at
  }

  /** Whoever presses another key in between means the next press. */
  forget(): void {
    this.last = this.before = undefined
  }
}
