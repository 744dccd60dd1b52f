/*
 * Binds the administrators' cleanup and version requests to one typed client and hands each to
 * `call`. A title travels as a list of one item.
 */
import { type ApiClient, api, call } from '../../core/api/client.ts'
import type { CleanupRequestItem } from '../actions/cleanup.ts'
import type { UpkeepExchanges } from '../exchanges.ts'

/** What administrators do with single titles. `override` takes protected ones along. */
export const upkeepApi = (client: ApiClient<UpkeepExchanges> = api()) => ({
  // Asks with `override` fixed at false, whereas removing and scheduling leave that choice to the
  // caller.
  preview: (item: CleanupRequestItem) =>
    call(client.POST('/admin/cleanup/preview', { body: { items: [item], override: false } })),
  // `confirm` and `dry_run` are fixed, so asking the person first is up to the caller.
  remove: (item: CleanupRequestItem, override: boolean) =>
    call(
      client.POST('/admin/cleanup/apply', {
        body: { items: [item], override, action: 'delete', confirm: true, dry_run: false },
      }),
    ),
  schedule: (item: CleanupRequestItem, override: boolean, days: number) =>
    call(client.POST('/admin/cleanup/schedule', { body: { items: [item], override, days } })),
  /** Has lighter versions made of a title. */
  prepareVersions: (item_id: string) => call(client.POST('/admin/versions/prepare', { body: { item_id } })),
})
