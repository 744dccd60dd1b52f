/*
 * Binds the search endpoints to an API client, the shared one unless another is passed, and wraps
 * every request in `call` or `callToRemove`.
 */
import { type ApiClient, api, call, callToRemove } from '#core/api/client.ts'
import type { SearchExchanges } from '../exchanges.ts'

const PAGE_SIZE = 40

export const searchApi = (client: ApiClient<SearchExchanges> = api()) => ({
  // An undefined `cursor` asks for the first page; aborting `signal` gives the request up.
  search: (q: string, cursor: string | undefined, signal: AbortSignal) =>
    call(client.GET('/search', { params: { query: { q, limit: PAGE_SIZE, cursor } }, signal })),
  chips: () => call(client.GET('/search/chips')),
  recent: () => call(client.GET('/search/recent')),
  addRecent: (q: string) => call(client.POST('/search/recent', { body: { q } })),
  clearRecent: () => call(client.DELETE('/search/recent')),
  removeRecent: (recent_id: string) =>
    callToRemove(client.DELETE('/search/recent/{recent_id}', { params: { path: { recent_id } } })),
})
