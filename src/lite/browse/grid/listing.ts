import type { LibraryItemsParameters } from '#library/exchanges.ts'
import type { LibraryItem, LibraryItemsPage } from '#library/records.ts'
import type { ScreenHost } from '../../host.ts'
import { libraryRevision, type RequestStep } from '../changes.ts'
import { getJson } from '../context.ts'

const PAGE_SIZE = 60

export interface Query {
  libraryId: string
  sort: 'name' | 'added'
  filter?: 'unwatched' | 'has_new' | 'requested' | undefined
}

/** A requested title keeps its key when it arrives in the library. */
export const keyOf = (item: LibraryItem): string => item.catalog_ref ?? item.id

/** A title may come on two pages when the library changes between them. */
function joined(items: LibraryItem[], more: LibraryItem[]): LibraryItem[] {
  const known = new Set(items.map(keyOf))
  return items.concat(more.filter((item) => !known.has(keyOf(item)) && known.add(keyOf(item))))
}

/** The titles of one query, as far as they have been loaded. One load runs at a time, and a failed one changes nothing. */
export class Listing {
  items: LibraryItem[] = []
  total = 0
  requested = 0
  isLoading = false
  #host: ScreenHost
  #cursor: string | undefined
  #revision = libraryRevision()
  #lookUps = 0

  constructor(
    host: ScreenHost,
    readonly query: Query,
  ) {
    this.#host = host
  }

  get hasMore(): boolean {
    return this.#cursor !== undefined
  }

  get isStale(): boolean {
    return this.#revision !== libraryRevision()
  }

  /** Loads from the first page on as many titles as there are now. Answers whether it did. */
  reload(isWanted: () => boolean): Promise<boolean> {
    return this.#load(async () => {
      const revision = libraryRevision()
      const first = await this.#page()
      let items = joined([], first.items)
      let cursor = first.next_cursor
      while (cursor && items.length < this.items.length) {
        if (!isWanted()) return false
        const page = await this.#page(cursor)
        items = joined(items, page.items)
        cursor = page.next_cursor
      }
      this.items = items
      this.total = first.total
      this.requested = first.requested_count ?? 0
      this.#cursor = cursor || undefined
      this.#revision = revision
      return true
    })
  }

  loadMore(): Promise<boolean> {
    return this.#load(async () => {
      const { items, next_cursor } = await this.#page(this.#cursor)
      this.items = joined(this.items, items)
      this.#cursor = next_cursor || undefined
      if (!next_cursor) this.total = this.items.length
      return true
    })
  }

  /** Answers whether the request's title is among those loaded. */
  note({ ref, state: status, progress, eta }: RequestStep): boolean {
    const at = this.items.findIndex(({ catalog_ref, request }) => request && catalog_ref === ref)
    const item = this.items[at]
    if (item) this.items[at] = { ...item, request: { status, ...(progress && { progress }), ...(eta && { eta }) } }
    return item !== undefined
  }

  /** Asks after one of the titles that are about to arrive, each in its turn; answers whether it has. */
  async hasArrival(withImporting: boolean): Promise<boolean> {
    const awaited = this.items.filter(
      ({ catalog_ref, request }) =>
        catalog_ref && (request?.status === 'available' || (withImporting && request?.status === 'importing')),
    )
    const ref = awaited.length > 0 && awaited[this.#lookUps++ % awaited.length]?.catalog_ref
    if (!ref) return false
    return this.#ask({ ref, limit: 1 }).then(
      ({ items }) => !items[0]?.request,
      () => false,
    )
  }

  async #load(task: () => Promise<boolean>): Promise<boolean> {
    this.isLoading = true
    const isDone = await task().catch(() => false)
    this.isLoading = false
    return isDone
  }

  #page(cursor?: string): Promise<LibraryItemsPage> {
    const { sort, filter } = this.query
    return this.#ask({ limit: PAGE_SIZE, sort, filter: filter && [filter], cursor })
  }

  #ask(query: LibraryItemsParameters): Promise<LibraryItemsPage> {
    const path = { library_id: this.query.libraryId }
    return getJson(this.#host, 'GET /libraries/{library_id}/items', { path, query })
  }
}
