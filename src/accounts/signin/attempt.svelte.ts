import type { Message } from '../../core/api/client.ts'
import { i18n } from '../../core/i18n/i18n.svelte.ts'
import { authErrorMessage } from './checks.ts'

type Handled = Message | undefined

/** One request at a time, with what came of the last one. */
export class Attempt {
  busy = $state(false)
  failure = $state.raw<Message>()

  /**
   * Runs the action unless another one is running; answers whether it succeeded. `refused` words a
   * failure, or answers nothing when it has dealt with it.
   */
  async run(
    action: () => Promise<unknown>,
    refused: (error: unknown) => Handled | Promise<Handled> = authErrorMessage,
  ): Promise<boolean> {
    if (this.busy) return false
    this.busy = true
    this.failure = undefined
    try {
      await action()
      return true
    } catch (error) {
      this.failure = await refused(error)
      return false
    } finally {
      this.busy = false
    }
  }
}

/** Some refusals are worded by the server's catalogue; without it the general texts serve. */
export const ensureServerTexts = (): Promise<void> => i18n.ensure('server').catch(() => {})
