import type { Attachment } from 'svelte/attachments'

/** Controls that a key which is still held down may press without harm. */
const HARMLESS = ':is(a[href], select, [type="radio"], [aria-selected="true"], [data-harmless]):not(:disabled)'

function spotOf(element: Element) {
  const { left, width, top } = element.getBoundingClientRect()
  return { x: left + width / 2, y: top + scrollY }
}

const wasTakenOut = (control: Element, changes: MutationRecord[]) =>
  changes.some(({ removedNodes }) => [...removedNodes].some((node) => node.contains(control)))

/** For a screen whose rows go when their button is pressed: the focus moves to the nearest harmless control. */
export const catchFocus: Attachment<HTMLElement> = (place) => {
  let last: { control: HTMLElement; x: number; y: number } | undefined
  const remember = ({ target }: FocusEvent) => {
    if (target instanceof HTMLElement) last = { control: target, ...spotOf(target) }
  }
  const observer = new MutationObserver((changes) => {
    if (!last || document.activeElement !== document.body || !wasTakenOut(last.control, changes)) return
    // An open sheet looks after its own focus.
    if (place.querySelector('dialog[open]')) return
    const from = last
    const distance = (control: Element) => {
      const { x, y } = spotOf(control)
      return Math.abs(y - from.y) + 0.01 * Math.abs(x - from.x)
    }
    // A control that only changed its place loses the focus, too.
    const [nearest] = from.control.isConnected
      ? [from.control]
      : [...place.querySelectorAll<HTMLElement>(HARMLESS)].sort((a, b) => distance(a) - distance(b))
    // Who pressed with a finger or a mouse stays where they are.
    nearest?.focus({ preventScroll: true })
    if (nearest?.matches(':focus-visible')) nearest.scrollIntoView({ block: 'center' })
  })
  place.addEventListener('focusin', remember)
  observer.observe(place, { childList: true, subtree: true })
  return () => {
    place.removeEventListener('focusin', remember)
    observer.disconnect()
  }
}
