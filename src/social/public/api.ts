/*
 * Binds the calls of a public link to its token, so that callers pass just a PIN, an item or a
 * guest's key. `page` and `open` need no key; `open` answers the session whose key the file and
 * playback calls then carry in a header. The playback part has the shape that the player engine
 * expects of its API.
 */
import { type ApiClient, CLIENT, call, createApiClient, fetchPage } from '#core/api/client.ts'
import { serverBase } from '#core/app/server.ts'
import type { PlaybackApi } from '#playback/engine/plan.ts'
import type { GuestExchanges } from './exchanges.ts'

/** The calls of one public link. A client of their own keeps an account's sign-in out of them, and them out of it. */
export function guestApi(token: string) {
  const baseUrl = serverBase()
  const client = createApiClient<ApiClient<GuestExchanges>>({ baseUrl, client: CLIENT, fetch: fetchPage })
  // Cookies of a signed-in account on the same origin would otherwise go along.
  const asGuest = { baseUrl, credentials: 'omit' } as const
  const ofLink = { ...asGuest, params: { path: { token } } }
  const ofItem = (item_key: string, key: string) => ({
    ...asGuest,
    params: { path: { token, item_key }, header: { 'X-Orvan-Guest': key } },
  })

  return {
    page: () => call(client.GET('/p/{token}/info', ofLink)),
    // An empty PIN is left out of the body instead of being sent as an empty text.
    open: (pin: string) => call(client.POST('/p/{token}/guest', { ...ofLink, body: pin ? { pin } : {} })),
    file: (item: string, key: string) => call(client.POST('/p/{token}/file/{item_key}', ofItem(item, key))),
    playback: (key: string): PlaybackApi => ({
      start: (item, body) => call(client.POST('/p/{token}/play/{item_key}', { ...ofItem(item, key), body })),
      // With `keepalive` the browser finishes the request even when the page is being left.
      progress: (item, body, keepalive = false) =>
        call(client.PUT('/p/{token}/play/{item_key}/progress', { ...ofItem(item, key), body, keepalive })),
      stop: (item, body, keepalive = false) =>
        call(client.POST('/p/{token}/play/{item_key}/stop', { ...ofItem(item, key), body, keepalive })),
    }),
  }
}
