import type { FocusAction } from './keys.ts'

/** Inputs that are pressed rather than typed into. */
const PRESSED = ['button', 'checkbox', 'color', 'file', 'image', 'radio', 'reset', 'submit']

/** The element takes keys of its own: typing, moving a caret, changing a value. */
export function isTextEntry(element: EventTarget | null): boolean {
  if (element instanceof HTMLInputElement) return !PRESSED.includes(element.type)
  return element instanceof HTMLElement && (element.isContentEditable || element.matches('textarea, select'))
}

/** The field has no use for the key, so that it moves the focus on. */
export function keyLeavesField(element: EventTarget | null, action: FocusAction): boolean {
  if (!(element instanceof HTMLInputElement) || action === 'select') return false
  if (action !== 'left' && action !== 'right') return true
  const { selectionStart, selectionEnd, value } = element
  return selectionStart === selectionEnd && selectionStart === (action === 'left' ? 0 : value.length)
}
