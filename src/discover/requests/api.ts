/*
 * Gathers the endpoints for requests in one object, whose functions pass the client's answer
 * through `call`, or `callToRemove` for a cancellation. The client is looked up each time
 * `requestsApi` is called, unless one is handed in.
 */
import { type ApiClient, api, call, callToRemove } from '#core/api/client.ts'
import type { RequestsExchanges } from '../exchanges.ts'
import type { RequestCreateBody, RequestState } from '../records.ts'

const PAGE = 50

interface Listing {
  scope?: 'mine' | 'all'
  state?: RequestState
  cursor?: string
}

/**
 * The options naming one request; `decline` spreads them to add its body.
 */
const one = (request_id: string) => ({ params: { path: { request_id } } })

/** Asking the server to fetch titles that the library lacks, and deciding on what others asked for. */
export const requestsApi = (client: ApiClient<RequestsExchanges> = api()) => ({
  // Without arguments this lists the caller's own requests, at most 50 at a time; `cursor` asks
  // for a further page.
  list: ({ scope = 'mine', ...rest }: Listing = {}) =>
    call(client.GET('/requests', { params: { query: { scope, limit: PAGE, ...rest } } })),
  read: (id: string) => call(client.GET('/requests/{request_id}', one(id))),
  access: () => call(client.GET('/requests/access')),
  create: (body: RequestCreateBody) => call(client.POST('/requests', { body })),
  cancel: (id: string) => callToRemove(client.DELETE('/requests/{request_id}', one(id))),
  approve: (id: string) => call(client.POST('/requests/{request_id}/approve', one(id))),
  decline: (id: string, reason: string) =>
    call(client.POST('/requests/{request_id}/decline', { ...one(id), body: { reason } })),
  retry: (id: string) => call(client.POST('/requests/{request_id}/retry', one(id))),
})
