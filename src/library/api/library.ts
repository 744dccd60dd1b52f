import { type ApiClient, api, call } from '#core/api/client.ts'
import { scopeKey } from '#core/app/scope.ts'
import type { LibraryExchanges, LibraryItemsParameters } from '../exchanges.ts'
import type { Library } from '../records.ts'

const PAGE_SIZE = 60

/** What a listing asks for, whatever its page. */
export type LibraryItemsQuery = Omit<LibraryItemsParameters, 'ref' | 'limit' | 'cursor'>

const now = () => new Date().toISOString()

/** Libraries, their items, watched marks and collections. */
export const createLibraryApi = (client: ApiClient<LibraryExchanges> = api()) => ({
  libraries: () => call(client.GET('/libraries')),
  items(library_id: string, { letter, ...query }: LibraryItemsQuery, cursor?: string) {
    // The letter only places the first page; a cursor knows where it is.
    const page = cursor ? { cursor } : { letter }
    const params = { path: { library_id }, query: { ...query, ...page, limit: PAGE_SIZE } }
    return call(client.GET('/libraries/{library_id}/items', { params }))
  },
  /** The one item behind a catalogue reference: a placeholder while it is requested, then the arrived title. */
  byRef: (library_id: string, ref: string) =>
    call(client.GET('/libraries/{library_id}/items', { params: { path: { library_id }, query: { ref, limit: 1 } } })),
  item: (item_id: string) => call(client.GET('/items/{item_id}', { params: { path: { item_id } } })),
  children: (item_id: string) => call(client.GET('/items/{item_id}/children', { params: { path: { item_id } } })),
  markWatched: (item_id: string) =>
    call(client.POST('/items/{item_id}/watched', { params: { path: { item_id } }, body: { at: now() } })),
  markUnwatched: (item_id: string) =>
    call(client.DELETE('/items/{item_id}/watched', { params: { path: { item_id }, query: { at: now() } } })),
  collections: (cursor?: string) =>
    call(client.GET('/collections', { params: { query: { limit: PAGE_SIZE, cursor } } })),
  collection: (collection_id: string) =>
    call(client.GET('/collections/{collection_id}', { params: { path: { collection_id } } })),
})

let cached: { scope: string; libraries: Promise<Library[]> } | undefined

/** The libraries of the current profile, asked for once; `force` asks again. */
export function listLibraries(force = false): Promise<Library[]> {
  const scope = scopeKey()
  if (!force && cached?.scope === scope) return cached.libraries
  const libraries = createLibraryApi()
    .libraries()
    .then(({ items }) => items)
  cached = { scope, libraries }
  libraries.catch(() => {
    if (cached?.libraries === libraries) cached = undefined
  })
  return libraries
}
