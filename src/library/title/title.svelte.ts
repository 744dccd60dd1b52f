import { ApiError } from '#core/api/client.ts'
import { router } from '#core/app/router.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { itemPath } from '#core/ui/text.ts'
import { discoverApi } from '#discover/api.ts'
import type { CatalogueTitle } from '#discover/records.ts'
import { createLibraryApi } from '../api/library.ts'
import type { LibraryItemDetail } from '../records.ts'
import { mergeTitle } from './merge.ts'

export const titleRoutes = ['film', 'series', 'discoveryTitle'] as const
export type TitleRoute = (typeof titleRoutes)[number]

export type TitleRecords = Pick<Title, 'item' | 'readAt' | 'catalogue'>

const isGone = (error: unknown) => error instanceof ApiError && error.status === 404

/** A title as the library has it, as the catalogue knows it, or both. */
export class Title {
  #item = $state.raw<LibraryItemDetail>()
  /** When the item came, by the page's clock. */
  readAt = $state(0)
  catalogue = $state.raw<CatalogueTitle>()
  /** There is something to show. */
  ready = $state(false)
  missing = $state(false)
  error = $state.raw<unknown>()
  view = $derived(mergeTitle(this.item, this.catalogue))

  /** What the catalogue adds is here, or will not come. */
  whole = $state(false)

  /** Answers to an older load are dropped. */
  generation = 0
  /** The catalogue has answered here; what another page left behind may be out of date. */
  #knowsCatalogue = false

  constructor(
    readonly route: TitleRoute,
    /** An item's id, or a reference of the catalogue. */
    readonly key: string,
    /** As it was read before, until it has been read again. */
    before?: TitleRecords,
  ) {
    if (!before) return
    this.#item = before.item
    this.readAt = before.readAt
    this.catalogue = before.catalogue
    this.ready = true
    this.whole = true
  }

  get item(): LibraryItemDetail | undefined {
    return this.#item
  }
  set item(item) {
    // What could not be read again stays as old as it is.
    if (item !== this.#item) this.readAt = performance.now()
    this.#item = item
  }

  close(): void {
    this.generation++
  }

  /** Reads the title. What is on the screen stays until the answer is there, and when none comes. */
  async load(): Promise<void> {
    const generation = ++this.generation
    this.error = undefined
    try {
      await (this.route === 'discoveryTitle' ? this.#readCatalogueTitle(generation) : this.#readItem(generation))
    } catch (error) {
      if (generation !== this.generation) return
      if (isGone(error)) {
        this.item = undefined
        this.missing = true
      } else if (!this.ready) this.error = error
    }
  }

  #show(): void {
    this.ready = true
    this.missing = false
  }

  async #readCatalogueTitle(generation: number): Promise<void> {
    const title = await discoverApi().title(this.key)
    if (generation !== this.generation) return
    const item = title.in_library && (await this.#readOwned(title.in_library.item_id))
    if (generation !== this.generation) return
    this.catalogue = title
    this.whole = true
    this.item = item?.kind === title.kind ? item : undefined
    this.#show()
  }

  /** The library's side of a catalogue title is an extra: without it the page stands all the same. */
  async #readOwned(id: string): Promise<LibraryItemDetail | undefined> {
    try {
      return await createLibraryApi().item(id)
    } catch (error) {
      return isGone(error) ? undefined : this.item
    }
  }

  async #readItem(generation: number): Promise<void> {
    const item = await createLibraryApi().item(this.key)
    if (generation !== this.generation) return
    const path = item.kind === this.route ? undefined : itemPath(item)
    if (path) return router.go(path, true)
    this.item = item
    const known = item.kind === 'series' || !this.#knowsCatalogue ? this.#readCatalogue() : undefined
    // Whoever asks for a second reading waits for all of it; the first shows what it has.
    if (this.ready) await known
    else this.#show()
  }

  /** Adds what the catalogue knows of the library's item. */
  async #readCatalogue(): Promise<void> {
    const { generation, item } = this
    if (!item) return
    try {
      const [title] = await Promise.all([discoverApi().forItem(item.id), i18n.ensure('discover')])
      if (generation !== this.generation) return
      this.catalogue = title
      this.#knowsCatalogue = true
    } catch {
      // The page stands without it.
    }
    this.whole = true
  }

  /** Takes a fresh record of the item on the page. */
  update(item: LibraryItemDetail): void {
    if (item.id === this.item?.id) this.item = item
  }
}
