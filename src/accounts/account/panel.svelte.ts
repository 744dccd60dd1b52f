import { ensureServerTexts, errorMessage } from '#core/api/present.ts'
import { Attempt, type Refused } from '#core/ui/attempt.svelte.ts'

/** The browser's prompt was closed by the user, who knows. */
const isCancelled = (error: unknown) => error instanceof Error && error.name === 'PasskeyCancelled'

/** What happens in a panel of the account, where any action may ask for a passkey. */
export class PanelState extends Attempt {
  constructor() {
    super()
    void ensureServerTexts()
  }

  override run(action: () => Promise<unknown>, refused: Refused = errorMessage): Promise<boolean> {
    return super.run(action, (error) => (isCancelled(error) ? undefined : refused(error)))
  }
}
