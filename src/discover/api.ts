/*
 * Turns each question to the catalogue into a typed GET over one client, which is `api()` unless
 * the caller hands in another. All but `home` carry the `searching` options, and the two searches
 * by text pass their query through `given` first. Lists that come in pages take the cursor of the
 * page before; without one they start at the beginning.
 */
import { type ApiClient, api, call } from '#core/api/client.ts'
import { within } from '#core/api/traits.ts'
import type { CatalogueFindParameters, DiscoverExchanges } from './exchanges.ts'
import type { BrowseAxis, CatalogueKind } from './records.ts'

/** The server asks catalogues elsewhere. */
const searching = within(35_000)

/** An empty text is left out of the address like an absent one. */
const given = <T extends CatalogueFindParameters>(query: T): T => ({ ...query, q: query.q || undefined })

/** The catalogue of titles that exist, in the library or not. */
export const discoverApi = (client: ApiClient<DiscoverExchanges> = api()) => ({
  home: (kind?: CatalogueKind) => call(client.GET('/discover', { params: { query: { kind } } })),
  // `cursor` stands after the spread, so it has the last word over a field of that name in
  // `query`.
  find: (kind: CatalogueKind, query: CatalogueFindParameters & { rating?: number }, cursor?: string) =>
    call(client.GET('/discover/find', { ...searching, params: { query: { kind, ...given(query), cursor } } })),
  // Takes the list out of its envelope, as `musicGenres` does, so callers get the genres
  // themselves.
  genres: async () => (await call(client.GET('/discover/genres', searching))).genres,

  music: () => call(client.GET('/discover/music', searching)),
  musicFind: (query: CatalogueFindParameters, cursor?: string) =>
    call(client.GET('/discover/music/find', { ...searching, params: { query: { ...given(query), cursor } } })),
  musicGenres: async () => (await call(client.GET('/discover/music/genres', searching))).genres,

  // `key` names a value on `axis`, so the two only make sense together.
  browse: (axis: BrowseAxis, kind: CatalogueKind, key: string, sort: string, cursor?: string) =>
    call(client.GET('/discover/browse', { ...searching, params: { query: { axis, kind, key, sort, cursor } } })),
  person: (ref: string, cursor?: string) =>
    call(client.GET('/discover/person/{ref}', { ...searching, params: { path: { ref }, query: { cursor } } })),
  studio: (ref: string) => call(client.GET('/discover/studio/{ref}', { ...searching, params: { path: { ref } } })),

  title: (ref: string) => call(client.GET('/discover/title/{ref}', { ...searching, params: { path: { ref } } })),
  /** What the catalogue knows of a library item. */
  forItem: (item_id: string) =>
    call(client.GET('/discover/library/{item_id}', { ...searching, params: { path: { item_id } } })),
})
