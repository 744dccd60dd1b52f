import { tick } from 'svelte'
import type { Message } from '#core/api/errors.ts'
import type { CursorPage } from '#core/api/records.ts'
import { PagedList } from '#core/lists/paged-list.svelte.ts'
import { focus } from '#core/tv/focus.ts'
import { holdFocus } from '#core/ui/in-place.ts'
import { successor } from '../rules.ts'

interface Source<T> {
  fetch(cursor?: string): Promise<CursorPage<T>>
  key(row: T): string
  remove(key: string): Promise<unknown>
  /** Whether a refused removal means that the row was gone already. */
  isGone?(error: unknown): boolean
  /** Of a row's remove button. */
  focusId(key: string): string
  /** Says that a row was not removed, or a further page not loaded. */
  failure: Message
}

/** Rows that come page by page and are taken away one by one: the watchlist and the recommendations. */
export class RemovableList<T> {
  readonly pages: PagedList<T>

  #source: Source<T>
  #removalFailed = $state(false)
  #removing = new Set<string>()

  constructor(source: Source<T>) {
    this.#source = source
    this.pages = new PagedList(source.fetch, source.key)
  }

  /** Nothing is shown, and nothing more is waiting. */
  get empty(): boolean {
    return this.pages.done && this.pages.items.length === 0
  }

  /** Of the last removal or further page. */
  get failure(): Message | undefined {
    return this.#removalFailed || this.pages.moreFailed ? this.#source.failure : undefined
  }

  async more(): Promise<void> {
    const shown = this.pages.items.length
    const giveBackFocus = holdFocus()
    this.#removalFailed = false
    await this.pages.more(true)
    // After the last page there is no button to return to.
    if (this.pages.done) await this.#focusRow(shown)
    else giveBackFocus()
  }

  async remove(key: string): Promise<void> {
    if (this.#removing.has(key)) return
    this.#removing.add(key)
    this.#removalFailed = false
    this.pages.moreFailed = false
    try {
      await this.#source.remove(key)
      const index = this.pages.items.findIndex((row) => this.#source.key(row) === key)
      await this.#drop(key)
      await this.#focusRow(index)
    } catch (error) {
      if (this.#source.isGone?.(error)) await this.#drop(key)
      else this.#removalFailed = true
    } finally {
      this.#removing.delete(key)
    }
  }

  async #drop(key: string): Promise<void> {
    this.pages.remove(key)
    if (this.pages.items.length === 0) await this.pages.more(true)
  }

  async #focusRow(index: number): Promise<void> {
    await tick()
    const row = successor(this.pages.items, index)
    if (row) focus.focusItem(this.#source.focusId(this.#source.key(row)))
  }
}
