/*
 * Describes the calls to the server for the catalogue and for requests, as types only. Each path
 * maps to its methods, and each method to what it takes (`path`, `query` or `body`) and what it
 * answers. A client typed with one of these maps, as the request counter's is, has its paths,
 * parameters and answers checked against it, so a change here reaches every such call.
 */
import type { CursorPage } from '#core/api/records.ts'
import type {
  BrowseAxis,
  BrowsePage,
  CatalogueAlbum,
  CatalogueCard,
  CatalogueGenre,
  CatalogueHome,
  CatalogueKind,
  CataloguePage,
  CataloguePerson,
  CatalogueStudio,
  CatalogueTitle,
  MediaRequest,
  RequestAccess,
  RequestCounts,
  RequestCreateBody,
  RequestState,
} from './records.ts'

/**
 * Shared by both searches; the one for films and series adds `kind` and `rating`, which music has
 * no use for.
 */
export interface CatalogueFindParameters {
  q?: string
  /**
   * Numeric for films and series, a word such as `hip-hop` for music.
   */
  genre?: string
  /** A year, or a decade such as `1990s`. */
  year?: string
  /**
   * Left out for the most popular first; the search page offers no `rating` for music.
   */
  sort?: 'popular' | 'rating' | 'year'
  /** The row whose titles are listed. */
  category?: string
  /**
   * Absent for the first page, then taken from the page before.
   */
  cursor?: string
}

export interface DiscoverExchanges {
  '/discover': { get: { query: { kind?: CatalogueKind }; answer: CatalogueHome<CatalogueCard> } }
  '/discover/find': {
    get: {
      /**
       * `kind` is required because one path serves both films and series; `rating` is the lowest
       * score wanted.
       */
      query: CatalogueFindParameters & { kind: CatalogueKind; rating?: number }
      answer: CataloguePage<CatalogueCard>
    }
  }
  '/discover/music': { get: { answer: CatalogueHome<CatalogueAlbum> } }
  '/discover/music/find': { get: { query: CatalogueFindParameters; answer: CataloguePage<CatalogueAlbum> } }
  '/discover/music/genres': { get: { answer: { genres: { id: string }[] } } }
  '/discover/genres': { get: { answer: { genres: CatalogueGenre[] } } }
  '/discover/title/{ref}': { get: { path: { ref: string }; answer: CatalogueTitle } }
  '/discover/library/{item_id}': { get: { path: { item_id: string }; answer: CatalogueTitle } }
  '/discover/browse': {
    get: {
      /**
       * What `key` means depends on `axis`: for `studio` it is the ref of the studio.
       */
      query: { axis: BrowseAxis; kind: CatalogueKind; key: string; sort: string; cursor?: string }
      answer: BrowsePage
    }
  }
  '/discover/person/{ref}': {
    /**
     * The cursor is there because credits can come in parts: the answer carries `next_cursor`
     * beside them.
     */
    get: { path: { ref: string }; query: { cursor?: string }; answer: CataloguePerson }
  }
  '/discover/studio/{ref}': { get: { path: { ref: string }; answer: CatalogueStudio } }
}

export interface RequestsExchanges {
  '/requests': {
    get: {
      query: { scope: 'mine' | 'all'; state?: RequestState; limit: number; cursor?: string }
      answer: CursorPage<MediaRequest>
    }
    /**
     * Answers with the whole request, as do approving, declining and retrying, so the caller
     * learns its new state without another read.
     */
    post: { body: RequestCreateBody; answer: MediaRequest }
  }
  '/requests/access': { get: { answer: RequestAccess } }
  '/requests/count': { get: { answer: RequestCounts } }
  '/requests/{request_id}': {
    get: { path: { request_id: string }; answer: MediaRequest }
    /**
     * The one call here that answers with nothing.
     */
    delete: { path: { request_id: string }; answer: undefined }
  }
  '/requests/{request_id}/approve': { post: { path: { request_id: string }; answer: MediaRequest } }
  '/requests/{request_id}/decline': {
    post: { path: { request_id: string }; body: { reason: string }; answer: MediaRequest }
  }
  '/requests/{request_id}/retry': { post: { path: { request_id: string }; answer: MediaRequest } }
}
