import { type ApiClient, api, call } from '#core/api/client.ts'
import type { CatalogueFindParameters, DiscoverExchanges } from './exchanges.ts'
import type { BrowseAxis, CatalogueKind } from './records.ts'

/** An empty text is left out of the address like an absent one. */
const given = <T extends CatalogueFindParameters>(query: T): T => ({ ...query, q: query.q || undefined })

/** The catalogue of titles that exist, in the library or not. */
export const discoverApi = (client: ApiClient<DiscoverExchanges> = api()) => ({
  home: (kind?: CatalogueKind) => call(client.GET('/discover', { params: { query: { kind } } })),
  find: (kind: CatalogueKind, query: CatalogueFindParameters & { rating?: number }, cursor?: string) =>
    call(client.GET('/discover/find', { params: { query: { kind, ...given(query), cursor } } })),
  genres: async () => (await call(client.GET('/discover/genres'))).genres,

  music: () => call(client.GET('/discover/music')),
  musicFind: (query: CatalogueFindParameters, cursor?: string) =>
    call(client.GET('/discover/music/find', { params: { query: { ...given(query), cursor } } })),
  musicGenres: async () => (await call(client.GET('/discover/music/genres'))).genres,

  browse: (axis: BrowseAxis, kind: CatalogueKind, key: string, sort: string, cursor?: string) =>
    call(client.GET('/discover/browse', { params: { query: { axis, kind, key, sort, cursor } } })),
  person: (ref: string, cursor?: string) =>
    call(client.GET('/discover/person/{ref}', { params: { path: { ref }, query: { cursor } } })),
  studio: (ref: string) => call(client.GET('/discover/studio/{ref}', { params: { path: { ref } } })),

  title: (ref: string) => call(client.GET('/discover/title/{ref}', { params: { path: { ref } } })),
  /** What the catalogue knows of a library item. */
  forItem: (item_id: string) => call(client.GET('/discover/library/{item_id}', { params: { path: { item_id } } })),
})
