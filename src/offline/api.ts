/*
 * Turns the offline exchanges into methods with plain arguments, so that callers need not know
 * which value travels in the path, the query or the body. The client is typed by
 * `OfflineExchanges`, so a changed field has to change there too. Deletions go through
 * `callToRemove`, the rest through `call`.
 */
import { type ApiClient, api, call, callToRemove } from '#core/api/client.ts'
import type { MediaCaps } from '#core/media/records.ts'
import type { DownloadReport, OfflineExchanges } from './exchanges.ts'
import type { OfflineSyncRequest, RuleSettings } from './records.ts'

/** Downloads and rules as the server holds them; `target_device_id` asks for another device of the account. */
export const offlineApi = (client: ApiClient<OfflineExchanges> = api()) => ({
  presets: (item_id: string, device: MediaCaps | undefined, free_bytes?: number) =>
    call(client.POST('/offline/presets', { body: { item_id, device, free_bytes } })),

  downloads: (target_device_id?: string) =>
    call(client.GET('/offline/downloads', { params: { query: { target_device_id } } })),
  // The target goes into the body here, while reading downloads and handling rules put it into the
  // query.
  request: (item_id: string, preset: string, device: MediaCaps | undefined, target_device_id?: string) =>
    call(client.POST('/offline/downloads', { body: { item_id, preset, device, target_device_id } })),
  // Takes no target device, and neither does `remove`: their exchanges have no field for one.
  report: (item_id: string, body: DownloadReport) =>
    call(client.PUT('/offline/downloads/{item_id}', { params: { path: { item_id } }, body })),
  remove: (item_id: string) =>
    callToRemove(client.DELETE('/offline/downloads/{item_id}', { params: { path: { item_id } } })),
  sync: (body: OfflineSyncRequest) => call(client.POST('/offline/sync', { body })),

  rules: (target_device_id?: string) => call(client.GET('/offline/rules', { params: { query: { target_device_id } } })),
  putRule(series_id: string, rule: RuleSettings, device: MediaCaps | undefined, target_device_id?: string) {
    // Picks the fields one by one, because a caller may pass an object that holds more than the
    // settings, such as a whole rule, and TypeScript would let it through.
    const { keep, preset, wifi_only, delete_watched } = rule
    const params = { path: { series_id }, query: { target_device_id } }
    const body = { keep, preset, wifi_only, delete_watched, device }
    return call(client.PUT('/offline/rules/{series_id}', { params, body }))
  },
  removeRule: (series_id: string, target_device_id?: string) =>
    callToRemove(
      client.DELETE('/offline/rules/{series_id}', { params: { path: { series_id }, query: { target_device_id } } }),
    ),
  // Answers how many downloads were queued and removed, not which ones.
  evaluate: (device: MediaCaps) => call(client.POST('/offline/rules/evaluate', { body: { device } })),
})
