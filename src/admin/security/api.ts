/*
 * Binds the three requests of the country lookup to one path; `refresh` posts without a body and
 * returns no settings to `CountryLookup`.
 */
import { type ApiClient, api, call } from '#core/api/client.ts'
import type { GeoipExchanges } from '../exchanges.ts'
import type { GeoipBody } from './records.ts'

export const geoipApi = (client: ApiClient<GeoipExchanges> = api()) => ({
  settings: () => call(client.GET('/admin/geoip')),
  put: (body: GeoipBody) => call(client.PUT('/admin/geoip', { body })),
  refresh: () => call(client.POST('/admin/geoip')),
})
