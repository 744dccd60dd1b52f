import { onTestFinished } from 'vitest'

/** Whatever gets the focus from now on, in order. */
export function focusMoves(): (EventTarget | null)[] {
  const moves: (EventTarget | null)[] = []
  const note = ({ target }: FocusEvent) => void moves.push(target)
  addEventListener('focusin', note)
  onTestFinished(() => removeEventListener('focusin', note))
  return moves
}
