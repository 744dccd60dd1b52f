/** Contents of the library or states of requests may have changed. */
export const LIBRARY_EVENT = 'orvan:library'
export const INDEX_EVENT = 'orvan:index'

let revision = 0

/** Tells a list that was put aside whether it has missed something. */
export const libraryRevision = (): number => revision

export function bumpLibrary(): void {
  revision++
  dispatchEvent(new Event(LIBRARY_EVENT))
}

export function onHub(type: string): void {
  if (type === 'library.index_changed') dispatchEvent(new Event(INDEX_EVENT))
  // A greeting follows a time without news.
  else if (type === 'hello' || type === 'library.requests_changed' || type.startsWith('request.')) bumpLibrary()
}
