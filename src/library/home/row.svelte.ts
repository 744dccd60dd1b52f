import { homeApi } from '../api/home.ts'
import type { HomeEntry, HomeRow } from '../records.ts'
import { distinctCards, mergeEntries } from './rows.ts'

/** One row with the further pages and dismissals since it was loaded. */
export class RowEntries {
  #row: () => HomeRow
  #further = $state.raw<HomeEntry[]>([])
  /** Of the last page loaded here; before that the row's own cursor counts. */
  #next = $state.raw<{ cursor: string | undefined }>()
  #dismissed = $state.raw<readonly string[]>([])
  loading = $state(false)
  failed = $state(false)

  constructor(row: () => HomeRow) {
    this.#row = row
  }

  #continuing = $derived.by(() => this.#row().kind === 'continue')
  #all = $derived.by(() => distinctCards(mergeEntries(this.#row().items, this.#further, this.#continuing)))
  visible = $derived(this.#all.filter(({ item }) => !this.#dismissed.includes(item.id)))
  cursor = $derived.by(() => (this.#next ?? { cursor: this.#row().next_cursor }).cursor)

  /** The title to go on with, drawn large. */
  hero = $derived(this.#continuing && this.visible[0]?.resume ? this.visible[0] : undefined)
  cards = $derived(this.hero ? this.visible.slice(1) : this.visible)

  async more(): Promise<void> {
    const { cursor } = this
    if (!cursor || this.loading) return
    this.loading = true
    this.failed = false
    try {
      const { items, next_cursor } = await homeApi().more(this.#row().id, cursor)
      const { visible } = this
      this.#further = [...this.#further, ...mergeEntries(visible, items, this.#continuing).slice(visible.length)]
      this.#next = { cursor: next_cursor }
    } catch (error) {
      console.error('home row', error)
      this.failed = true
    }
    this.loading = false
  }

  /** Takes back a friend's recommendation; the card goes even if the server no longer has it. */
  async dismiss({ item, friend }: HomeEntry): Promise<void> {
    if (!friend) return
    try {
      const { dismissRecommendation } = await import('./recommendations.ts')
      await dismissRecommendation(item.id, friend.profile_id)
      this.#dismissed = [...this.#dismissed, item.id]
    } catch (error) {
      console.error('recommendation', error)
    }
  }
}
