/*
 * Builds the typed calls of the first-run setup on top of a given API client. Small helpers
 * assemble the options of each request, from the token header to the body and the path, and the
 * returned methods pair those with an endpoint. Tests of outside services also get their own time
 * limit.
 */
import { type ApiClient, call, callConditional } from '#core/api/client.ts'
import { atOnce, within } from '#core/api/traits.ts'
import type { GoogleBody, ServiceConnectionBody, ServiceId } from '../services/records.ts'
import type { SetupExchanges } from './exchanges.ts'
import type { AdminBody, EmailBody, HardwareBody, LibrariesBody, ServerStorageSettings } from './records.ts'

/** The server waits for the service that it tries. */
const testing = within(20_000)

/** The first-run setup. Only these calls carry the token, as it is at the time of each. */
export function createSetupApi(client: ApiClient<SetupExchanges>, token: () => string) {
  // A function rather than a constant, so the token is read again for each request. While it is
  // empty the header is left out altogether, not sent blank.
  const signed = () => ({ headers: token() ? { 'X-Setup-Token': token() } : {} })
  const sending = <Body>(body: Body) => ({ ...signed(), body })
  // Saving and testing a service share these options, so both address it and send its body in the
  // same way.
  const connection = (service: ServiceId, body: ServiceConnectionBody) => ({
    ...sending(body),
    params: { path: { service } },
  })

  return {
    // The one call that goes through callConditional; its result therefore has a different shape
    // from the others.
    state: () => callConditional(client.GET('/setup', { ...atOnce, ...signed() })),
    createAdmin: (body: AdminBody) => call(client.POST('/setup/admin', sending(body))),
    putService: (service: ServiceId, body: ServiceConnectionBody) =>
      call(client.PUT('/setup/services/{service}', connection(service, body))),
    // The traits are spread first, so the headers, body and path of the connection win should both
    // set the same option.
    testService: (service: ServiceId, body: ServiceConnectionBody) =>
      call(client.POST('/setup/services/{service}/test', { ...testing, ...connection(service, body) })),
    putLibraries: (body: LibrariesBody) => call(client.PUT('/setup/libraries', sending(body))),
    putStorage: (body: ServerStorageSettings) => call(client.PUT('/setup/storage', sending(body))),
    hardware: () => call(client.GET('/setup/hardware', signed())),
    putHardware: (body: HardwareBody) => call(client.PUT('/setup/hardware', sending(body))),
    putEmail: (body: EmailBody) => call(client.PUT('/setup/email', sending(body))),
    testEmail: (body: { to: string }) => call(client.POST('/setup/email/test', { ...testing, ...sending(body) })),
    putGoogle: (body: GoogleBody) => call(client.PUT('/setup/google-oauth', sending(body))),
    putTmdb: (body: { api_key: string }) => call(client.PUT('/setup/tmdb', sending(body))),
    /** Without a key the saved one is tested. */
    testTmdb: (body: { api_key?: string }) => call(client.POST('/setup/tmdb/test', { ...testing, ...sending(body) })),
    complete: () => call(client.POST('/setup/complete', signed())),
  }
}

/**
 * Derived from the function, so a new call shows up in the type by itself.
 */
export type SetupApi = ReturnType<typeof createSetupApi>
