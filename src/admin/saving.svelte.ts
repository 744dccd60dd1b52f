import type { Message } from '#core/api/errors.ts'
import { errorMessage, fieldErrors } from '#core/api/present.ts'
import { say } from '#core/i18n/i18n.svelte.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import type { NoteAuth } from './halt.ts'

/** The saving of a form: a refused field has its reason beside it, any other failure is the attempt's. */
export class Saving {
  readonly attempt = new Attempt((error) => {
    if (this.#take(error)) return
    this.#fields = fieldErrors(error)
    const shown = Object.keys(this.#fields).some(
      (pointer) => this.#pointers === 'any' || this.#pointers.includes(pointer),
    )
    return shown ? undefined : errorMessage(error)
  })

  #fields = $state.raw<Record<string, Message>>({})
  #pointers: readonly string[] | 'any'
  #savedKey: string | undefined
  #take: NoteAuth
  #edits = 0

  /**
   * `pointers` are those of the fields that the form shows. What `take` takes is the console's to say: here it would
   * still stand when the console goes on.
   */
  constructor(pointers: readonly string[] | 'any', savedKey?: string, take: NoteAuth = () => false) {
    this.#pointers = pointers
    this.#savedKey = savedKey
    this.#take = take
  }

  get fieldErrors(): Message[] {
    return Object.values(this.#fields)
  }

  errorAt(pointer: string): string | undefined {
    const message = this.#fields[pointer]
    return message && say(message)
  }

  run(save: () => Promise<unknown>): Promise<boolean> {
    return this.attempt.change(async () => {
      this.#fields = {}
      const edits = this.#edits
      await save()
      return this.#savedKey && edits === this.#edits ? { key: this.#savedKey } : undefined
    })
  }

  /** What stands in the form is no longer what was saved. */
  edited(): void {
    this.#edits++
    this.attempt.notice = undefined
  }

  clear(): void {
    this.attempt.clear()
    this.#fields = {}
  }
}
