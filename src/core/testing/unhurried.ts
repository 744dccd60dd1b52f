/**
 * Tests press faster than people do: here the clock of their clicks runs a second ahead with each, so that all are meant.
 * A double click is still one by its count. Also runs alone in the page of a journey.
 */
export function pressUnhurried(): void {
  let ahead = 0
  for (const type of ['pointerdown', 'click'] as const)
    addEventListener(
      type,
      (event) => {
        // Keys only click, and tell their own time.
        if (!event.isTrusted || (type === 'click' && event.detail === 0)) return
        if (type === 'pointerdown') ahead += 1000
        Object.defineProperty(event, 'timeStamp', { value: event.timeStamp + ahead })
      },
      { capture: true },
    )
}
