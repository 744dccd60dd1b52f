/*
 * Turns each operation on the profile's music queue, and the reading of lyrics, into one HTTP call
 * through the typed client. Where a version above 0 is given, it travels as If-Match, so that the
 * change applies to that state of the queue alone.
 */
import { type ApiClient, api, call } from '#core/api/client.ts'
import type { MusicExchanges } from './exchanges.ts'
import type { QueuePatch, QueueReplace, QueueSource } from './records.ts'

/** Version 0 is none: the change then takes whatever stands there. */
const forVersion = (version = 0) => ({ header: version > 0 ? { 'If-Match': String(version) } : {} })

/** The profile's music queue and the lyrics of its tracks. */
export const musicApi = (client: ApiClient<MusicExchanges> = api()) => ({
  queue: () => call(client.GET('/music/queue')),
  replace: (body: QueueReplace, version?: number) =>
    call(client.PUT('/music/queue', { params: forVersion(version), body })),
  clear: (version?: number) => call(client.DELETE('/music/queue', { params: forVersion(version) })),
  // With keepalive the request may outlive the page that sends it.
  dismiss: (version?: number) =>
    call(client.DELETE('/music/queue/now-playing', { params: forVersion(version), keepalive: true })),
  // Sends no version, so these fields are written whatever state the queue is in; a page on its
  // way out asks for keepalive.
  patch: (body: QueuePatch, keepalive = false) => call(client.PATCH('/music/queue', { body, keepalive })),
  add: (source: QueueSource, where: 'next' | 'end', version?: number) =>
    call(client.POST('/music/queue/items', { params: forVersion(version), body: { source, where } })),
  move: (entry_id: string, to_index: number, version?: number) =>
    call(
      client.PATCH('/music/queue/items/{entry_id}', {
        params: { path: { entry_id }, ...forVersion(version) },
        body: { to_index },
      }),
    ),
  remove: (entry_id: string, version?: number) =>
    call(client.DELETE('/music/queue/items/{entry_id}', { params: { path: { entry_id }, ...forVersion(version) } })),
  lyrics: (item_id: string) => call(client.GET('/music/tracks/{item_id}/lyrics', { params: { path: { item_id } } })),
})
