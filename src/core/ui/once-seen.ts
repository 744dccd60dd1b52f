/**
 * For whatever holds the answers to a question: they take only a press that began when the question could be seen. On a
 * busy phone an impatient second tap waits until the question stands, perhaps right under the finger.
 */
export function onceSeen(place: HTMLElement): () => void {
  const over = new AbortController()
  const capture = { capture: true, signal: over.signal }
  let seenAt = Number.POSITIVE_INFINITY
  let beganAt: number | undefined
  // The first frame after the change is not on the screen before the second begins.
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(() => (seenAt = performance.now()))
  })
  place.addEventListener('pointerdown', ({ timeStamp }) => (beganAt = timeStamp), capture)
  place.addEventListener(
    'click',
    (event) => {
      // Keys and screen readers only click.
      if ((beganAt ?? event.timeStamp) < seenAt) event.stopPropagation()
      beganAt = undefined
    },
    capture,
  )
  place.toggleAttribute('data-asks', true)
  return () => {
    cancelAnimationFrame(frame)
    over.abort()
    place.toggleAttribute('data-asks', false)
  }
}
