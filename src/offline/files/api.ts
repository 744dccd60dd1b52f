/*
 * Wraps the file download endpoints in two sets of functions, one for the account's own downloads
 * and one for administrators. The calls go through a typed client that tests or callers can
 * replace. Asking for the options and starting a download also react to a refusal by updating what
 * the app knows of the account and the server.
 */
import { type ApiClient, ApiError, api, call, callToRemove } from '#core/api/client.ts'
import { fetchMeta } from '#core/app/meta.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import type { MediaCaps } from '#core/media/records.ts'
import type { FileAuditExchanges, FileExchanges } from './exchanges.ts'
import type { AuditQuery, FileRequest } from './records.ts'

/**
 * The browser tests answer addresses with this number in them, so both have to change together.
 */
const HISTORY_PAGE = 30
const AUDIT_PAGE = 40

/** The account has lost the right since the page learned of it, or the server offers this to nobody any more. */
function followRights(error: unknown): never {
  // Neither refresh is awaited: the caller gets the error at once, and the rights in the interface
  // follow when the answers arrive.
  if (error instanceof ApiError && error.status === 403) {
    void session.refresh()
    void fetchMeta()
  }
  throw error
}

/** The account's downloads of titles as ordinary files. */
export const filesApi = (client: ApiClient<FileExchanges> = api()) => ({
  options: (item_id: string, device: MediaCaps, version_id?: string) =>
    call(client.POST('/downloads/files/presets', { body: { item_id, kind: 'original', device, version_id } })).catch(
      followRights,
    ),
  start: (request: FileRequest, device: MediaCaps) =>
    call(client.POST('/downloads/files', { body: { ...request, device } })).catch(followRights),
  list: (cursor?: string) =>
    call(client.GET('/downloads/files', { params: { query: { limit: HISTORY_PAGE, cursor } } })),
  download: (id: string) => call(client.GET('/downloads/files/{id}', { params: { path: { id } } })),
  remove: (id: string) => callToRemove(client.DELETE('/downloads/files/{id}', { params: { path: { id } } })),
})

/** Everybody's, for administrators. */
export const fileAuditApi = (client: ApiClient<FileAuditExchanges> = api()) => ({
  // `limit` and `cursor` come after the spread query, so they win over fields of the same name.
  search: (query: AuditQuery, cursor?: string) =>
    call(client.GET('/admin/file-downloads', { params: { query: { ...query, limit: AUDIT_PAGE, cursor } } })),
  events(id: string, cursor?: string) {
    const params = { path: { id }, query: { limit: AUDIT_PAGE, cursor } }
    return call(client.GET('/admin/file-downloads/{id}/events', { params }))
  },
  settings: () => call(client.GET('/admin/file-downloads/settings')),
  setEnabled: (enabled: boolean) => call(client.PUT('/admin/file-downloads/settings', { body: { enabled } })),
})
