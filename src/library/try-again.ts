import { focusWhatCame } from '#core/ui/in-place.ts'

/** "Try again" goes with its failure: the focus goes on with the first title that came, or with the next failure. */
export const tryAgain = (load: () => Promise<unknown>): Promise<void> =>
  focusWhatCame(
    document.activeElement?.closest('main, body'),
    load,
    ':is(li, [role=alert], [aria-live]) :is(a[href], button)',
  )
