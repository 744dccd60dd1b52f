import { type ApiClient, api, call } from '#core/api/client.ts'
import type { DiscoverExchanges } from './exchanges.ts'

/** The catalogue of titles that exist, in the library or not. */
export const discoverApi = (client: ApiClient<DiscoverExchanges> = api()) => ({
  title: (ref: string) => call(client.GET('/discover/title/{ref}', { params: { path: { ref } } })),
  /** What the catalogue knows of a library item. */
  forItem: (item_id: string) => call(client.GET('/discover/library/{item_id}', { params: { path: { item_id } } })),
})
