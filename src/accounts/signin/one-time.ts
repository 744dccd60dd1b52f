import { settled } from '#core/api/settled.ts'
import { isBadToken } from './checks.ts'

/** The use of a link or code that works once: after a try without an answer, that it works no more was that try. */
export class OneTimeUse {
  #unanswered = false

  async run(use: () => Promise<unknown>): Promise<void> {
    const send = async () => {
      await use().catch((error) => {
        if (!this.#unanswered || !isBadToken(error)) throw error
      })
      return true
    }
    await settled(send, () => {
      this.#unanswered = true
      return send()
    })
  }
}
