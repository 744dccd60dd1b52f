import { aloud } from '../api/aloud.ts'
import type { Message } from '../api/errors.ts'
import { errorMessage, failureMessage } from '../api/present.ts'
import { holdFocus } from './in-place.ts'
import { readAfter } from './reading.svelte.ts'

/** Words a failure, or answers nothing when it has dealt with it. */
export type Refused = (error: unknown) => Message | undefined | Promise<Message | undefined>

/**
 * One action at a time, with what came of the last one. Where its answer is lost, the server may have done it all the
 * same: then everything on show is read again before anything is said.
 */
export class Attempt {
  busy = $state(false)
  failure = $state.raw<Message>()
  /** What the last change said about its success. */
  notice = $state.raw<Message>()

  #refused: Refused

  constructor(refused: Refused = errorMessage) {
    this.#refused = refused
  }

  /** Runs the action unless another one is running; answers whether it succeeded. The pressed control keeps the focus. */
  async run(action: () => Promise<unknown>, refused = this.#refused): Promise<boolean> {
    if (this.busy) return false
    const giveBackFocus = holdFocus()
    this.busy = true
    this.clear()
    let waiting: Message | undefined
    const say = (message?: Message) => {
      // The action may have words of its own, and they stay.
      if (this.failure === waiting) this.failure = waiting = message
    }
    try {
      await aloud(action(), say)
      return true
    } catch (error) {
      await readAfter(error)
      const message = await refused(error)
      this.failure = message && failureMessage(error, message)
      return false
    } finally {
      this.busy = false
      giveBackFocus()
    }
  }

  /** Like `run`, for an action that answers what to say about its success. */
  change(action: () => Promise<Message | undefined>, refused = this.#refused): Promise<boolean> {
    return this.run(async () => {
      this.notice = await action()
    }, refused)
  }

  /** For a fresh start: what was said belongs to something else. */
  clear(): void {
    this.notice = undefined
    this.failure = undefined
  }
}
