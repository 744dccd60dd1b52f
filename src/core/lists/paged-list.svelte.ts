import { ApiError } from '../api/errors.ts'
import { heldUp } from '../api/held-up.ts'
import type { CursorPage } from '../api/records.ts'
import { sleep } from '../plain/sleep.ts'

/** What brings a list back as it was. */
export interface PagedSnapshot<T, Page> {
  items: T[]
  next: string | undefined
  first: Page
}

const idOf = (item: unknown): string => (item as { id?: string }).id ?? ''

type Change<T> = (items: T[]) => T[]

/** Cursor pagination: a listing that the server hands out in pages. Another query is another list. */
export class PagedList<T, Page extends CursorPage<T> = CursorPage<T>> {
  items = $state.raw<T[]>([])
  /** The first page with all that it says about the whole listing. */
  first = $state.raw<Page>()
  status = $state<'loading' | 'ready' | 'error'>('loading')
  error = $state.raw<unknown>()
  /** A further page or a refresh is on its way. */
  loadingMore = $state(false)
  moreFailed = $state(false)
  next = $state<string>()
  done = $derived(this.status === 'ready' && !this.next)
  /** The server or the network failed, which a screen says in its own words. */
  expected = $derived(this.error instanceof ApiError)
  /** Of the items; kept, so that a further page costs the same however long the list is. */
  #keys = new Set<string>()

  #loads = 0
  /** Made while a reading is on its way, and maybe missing from its answer. */
  #changes: Change<T>[] = []

  #fetch: (cursor?: string) => Promise<Page>
  #key: (item: T) => string

  constructor(fetch: (cursor?: string) => Promise<Page>, key: (item: T) => string = idOf) {
    this.#fetch = fetch
    this.#key = key
  }

  /** What is `known` stands at once, and is replaced by what has become of it. */
  start(known?: PagedSnapshot<T, Page>): Promise<void> {
    if (!known) return this.load()
    this.restore(known)
    return this.refresh()
  }

  async load(): Promise<void> {
    const generation = ++this.#loads
    const fail = (error: unknown) => {
      if (generation !== this.#loads) return
      this.error = error
      this.status = 'error'
    }
    this.status = 'loading'
    this.error = undefined
    this.#changes = []
    try {
      const page = await heldUp(this.#read(), fail)
      if (generation === this.#loads) this.#show(this.#unseen(page.items, new Set()), page, page)
    } catch (error) {
      fail(error)
    }
  }

  /** After a failure only `force` asks again, so that scrolling does not press a server that is down. */
  async more(force = false): Promise<void> {
    if (this.status !== 'ready' || !this.next || this.loadingMore || (this.moreFailed && !force)) return
    this.loadingMore = true
    this.moreFailed = false
    try {
      const page = await this.#read(this.next)
      this.items = this.items.concat(this.#unseen(page.items, this.#keys))
      this.next = page.next_cursor
    } catch (error) {
      this.error = error
      this.moreFailed = true
    } finally {
      this.loadingMore = false
    }
  }

  /**
   * Reads at least as many items again as are shown and replaces them at one stroke, so that the reader's
   * place survives. A failure changes nothing. `beforeApply` runs right before the view changes.
   */
  async refresh(beforeApply?: () => void): Promise<void> {
    if (this.status !== 'ready' || this.loadingMore) return
    this.loadingMore = true
    this.#changes = []
    try {
      const first = await this.#read()
      const keys = new Set<string>()
      const items = this.#unseen(first.items, keys)
      let last = first
      while (last.next_cursor && items.length < this.items.length) {
        last = await this.#read(last.next_cursor)
        items.push(...this.#unseen(last.items, keys))
      }
      beforeApply?.()
      this.#show(items, first, last)
      this.moreFailed = false
    } catch {
      // Whoever asked for more meanwhile was sent away; a new list makes them ask again.
      this.items = [...this.items]
    } finally {
      this.loadingMore = false
    }
  }

  /** Takes an item out that is gone at the server; its cursor still holds. */
  remove(key: string): void {
    this.change((items) => items.filter((item) => this.#key(item) !== key))
  }

  /** Changes what is listed by what has been heard of it, also in the answer that may be on its way. */
  change(change: Change<T>): void {
    if (this.status === 'loading' || this.loadingMore) this.#changes.push(change)
    this.items = change(this.items)
    for (const item of this.items) this.#keys.add(this.#key(item))
  }

  snapshot(): PagedSnapshot<T, Page> | undefined {
    const { items, first } = this
    return first && this.status === 'ready' ? { items, next: this.next, first } : undefined
  }

  restore({ items, next, first }: PagedSnapshot<T, Page>): void {
    this.#show(items, first, { next_cursor: next })
  }

  /**
   * The page at a cursor, or the next one that holds anything: a server may cut its pages before it drops what a child
   * may not see. Dozens of empty ones cost no time; a server that sends them without end is asked ever more rarely.
   */
  async #read(cursor?: string): Promise<Page> {
    let page = await this.#fetch(cursor)
    for (let empty = 1; page.items.length === 0 && page.next_cursor; empty++) {
      await sleep(1.2 ** empty)
      const { items, next_cursor } = await this.#fetch(page.next_cursor)
      page = { ...page, items, next_cursor }
    }
    return page
  }

  #show(read: T[], first: Page, last: { next_cursor?: string | undefined }): void {
    this.items = this.#changes.reduce((items, change) => change(items), read)
    this.#keys = new Set(this.items.map(this.#key))
    this.first = first
    this.next = last.next_cursor
    this.status = 'ready'
  }

  /** Pages overlap when the listing changed between them. What it answers is `seen` from then on. */
  #unseen(items: T[], seen: Set<string>): T[] {
    return items.filter((item) => seen.size < seen.add(this.#key(item)).size)
  }
}
