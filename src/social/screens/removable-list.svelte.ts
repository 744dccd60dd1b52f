import type { Message } from '#core/api/errors.ts'
import type { CursorPage } from '#core/api/records.ts'
import { PagedList } from '#core/lists/paged-list.svelte.ts'

interface Source<T> {
  fetch(cursor?: string): Promise<CursorPage<T>>
  key(row: T): string
  remove(key: string): Promise<unknown>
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

  more(): Promise<void> {
    this.#removalFailed = false
    return this.pages.more(true)
  }

  async remove(key: string): Promise<void> {
    if (this.#removing.has(key)) return
    this.#removing.add(key)
    this.#removalFailed = false
    this.pages.moreFailed = false
    try {
      await this.#source.remove(key)
      await this.drop(key)
    } catch {
      this.#removalFailed = true
    } finally {
      this.#removing.delete(key)
    }
  }

  /** Something else has removed it. */
  async drop(key: string): Promise<void> {
    this.pages.remove(key)
    if (this.pages.items.length === 0) await this.pages.more(true)
  }
}
