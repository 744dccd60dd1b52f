/*
 * Describes the offline requests and answers as types alone, by path and method. `offlineApi`
 * types its client with them, so a mismatch in a path, a body or an answer shows when compiling.
 * They check nothing at run time.
 */
import type { MediaCaps } from '#core/media/records.ts'
import type {
  OfflineDownload,
  OfflinePresets,
  OfflineRule,
  OfflineSyncRequest,
  OfflineSyncResponse,
  RuleSettings,
} from './records.ts'

/** Another device of the account; this one when absent. */
interface Target {
  /**
   * Part of the query in most exchanges that take it, but of the body when downloads are
   * requested.
   */
  target_device_id?: string
}

export interface DownloadReport {
  state: 'downloading' | 'paused' | 'ready' | 'failed'
  /**
   * Reported along with the state, so a paused download can tell how far it came.
   */
  bytes_done: number
  /** Tells the server of a copy that came from a folder. */
  imported?: { preset: string; sha256: string; size: number }
}

export interface OfflineExchanges {
  '/offline/presets': {
    post: { body: { item_id: string; device?: MediaCaps; free_bytes?: number }; answer: OfflinePresets }
  }
  '/offline/downloads': {
    get: { query: Target; answer: { items: OfflineDownload[] } }
    /** A series, a season or an album answers its members. */
    post: {
      body: { item_id: string; preset: string; device?: MediaCaps } & Target
      answer: { items: OfflineDownload[] }
    }
  }
  '/offline/downloads/{item_id}': {
    /**
     * An answer of `undefined` means that the caller gets no data back.
     */
    put: { path: { item_id: string }; body: DownloadReport; answer: undefined }
    delete: { path: { item_id: string }; answer: undefined }
  }
  '/offline/sync': { post: { body: OfflineSyncRequest; answer: OfflineSyncResponse } }
  '/offline/rules': { get: { query: Target; answer: { items: OfflineRule[] } } }
  '/offline/rules/evaluate': { post: { body: { device: MediaCaps }; answer: { queued: number; removed: number } } }
  '/offline/rules/{series_id}': {
    put: {
      path: { series_id: string }
      query: Target
      /**
       * The device's media abilities travel beside the settings and are optional here, while
       * evaluating the rules requires them.
       */
      body: RuleSettings & { device?: MediaCaps }
      answer: { rule: OfflineRule }
    }
    delete: { path: { series_id: string }; query: Target; answer: undefined }
  }
}
