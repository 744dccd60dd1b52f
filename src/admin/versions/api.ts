import { type ApiClient, api, call } from '#core/api/client.ts'
import type { VersionsExchanges } from './exchanges.ts'

/** The lighter copies of titles that the server keeps. */
export const versionsApi = (client: ApiClient<VersionsExchanges> = api()) => ({
  prepare: (item_id: string) => call(client.POST('/admin/versions/prepare', { body: { item_id } })),
})
