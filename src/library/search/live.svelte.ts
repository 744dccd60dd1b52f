import { PagedList, type PagedSnapshot } from '#core/lists/paged-list.svelte.ts'
import type { SearchHit, SearchPage } from '../records.ts'
import { searchApi } from './api.ts'
import { hitKey } from './query.ts'

const PAUSE_MS = 120

type Results = PagedList<SearchHit, SearchPage>

/** Results on their way to be shown again. */
export interface Found {
  q: string
  results: PagedSnapshot<SearchHit, SearchPage>
}

/** Debounced search while somebody types: one at a time, and only the newest one's results are shown. */
export class LiveSearch {
  /** What was found last; it stays until the next search has ended. */
  shown = $state.raw<{ q: string; list: Results }>()
  loading = $state(false)

  #text = ''
  #timer: ReturnType<typeof setTimeout> | undefined
  #running: AbortController | undefined

  /** Searches once the typing pauses, or `now`. */
  set(text: string, now = false): void {
    const q = text.trim()
    if (!now && q === this.#text) return
    this.#text = q
    this.cancel()
    this.loading = q !== ''
    if (!q) this.shown = undefined
    else if (now) void this.#start(q)
    else this.#timer = setTimeout(() => void this.#start(q), PAUSE_MS)
  }

  retry = (): Promise<void> => {
    this.cancel()
    this.loading = true
    return this.#start(this.#text)
  }

  cancel(): void {
    clearTimeout(this.#timer)
    this.#running?.abort()
    this.#running = undefined
  }

  snapshot(): Found | undefined {
    const results = this.shown?.list.snapshot()
    return this.shown && results && { q: this.shown.q, results }
  }

  /** Shows what was found before, and has it read again. */
  restore({ q, results }: Found): void {
    this.#text = q
    const { list } = this.#list(q)
    list.restore(results)
    this.shown = { q, list }
    void list.refresh()
  }

  #list(q: string) {
    const running = new AbortController()
    this.#running = running
    const list: Results = new PagedList((cursor) => searchApi().search(q, cursor, running.signal), hitKey)
    return { running, list }
  }

  async #start(q: string): Promise<void> {
    const { running, list } = this.#list(q)
    await list.load()
    if (running !== this.#running) return
    this.shown = { q, list }
    this.loading = false
  }
}
