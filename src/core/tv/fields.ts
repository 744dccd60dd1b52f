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
  const typed = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement
  if (!typed || action === 'select') return false
  if (action === 'back') return true
  const { selectionStart, selectionEnd, value } = element
  // A text of several lines is left from its first and its last one: a remote has no Tab key.
  if (action === 'up') return !value.slice(0, selectionStart ?? 0).includes('\n')
  if (action === 'down') return !value.slice(selectionEnd ?? 0).includes('\n')
  return selectionStart === selectionEnd && selectionStart === (action === 'left' ? 0 : value.length)
}
