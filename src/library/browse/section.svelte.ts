import { type Place, returnTo } from '#core/app/place.ts'
import { router } from '#core/app/router.svelte.ts'
import { scopeKey } from '#core/app/scope.ts'
import { recallScreen, rememberScreen } from '#core/app/screen-memory.ts'
import { PagedList, type PagedSnapshot } from '#core/lists/paged-list.svelte.ts'
import { everyWhileVisible } from '#core/plain/every-while-visible.ts'
import { createLibraryApi, listLibraries } from '../api/library.ts'
import type { Library, LibraryItem, LibraryItemsPage, LibraryKind, LibraryView } from '../records.ts'
import { Arrivals } from './arrivals.ts'
import { libraryNews } from './library-news.svelte.ts'
import { type LibraryQuery, libraryItemsQuery, queryKey } from './query.ts'

type TitleList = PagedList<LibraryItem, LibraryItemsPage>

/** What the address asks for. */
export interface Wanted {
  kind: LibraryKind
  library: Library
  query: LibraryQuery
}

interface Listing {
  key: string
  /** Of the history, which it was listed for. */
  entry: string
  kind: LibraryKind
  library: string
  view: LibraryView
  list: TitleList
  /** Of the listing before, if it showed the same library. */
  offered: LibraryItemsPage | undefined
  /** The profile and sign-in it was read for. */
  scope: string
  /** What of the library's news it already shows. */
  revision: number
}

const REFRESH_MS = 200
const POLL_MS = 5000
/** While the server scans or imports, a long listing rests this many times as long as it takes to read. */
const REST = 5

/** A requested title is known by its catalogue reference until it has arrived. */
export const keyOf = (item: LibraryItem): string => item.catalog_ref || item.id

type Left = PagedSnapshot<LibraryItem, LibraryItemsPage> & Place

/** What the library screen lists, and where the reader was in it. */
export class Section {
  libraries = $state.raw<Library[]>()
  librariesError = $state.raw<unknown>()
  #listing = $state.raw<Listing>()
  /** Stays in view until the first page of the next listing has come. */
  #before = $state.raw<TitleList>()

  #holdFocus: () => () => Promise<void>
  #arrivals = new Arrivals()
  #timer: ReturnType<typeof setTimeout> | undefined
  #restsUntil = 0

  /** `holdFocus` notes the focused tile right before the titles change, and answers how to bring the focus back. */
  constructor(holdFocus: () => () => Promise<void>) {
    this.#holdFocus = holdFocus
  }

  /** The titles in view. */
  get list(): TitleList | undefined {
    return this.#before ?? this.#listing?.list
  }
  /** They are about to be replaced. */
  get changing(): boolean {
    return this.#before !== undefined
  }

  /** What the filters offer. It outlives a change that fails, or the filter that was pressed would go. */
  get offer(): LibraryItemsPage | undefined {
    return this.list?.first ?? this.#listing?.offered
  }

  async loadLibraries(afresh = false): Promise<void> {
    this.librariesError = undefined
    try {
      this.libraries = await listLibraries(afresh)
    } catch (error) {
      if (!this.libraries) this.librariesError = error
    }
  }

  /** Lists what the address asks for, from where it was left or else from its top. Answers whether it begins there. */
  show({ kind, library, query }: Wanted): boolean {
    const key = `${kind}|${queryKey(library.id, query)}`
    const scope = scopeKey()
    const { entry } = router
    const old = this.#listing
    // Only the entry of the history that showed it brings a listing back: a link opens it anew.
    const known = history.state?.orvanBrowse === key
    if (known && old?.key === key && old.entry === entry && old.scope === scope) return false
    const left = known ? recallScreen<Left>(key) : undefined
    history.replaceState({ ...history.state, orvanBrowse: key }, '')

    const asked = libraryItemsQuery(query)
    const list: TitleList = new PagedList((cursor) => createLibraryApi().items(library.id, asked, cursor), keyOf)
    const shown = this.list
    const offered = old?.library === library.id ? this.offer : undefined
    this.#before = !left && old?.kind === kind && shown?.first ? shown : undefined
    this.#listing = {
      key,
      entry,
      kind,
      library: library.id,
      view: query.view,
      list,
      offered,
      scope,
      revision: left?.requestRevision ?? libraryNews.revision,
    }
    if (left) {
      list.restore(left.snapshot)
      returnTo(left)
      if (left.requestRevision === libraryNews.revision) void this.#lookForArrivals(true)
      else this.#refreshSoon()
    } else {
      scrollTo(0, 0)
      void list.load().then(() => {
        if (this.#listing?.list === list) this.#before = undefined
      })
    }
    return !left
  }

  /** The section has no library. */
  clear(): void {
    this.#before = undefined
    this.#listing = undefined
  }

  remember(place: Place): void {
    const snapshot = this.#listing?.list.snapshot()
    if (!this.#listing || !snapshot || this.#listing.scope !== scopeKey()) return
    rememberScreen(this.#listing.key, { ...snapshot, ...place } satisfies Left, scrollY, this.#listing.revision)
  }

  more = async (force = false): Promise<void> => this.#listing?.list.more(force)
  retry = async (): Promise<void> => this.#listing?.list.load()

  /** Follows what comes and goes; answers how to stop. */
  follow(): () => void {
    const stopListening = libraryNews.onGrowth(() => this.#refreshSoon())
    const stopLooking = everyWhileVisible(() => void this.#lookForArrivals(), POLL_MS)
    return () => {
      stopListening()
      stopLooking()
      clearTimeout(this.#timer)
    }
  }

  async #lookForArrivals(importing = false): Promise<void> {
    const listing = this.#listing
    if (listing && (await this.#arrivals.look(listing.library, listing.list.items, importing))) libraryNews.grow()
  }

  #refreshSoon(): void {
    this.#timer ??= setTimeout(
      () => {
        this.#timer = undefined
        void this.#refresh()
      },
      Math.max(REFRESH_MS, this.#restsUntil - performance.now()),
    )
  }

  async #refresh(): Promise<void> {
    const listing = this.#listing
    if (!listing) {
      // The section's first library may only now have come.
      if (this.libraries) await this.loadLibraries(true)
      return
    }
    const { revision } = libraryNews
    if (listing.revision === revision) return
    const { list } = listing
    if (list.status === 'loading' || list.loadingMore) return this.#refreshSoon()
    const start = performance.now()
    let returnFocus: (() => Promise<void>) | undefined
    await list.refresh(() => {
      listing.revision = revision
      if (this.#listing === listing) returnFocus = this.#holdFocus()
    })
    this.#restsUntil = performance.now() + REST * (performance.now() - start)
    await returnFocus?.()
  }
}
