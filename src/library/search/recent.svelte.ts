import { createViewerChain } from '#core/app/begun.ts'
import type { RecentSearch } from '../records.ts'
import { searchApi } from './api.ts'
import { normalizeQuery } from './query.ts'

const MOST = 10
const LOCAL = 'local:'

const same = (a: string, b: string) => normalizeQuery(a) === normalizeQuery(b)

/** What the profile searched for lately. Optimistic: changes show at once and reach the server one after another. */
export class RecentSearches {
  items = $state.raw<RecentSearch[]>([])
  /** As the server sent them last. */
  #known: RecentSearch[] = []
  readonly #inTurn = createViewerChain()
  #waiting = 0
  #serial = 0

  /** Newer changes of the user are not drawn over. */
  async load(): Promise<void> {
    await this.#read(0).catch(() => {})
  }

  commit(text: string): void {
    const q = text.trim()
    if (!q) return
    const entry = { id: `${LOCAL}${++this.#serial}`, q, at: new Date().toISOString() }
    this.items = [entry, ...this.items.filter((each) => !same(each.q, q))].slice(0, MOST)
    this.#enqueue(async () => {
      await searchApi().addRecent(q)
      await this.#read(1)
    })
  }

  remove({ id, q }: RecentSearch): void {
    this.items = this.items.filter((each) => each.id !== id)
    this.#enqueue(async () => {
      const known = id.startsWith(LOCAL) ? this.#known.find((each) => same(each.q, q))?.id : id
      if (known === undefined) return
      await searchApi().removeRecent(known)
      this.#known = this.#known.filter((each) => each.id !== known)
    })
  }

  clear(): void {
    this.items = []
    this.#enqueue(async () => {
      await searchApi().clearRecent()
      this.#known = []
    })
  }

  /** `own` changes are the reader's; any further one waits behind it. */
  async #read(own: 0 | 1): Promise<void> {
    const { items } = await searchApi().recent()
    this.#known = items
    if (this.#waiting === own) this.items = items
  }

  #enqueue(change: () => Promise<void>): void {
    this.#waiting++
    this.#inTurn(change)
      .catch(() => {})
      .finally(() => this.#waiting--)
  }
}
