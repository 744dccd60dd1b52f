/*
 * Binds the two requests for excluded folders to one client, which a caller may replace with its
 * own.
 */
import { type ApiClient, api, call } from '#core/api/client.ts'
import type { ExclusionsExchanges, LibraryExclusions } from './exchanges.ts'

export const exclusionsApi = (client: ApiClient<ExclusionsExchanges> = api()) => ({
  read: () => call(client.GET('/admin/library-exclusions')),
  save: (body: LibraryExclusions) => call(client.PUT('/admin/library-exclusions', { body })),
})
