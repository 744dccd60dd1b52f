import type { Message } from '../../core/api/errors.ts'
import { errorMessage } from '../../core/api/present.ts'
import { holdFocus } from '../../core/ui/in-place.ts'
import { Attempt, ensureServerTexts } from '../signin/attempt.svelte.ts'

/** The browser's prompt was closed by the user, who knows. */
const isCancelled = (error: unknown) => error instanceof Error && error.name === 'PasskeyCancelled'

/** What happens in a panel: one action at a time, and one line about how the last one ended. */
export class PanelState extends Attempt {
  notice = $state.raw<Message>()

  constructor() {
    super()
    void ensureServerTexts()
  }

  /** For a fresh start: what was said belongs to something else. */
  clear(): void {
    this.notice = undefined
    this.failure = undefined
  }

  /** Runs a change unless another one is running. What it answers is said about its success. */
  async change(
    action: () => Promise<Message | undefined>,
    refused: (error: unknown) => Message | undefined = errorMessage,
  ): Promise<boolean> {
    if (this.busy) return false
    this.notice = undefined
    const giveBackFocus = holdFocus()
    const done = await this.run(
      async () => {
        this.notice = await action()
      },
      (error) => (isCancelled(error) ? undefined : refused(error)),
    )
    giveBackFocus()
    return done
  }
}
