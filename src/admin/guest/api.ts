/*
 * Turns the guest settings and links endpoints into functions over one typed client, which a
 * caller may pass in and which otherwise comes from `api()`.
 */
import { type ApiClient, api, call, callToRemove } from '#core/api/client.ts'
import type { GuestExchanges } from '../exchanges.ts'
import type { GuestSettings } from './records.ts'

export const guestAdminApi = (client: ApiClient<GuestExchanges> = api()) => ({
  settings: () => call(client.GET('/admin/guest/settings')),
  putSettings: (body: GuestSettings) => call(client.PUT('/admin/guest/settings', { body })),
  links: () => call(client.GET('/admin/guest/links')),
  revoke: (link_id: string) =>
    callToRemove(client.DELETE('/admin/guest/links/{link_id}', { params: { path: { link_id } } })),
})
