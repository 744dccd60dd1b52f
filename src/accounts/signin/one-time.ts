import { settled } from '#core/api/settled.ts'
import { isBadToken } from './checks.ts'

/**
 * The use of a link or code that works once: when a try has had no answer and it works no more, that try was its use.
 */
export class OneTimeUse {
  #isUsedUp: (error: unknown) => boolean
  #unanswered = false

  constructor(isUsedUp = isBadToken) {
    this.#isUsedUp = isUsedUp
  }

  async run(use: () => Promise<unknown>): Promise<void> {
    const send = async () => {
      await use().catch((error) => {
        if (!this.#unanswered || !this.#isUsedUp(error)) throw error
      })
      return true
    }
    await settled(send, () => {
      this.#unanswered = true
      return send()
    })
  }
}
