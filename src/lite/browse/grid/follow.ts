import { listen } from '../../dom.ts'
import { createTimer, every, type Scope } from '../../scope.ts'
import { bumpLibrary, INDEX_EVENT, LIBRARY_EVENT, REQUEST_EVENT } from '../changes.ts'
import type { Listing } from './listing.ts'

const REFRESH_MS = 200
const ARRIVAL_MS = 5000

/** Keeps a listing true while it is shown. Answers how to catch up with what happened while it was not. */
export function followChanges(scope: Scope, listing: Listing, onChanged: () => void): () => void {
  const delay = createTimer(scope)
  let isWaiting = false
  let isLookingUp = false

  function refreshSoon(): void {
    if (isWaiting) return
    isWaiting = true
    delay.set(REFRESH_MS, async () => {
      isWaiting = false
      if (listing.isLoading) refreshSoon()
      else if (listing.isStale && (await listing.reload(scope.live)) && scope.live()) onChanged()
    })
  }

  /** No message tells when a fulfilled request has become a title of the library. */
  async function lookForArrival(withImporting: boolean): Promise<void> {
    if (isLookingUp || listing.isLoading || document.hidden) return
    isLookingUp = true
    const hasArrived = await listing.hasArrival(withImporting)
    isLookingUp = false
    if (hasArrived && scope.live()) bumpLibrary()
  }

  scope.own(listen(window, LIBRARY_EVENT, refreshSoon))
  scope.own(listen<CustomEvent>(window, REQUEST_EVENT, ({ detail }) => listing.note(detail) && onChanged()))
  scope.own(listen(window, INDEX_EVENT, () => lookForArrival(true)))
  every(scope, ARRIVAL_MS, () => lookForArrival(false))
  return () => (listing.isStale ? refreshSoon() : void lookForArrival(true))
}
