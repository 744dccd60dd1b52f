import { ApiError } from '#core/api/client.ts'
import { router } from '#core/app/router.svelte.ts'
import { nameScreen } from '#core/app/title.svelte.ts'
import { withDeadline } from '#core/plain/deadline.ts'
import { itemPath } from '#core/ui/text.ts'
import { createLibraryApi } from '../api/library.ts'
import type { LibraryItem, LibraryItemDetail } from '../records.ts'

/** The head waits no longer for the list below it. */
const PATIENCE_MS = 5000

/** What the page of an album or an artist shows: the item and its tracks or albums. */
export class ItemPage {
  item = $state.raw<LibraryItemDetail>()
  children = $state.raw<LibraryItem[]>([])
  error = $state.raw<unknown>()
  childrenFailed = $state(false)
  /** Answers of an older load change nothing. */
  #load = 0

  readonly id: string
  readonly #kind: 'album' | 'artist'

  constructor(kind: 'album' | 'artist', id: string) {
    this.#kind = kind
    this.id = id
  }

  get missing(): boolean {
    return this.error instanceof ApiError && this.error.status === 404
  }

  /** Answers whether the page now stands. */
  async load(): Promise<boolean> {
    const load = ++this.#load
    this.item = undefined
    this.error = undefined
    this.children = []
    const children = this.loadChildren()
    try {
      const item = await createLibraryApi().item(this.id)
      if (load !== this.#load) return false
      const elsewhere = item.kind !== this.#kind && itemPath(item)
      if (elsewhere) {
        router.go(elsewhere, true)
        return false
      }
      nameScreen(item.name)
      // Its buttons come with the list, and would move what stands there.
      await withDeadline(() => children, PATIENCE_MS).catch(() => {})
      if (load !== this.#load) return false
      this.item = item
      await children
    } catch (error) {
      if (load === this.#load) this.error = error
    }
    return load === this.#load && this.item !== undefined
  }

  async loadChildren(): Promise<void> {
    const load = this.#load
    this.childrenFailed = false
    try {
      const { items } = await createLibraryApi().children(this.id)
      const kind = this.#kind === 'album' ? 'track' : 'album'
      if (load === this.#load) this.children = items.filter((item) => item.kind === kind)
    } catch {
      if (load === this.#load) this.childrenFailed = true
    }
  }

  leave(): void {
    this.#load++
  }
}
