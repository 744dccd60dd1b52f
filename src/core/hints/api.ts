/*
 * Turns the typed hint exchanges into plain functions; without a client passed in, each
 * `hintsApi()` call takes the one that `api()` returns then.
 */
import { type ApiClient, api, call } from '../api/client.ts'
import type { HintExchanges } from './exchanges.ts'

export const hintsApi = (client: ApiClient<HintExchanges> = api()) => ({
  get: () => call(client.GET('/me/hints')),
  setEnabled: (enabled: boolean) => call(client.PUT('/me/hints', { body: { enabled } })),
  reset: () => call(client.DELETE('/me/hints')),
  dismiss: (hint_id: string) => call(client.PUT('/me/hints/{hint_id}', { params: { path: { hint_id } } })),
})
