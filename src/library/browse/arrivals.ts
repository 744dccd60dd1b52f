import { createLibraryApi } from '../api/library.ts'
import type { LibraryItem } from '../records.ts'
import { libraryNews } from './library-news.svelte.ts'

/** Looks whether the library has a requested title by now: one at a time, in turn, however many are waited for. */
export class Arrivals {
  #asking = false
  #turn = 0

  /** Asks after the titles that are said to be available, and after those being imported if told so. */
  async look(library: string, items: LibraryItem[], importing = false): Promise<boolean> {
    if (this.#asking || document.visibilityState === 'hidden') return false
    const due = items.filter((item) => {
      const status = item.catalog_ref && libraryNews.current(item).request?.status
      return status === 'available' || (importing && status === 'importing')
    })
    const ref = due[this.#turn % due.length]?.catalog_ref
    if (!ref) return false
    this.#turn++
    this.#asking = true
    try {
      const { items } = await createLibraryApi().byRef(library, ref)
      return !items[0]?.request
    } catch {
      // Its turn comes again.
      return false
    } finally {
      this.#asking = false
    }
  }
}
