/*
 * Describes as types what the client and the server exchange about the library, the home screen
 * and the search; nothing here runs. Each key is a path template, and below it each method names
 * its path values, query, body and answer. The names in braces in a template are repeated as the
 * keys of `path`. An answer of `undefined` means that no content is expected back.
 */
import type { CursorPage } from '#core/api/records.ts'
import type {
  Collection,
  HomeEntry,
  HomeLayout,
  HomeRow,
  LeavingSoonEntry,
  Library,
  LibraryFilter,
  LibraryItem,
  LibraryItemDetail,
  LibraryItemsPage,
  LibrarySort,
  LibraryView,
  RecentSearch,
  SearchChip,
  SearchPage,
  SortOrder,
} from './records.ts'

/**
 * Only the limit is required; the rest narrows or orders the list.
 */
export interface LibraryItemsParameters {
  view?: LibraryView
  sort?: LibrarySort
  order?: SortOrder
  filter?: LibraryFilter[]
  genre?: string[]
  year_min?: number
  year_max?: number
  q?: string
  /** Where the first page starts. */
  letter?: string
  /** A catalogue reference: the one item behind it, requested or arrived. */
  ref?: string
  limit: number
  /**
   * Comes from the page before; left out for the first page.
   */
  cursor?: string
}

export interface LibraryExchanges {
  '/libraries': { get: { answer: { items: Library[] } } }
  '/libraries/{library_id}/items': {
    get: { path: { library_id: string }; query: LibraryItemsParameters; answer: LibraryItemsPage }
  }
  '/items/{item_id}': { get: { path: { item_id: string }; answer: LibraryItemDetail } }
  '/items/{item_id}/children': { get: { path: { item_id: string }; answer: { items: LibraryItem[] } } }
  /** `at` is the moment of the mark on the client's clock, as an ISO 8601 time in UTC. */
  '/items/{item_id}/watched': {
    post: { path: { item_id: string }; body: { at: string }; answer: undefined }
    /**
     * The moment travels in the query here, while the POST above has it in the body.
     */
    delete: { path: { item_id: string }; query: { at: string }; answer: undefined }
  }
  '/collections': { get: { query: { limit: number; cursor?: string }; answer: CursorPage<LibraryItem> } }
  '/collections/{collection_id}': { get: { path: { collection_id: string }; answer: Collection } }
}

export interface HomeExchanges {
  '/me/home': { get: { query: { limit: number }; answer: { rows: HomeRow[] } } }
  '/me/home/rows/{row_id}': {
    /**
     * The cursor is required, because the first titles of a row already come with /me/home.
     */
    get: { path: { row_id: string }; query: { cursor: string; limit: number }; answer: CursorPage<HomeEntry> }
  }
  '/me/home/layout': {
    get: { answer: HomeLayout }
    /** Every row, in display order. */
    put: { body: { rows: { id: string; hidden: boolean }[] }; answer: HomeLayout }
    /**
     * Like the PUT, this answers with the resulting layout, so no further GET is needed to show
     * it.
     */
    delete: { answer: HomeLayout }
  }
  /** `resume_only` leaves out episodes that were not begun. */
  '/me/continue': {
    get: {
      query: { limit: number; resume_only?: boolean }
      /**
       * The position stands beside the item, not within it.
       */
      answer: { items: { item: LibraryItem; position_s: number }[] }
    }
  }
  '/me/continue/{item_id}': { delete: { path: { item_id: string }; answer: undefined } }
  '/leaving-soon': { get: { answer: { items: LeavingSoonEntry[] } } }
}

export interface SearchExchanges {
  '/search': { get: { query: { q: string; limit: number; cursor?: string }; answer: SearchPage } }
  '/search/chips': { get: { answer: { items: SearchChip[] } } }
  '/search/recent': {
    get: { answer: { items: RecentSearch[] } }
    post: { body: { q: string }; answer: undefined }
    /**
     * Without an id this concerns the whole list; a single search has its own path below.
     */
    delete: { answer: undefined }
  }
  '/search/recent/{recent_id}': { delete: { path: { recent_id: string }; answer: undefined } }
}
