import { untrack } from 'svelte'
import { SvelteSet } from 'svelte/reactivity'
import type { Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { holdFocus } from '#core/ui/in-place.ts'
import { Reading, readAfter } from '#core/ui/reading.svelte.ts'
import type { CleanupBoard } from '../board.svelte.ts'
import { wordFailure } from '../failure.ts'

/** A list that follows the board's revision, and whose rows are acted on side by side. */
export class RevisionPanel<T> {
  /** The rows whose request is on its way. */
  readonly pending = new SvelteSet<string>()

  /** Why the last action on a row was refused. */
  failure = $state.raw<Message>()

  readonly #board: CleanupBoard
  readonly #reading: Reading<T>

  constructor(board: CleanupBoard, read: () => Promise<T>) {
    this.#board = board
    this.#reading = new Reading(read)
  }

  get value(): T | undefined {
    return this.#reading.value
  }

  get waiting(): boolean {
    return this.#reading.waiting
  }

  /** Why the list could not be read. */
  get error(): Message | undefined {
    return this.#reading.failed ? errorMessage(this.#reading.error) : undefined
  }

  readonly retry = (): void => {
    this.failure = undefined
    void this.#reading.load()
  }

  /** For `$effect(() => panel.follow())`. */
  follow(): () => void {
    void this.#board.revision
    untrack(this.retry)
    return () => this.#reading.cancel()
  }

  /** `show` puts the answer into the list at once; the new revision then has both panels read again. */
  async act<Answer>(id: string, send: () => Promise<Answer>, show: (value: T, answer: Answer) => T): Promise<void> {
    if (this.pending.has(id)) return
    const giveBackFocus = holdFocus()
    this.pending.add(id)
    this.failure = undefined
    try {
      const answer = await send()
      if (this.value) this.#reading.set(show(this.value, answer))
      this.#board.revision++
    } catch (error) {
      await readAfter(error)
      this.failure = await wordFailure(error)
    }
    this.pending.delete(id)
    giveBackFocus()
  }
}
