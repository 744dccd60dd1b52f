import type { PlaybackPlan, PlaybackProgress, PlaybackStartRequest, PlaybackStop } from '#playback/records.ts'
import type { GuestFile, GuestSession, PublicPageData } from './records.ts'

interface Page {
  get: { path: { token: string }; answer: PublicPageData }
}

export interface OfItem {
  path: { token: string; item_key: string }
  headers: { 'X-Orvan-Guest': string }
}

/** How a member reads a public page. */
export interface PublicPageExchanges {
  '/public/{token}': Page
}

/** Directly below the server's base, outside the API, and without a sign-in. A dead link answers 404. */
export interface GuestExchanges {
  '/p/{token}/info': Page
  '/p/{token}/guest': { post: { path: { token: string }; body: { pin?: string }; answer: GuestSession } }
  '/p/{token}/file/{item_key}': { post: OfItem & { answer: GuestFile } }
  '/p/{token}/play/{item_key}': { post: OfItem & { body: PlaybackStartRequest; answer: PlaybackPlan } }
  '/p/{token}/play/{item_key}/progress': { put: OfItem & { body: PlaybackProgress; answer: undefined } }
  '/p/{token}/play/{item_key}/stop': { post: OfItem & { body: PlaybackStop; answer: undefined } }
}
