/*
 * Maps the engine's playback calls onto server requests. Progress and stop check
 * `viewer.isLeftBehind` on every call, since the profile can change while something plays.
 */
import { type ApiClient, api, call } from '#core/api/client.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import type { PlaybackApi } from './engine/plan.ts'
import type { PlaybackExchanges } from './exchanges.ts'

/** Playback planned by the server. */
export const playbackApi = (client: ApiClient<PlaybackExchanges> = api()): PlaybackApi => {
  const of = (item_id: string) => ({ path: { item_id } })
  return {
    start: (id, body) => call(client.POST('/playback/{item_id}/start', { params: of(id), body })),
    progress: async (id, body, keepalive = false) =>
      !viewer.isLeftBehind && call(client.PUT('/playback/{item_id}/progress', { params: of(id), body, keepalive })),
    stop(id, told, keepalive = false) {
      // The session still has to end, so the request goes out, but without the position, which
      // would count for the wrong profile.
      const body = viewer.isLeftBehind ? { session_id: told.session_id } : told
      return call(client.POST('/playback/{item_id}/stop', { params: of(id), body, keepalive }))
    },
    remember: (id, body) => call(client.PUT('/items/{item_id}/tracks', { params: of(id), body })),
  }
}
