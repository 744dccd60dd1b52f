import { PagedList, type PagedSnapshot } from '#core/lists/paged-list.svelte.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { discoverApi } from '../api.ts'
import type { CataloguePage } from '../records.ts'
import { albumEntries, type CatalogueEntry, catalogueEntries } from './entries.ts'
import { type DiscoverQuery, kindOf } from './query.ts'

type Page = CataloguePage<CatalogueEntry>

const STEP = 12

export interface FoundBefore {
  list: PagedSnapshot<CatalogueEntry, Page>
  wanted: number
}

async function find({ type, text, rating, ...rest }: DiscoverQuery, category?: string, cursor?: string): Promise<Page> {
  const wanted = { q: text, ...rest, category }
  if (type === 'music') {
    const page = await discoverApi().musicFind(wanted, cursor)
    return { ...page, items: albumEntries(page.items) }
  }
  const page = await discoverApi().find(kindOf(type), { ...wanted, rating }, cursor)
  return { ...page, items: catalogueEntries(page.items) }
}

/** The matches of one search, shown twelve at a time however long the server's pages are. */
export class Results {
  readonly list: PagedList<CatalogueEntry, Page>
  readonly growing = new Attempt()
  #wanted = $state(STEP)

  shown = $derived.by(() => this.list.items.slice(0, this.#wanted))
  hasMore = $derived.by(() => this.list.items.length > this.#wanted || !this.list.done)
  /** Unknown until the server says it or the list ends. */
  count = $derived.by(() => this.list.first?.total ?? (this.list.done ? this.list.items.length : undefined))

  constructor(query: DiscoverQuery, category?: string) {
    this.list = new PagedList((cursor) => find(query, category, cursor))
  }

  async load(): Promise<void> {
    await this.list.load()
    await this.growing.run(() => this.#fill())
  }

  showMore(): Promise<boolean> {
    return this.growing.run(() => {
      this.#wanted += STEP
      return this.#fill()
    })
  }

  /** Asks again for the page that failed. */
  retry(): Promise<boolean> {
    return this.growing.run(async () => {
      await this.list.more(true)
      await this.#fill()
    })
  }

  /** What brings the matches back as they were. */
  snapshot(): FoundBefore | undefined {
    const list = this.list.snapshot()
    return list && { list, wanted: this.#wanted }
  }

  /** Shows them at once, and what has become of them as soon as the server says it. */
  async restore({ list, wanted }: FoundBefore): Promise<void> {
    this.#wanted = wanted
    await this.growing.run(() => this.list.start(list))
  }

  /** Another search has taken its place: no further page is asked for. */
  drop(): void {
    this.#wanted = 0
  }

  async #fill(): Promise<void> {
    const { list } = this
    let asked: string | undefined
    // A cursor that does not move would be asked for without end.
    while (list.items.length < this.#wanted && list.next && list.next !== asked && !list.moreFailed) {
      asked = list.next
      await list.more()
    }
  }
}
