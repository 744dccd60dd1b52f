/*
 * Types for the API client: they say for each path and method what is sent and what is answered,
 * so that a call with a wrong body or query does not compile.
 */
import type { CursorPage } from '#core/api/records.ts'
import type { MediaCaps } from '#core/media/records.ts'
import type { AuditQuery, FileDownload, FileDownloadEvent, FileDownloadOptions, FileRequest } from './records.ts'

type Paging = { limit: number; cursor?: string }
type ById = { path: { id: string } }
/**
 * Asking for options and starting a download both send the device's abilities along with the
 * request.
 */
type Asking = { body: FileRequest & { device: MediaCaps } }

export interface FileExchanges {
  '/downloads/files/presets': { post: Asking & { answer: FileDownloadOptions } }
  '/downloads/files': {
    get: { query: Paging; answer: CursorPage<FileDownload> }
    post: Asking & { answer: FileDownload }
  }
  '/downloads/files/{id}': { get: ById & { answer: FileDownload }; delete: ById & { answer: undefined } }
}

export interface FileAuditExchanges {
  '/admin/file-downloads': { get: { query: AuditQuery & Paging; answer: CursorPage<FileDownload> } }
  '/admin/file-downloads/{id}/events': { get: ById & { query: Paging; answer: CursorPage<FileDownloadEvent> } }
  '/admin/file-downloads/settings': {
    get: { answer: { enabled: boolean } }
    /**
     * The change is answered in the same shape as the reading.
     */
    put: { body: { enabled: boolean }; answer: { enabled: boolean } }
  }
}
