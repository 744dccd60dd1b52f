import { scopeKey } from '#core/app/scope.ts'
import { recallScreen, rememberScreen } from '#core/app/screen-memory.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import type { HubMessage } from '#core/hub/messages.ts'
import { PagedList, type PagedSnapshot } from '#core/lists/paged-list.svelte.ts'
import { everyWhileVisible } from '#core/plain/every-while-visible.ts'
import { createLibraryApi, listLibraries } from '../api/library.ts'
import type { Library, LibraryItem, LibraryItemsPage, LibraryKind, LibraryView } from '../records.ts'
import { type LibraryQuery, libraryItemsQuery, queryKey } from './query.ts'

type TitleList = PagedList<LibraryItem, LibraryItemsPage>

/** What the address asks for. */
export interface Place {
  kind: LibraryKind
  library: Library
  query: LibraryQuery
}

interface Listing {
  key: string
  kind: LibraryKind
  library: string
  view: LibraryView
  list: TitleList
  /** Of the listing before, if it showed the same library. */
  offered: LibraryItemsPage | undefined
  /** The profile and sign-in it was read for. */
  scope: string
  /** What of the requests it already shows. */
  revision: number
}

const REFRESH_MS = 200
const POLL_MS = 5000

/** After a hello, whatever was said during the outage has been missed. */
const REQUEST_NEWS = ['request.update', 'request.removed', 'library.requests_changed', 'hello']
const isRequestNews = ({ type }: HubMessage) => REQUEST_NEWS.includes(type)

/** Grows with all that is heard of requests, whatever screen is open; a listing that is behind reads itself again. */
let revision = 0
hub.listen((message) => {
  if (isRequestNews(message)) revision++
})

/** A requested title is known by its catalogue reference until it has arrived. */
export const keyOf = (item: LibraryItem): string => item.catalog_ref || item.id

interface Left extends PagedSnapshot<LibraryItem, LibraryItemsPage> {
  opened: unknown
}

/** What the library screen lists, and where the reader was in it. */
export class Section {
  libraries = $state.raw<Library[]>()
  librariesError = $state.raw<unknown>()
  #listing = $state.raw<Listing>()
  /** Stays in view until the first page of the next listing has come. */
  #before = $state.raw<TitleList>()
  /** Kept by the screen: when it goes, the page has already moved. */
  scrollY = 0
  /** The tile that led away. Titles open others, so the listing has to keep its own. */
  opened: unknown

  #holdFocus: () => () => Promise<void>
  #timer: ReturnType<typeof setTimeout> | undefined
  #polling = false
  #turn = 0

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

  /** Lists what the address asks for. Answers where a remembered listing was left; nothing new answers nothing. */
  show({ kind, library, query }: Place): { scrollY: number; opened: unknown } | undefined {
    const key = `${kind}|${queryKey(library.id, query)}`
    const scope = scopeKey()
    const old = this.#listing
    // Only the entry of the history that showed it brings a listing back: a link opens it anew.
    const known = history.state?.orvanBrowse === key
    if (known && old?.key === key && old.scope === scope) return
    const left = known ? recallScreen<Left>(key) : undefined
    history.replaceState({ ...history.state, orvanBrowse: key }, '')

    const asked = libraryItemsQuery(query)
    const list: TitleList = new PagedList((cursor) => createLibraryApi().items(library.id, asked, cursor), keyOf)
    const shown = this.list
    const offered = old?.library === library.id ? this.offer : undefined
    this.#before = !left && old?.kind === kind && shown?.first ? shown : undefined
    this.#listing = {
      key,
      kind,
      library: library.id,
      view: query.view,
      list,
      offered,
      scope,
      revision: left?.requestRevision ?? revision,
    }
    if (left) {
      list.restore(left.snapshot)
      if (left.requestRevision === revision) void this.#poll(true)
      else this.#refreshSoon()
    } else {
      void list.load().then(() => {
        if (this.#listing?.list === list) this.#before = undefined
      })
    }
    this.scrollY = left?.scrollY ?? 0
    return { scrollY: this.scrollY, opened: left?.snapshot.opened }
  }

  /** The section has no library. */
  clear(): void {
    this.#before = undefined
    this.#listing = undefined
  }

  remember(): void {
    const snapshot = this.#listing?.list.snapshot()
    if (!this.#listing || !snapshot || this.#listing.scope !== scopeKey()) return
    const left: Left = { ...snapshot, opened: this.opened }
    rememberScreen(this.#listing.key, left, this.scrollY, this.#listing.revision)
  }

  more = async (force = false): Promise<void> => this.#listing?.list.more(force)
  retry = async (): Promise<void> => this.#listing?.list.load()

  /** Follows what happens to requested titles; answers how to stop. */
  follow(): () => void {
    const stopListening = hub.listen((message) => {
      if (message.type === 'library.index_changed') void this.#poll(true)
      else if (isRequestNews(message)) this.#refreshSoon()
    })
    const stopPolling = everyWhileVisible(() => void this.#poll(), POLL_MS)
    return () => {
      stopListening()
      stopPolling()
      clearTimeout(this.#timer)
    }
  }

  #refreshSoon(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      void this.#refresh()
    }, REFRESH_MS)
  }

  async #refresh(): Promise<void> {
    const listing = this.#listing
    if (!listing) {
      // The section's first library may only now have come.
      if (this.libraries) await this.loadLibraries(true)
      return
    }
    if (listing.revision === revision || listing.view === 'artists') return
    const { list } = listing
    if (list.status === 'loading' || list.loadingMore) return this.#refreshSoon()
    const now = revision
    let returnFocus: (() => Promise<void>) | undefined
    await list.refresh(() => {
      listing.revision = now
      if (this.#listing === listing) returnFocus = this.#holdFocus()
    })
    await returnFocus?.()
  }

  /** Asks after one requested title at a time, in turn, whether the library has it by now. */
  async #poll(importing = false): Promise<void> {
    const listing = this.#listing
    if (!listing || this.#polling || document.visibilityState === 'hidden') return
    const due = listing.list.items.filter(
      ({ catalog_ref, request }) =>
        catalog_ref && (request?.status === 'available' || (importing && request?.status === 'importing')),
    )
    const ref = due[this.#turn % due.length]?.catalog_ref
    if (!ref) return
    this.#turn++
    this.#polling = true
    try {
      const { items } = await createLibraryApi().byRef(listing.library, ref)
      if (this.#listing !== listing || items[0]?.request) return
      revision++
      this.#refreshSoon()
    } catch {
      // Its turn comes again.
    } finally {
      this.#polling = false
    }
  }
}
