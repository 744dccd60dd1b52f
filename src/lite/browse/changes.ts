import type { HubMessage } from '#core/hub/messages.ts'
import type { MediaRequest } from '#discover/records.ts'

/** Contents of the library or states of requests may have changed. */
export const LIBRARY_EVENT = 'orvan:library'
export const INDEX_EVENT = 'orvan:index'
/** A request is a step further; its detail is a `RequestStep`. */
export const REQUEST_EVENT = 'orvan:request'

export type RequestStep = Pick<MediaRequest, 'ref' | 'state' | 'progress' | 'eta'>

/** They come often, and change one card. Any other state may bring a title to a list or take it away. */
const STEPS: unknown[] = ['searching', 'downloading', 'importing', 'available']

let revision = 0

/** Tells a list that was put aside whether it has missed something. */
export const libraryRevision = (): number => revision

export function bumpLibrary(): void {
  revision++
  dispatchEvent(new Event(LIBRARY_EVENT))
}

export function onHub({ type, data }: HubMessage): void {
  if (type === 'library.index_changed') dispatchEvent(new Event(INDEX_EVENT))
  else if (type === 'request.update' && typeof data?.ref === 'string' && STEPS.includes(data.state)) {
    dispatchEvent(new CustomEvent(REQUEST_EVENT, { detail: data }))
  }
  // A greeting follows a time without news.
  else if (type === 'hello' || type === 'library.requests_changed' || type.startsWith('request.')) bumpLibrary()
}
