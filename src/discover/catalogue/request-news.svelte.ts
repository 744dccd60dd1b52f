import { createSubscriber, SvelteMap, SvelteSet } from 'svelte/reactivity'
import { liveRequestFromRecord } from '../live-request.ts'
import type { ItemRequest } from '../records.ts'
import { watchRequests } from '../watch-requests.ts'

/** What the hub has told since the cards were read: a title that was just asked for must not offer that again. */
class RequestNews {
  #byRef = new SvelteMap<string, ItemRequest>()
  #removed = new SvelteSet<string | undefined>()

  /** Listens while any card is shown; those of the next screen are read anew. */
  #shown = createSubscriber(() => {
    // After a gap in the messages, what was heard before it may be older than what is read next.
    const forget = () => void this.#byRef.clear()
    const stop = watchRequests({
      onRequest: (update) => {
        const { state, ...details } = liveRequestFromRecord(update)
        this.#byRef.set(update.ref, { status: state, ...details })
      },
      onRemoved: (id) => this.#removed.add(id),
      refresh: forget,
      open: () => false,
    })
    return () => {
      stop()
      forget()
      this.#removed.clear()
    }
  })

  /** The card or album with its request as it stands now. */
  current<T extends { ref: string; request?: ItemRequest }>(entry: T): T {
    this.#shown()
    const request = this.#byRef.get(entry.ref) ?? entry.request
    return { ...entry, request: request && !this.#removed.has(request.id) ? request : undefined }
  }
}

export const requestNews = new RequestNews()
