/** Enter, the remote's OK, flips a check box once: a held key does not repeat it, and the TV engine leaves it alone. */
export const flipOnEnter = (flip: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter') return
  event.preventDefault()
  if (!event.repeat) flip()
}
