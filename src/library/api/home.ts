import { type ApiClient, api, call, callToRemove } from '#core/api/client.ts'
import type { HomeExchanges } from '../exchanges.ts'
import type { HomeLayoutRow } from '../records.ts'

const ROW_PAGE = 12

/** The rows of the home screen and their layout. */
export const homeApi = (client: ApiClient<HomeExchanges> = api()) => ({
  rows: () => call(client.GET('/me/home', { params: { query: { limit: ROW_PAGE } } })),
  more: (row_id: string, cursor: string) =>
    call(client.GET('/me/home/rows/{row_id}', { params: { path: { row_id }, query: { cursor, limit: ROW_PAGE } } })),
  /** The titles that were left before their end, the last one first. */
  latest: (limit = 1) => call(client.GET('/me/continue', { params: { query: { limit, resume_only: true } } })),
  removeContinue: (item_id: string) =>
    callToRemove(client.DELETE('/me/continue/{item_id}', { params: { path: { item_id } } })),

  layout: () => call(client.GET('/me/home/layout')),
  save: (rows: readonly HomeLayoutRow[]) =>
    call(client.PUT('/me/home/layout', { body: { rows: rows.map(({ id, hidden }) => ({ id, hidden })) } })),
  reset: () => call(client.DELETE('/me/home/layout')),
})

/** The titles that the library cleanup will delete. */
export const leavingSoonApi = (client: ApiClient<HomeExchanges> = api()) => ({
  row: () => call(client.GET('/leaving-soon')),
})
