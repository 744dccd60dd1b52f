import { createSubscriber, SvelteMap, SvelteSet } from 'svelte/reactivity'
import { liveRequestFromRecord } from '../live-request.ts'
import type { ItemRequest } from '../records.ts'
import { requestsApi } from '../requests/api.ts'
import { type RequestUpdate, watchRequests } from '../watch-requests.ts'

function itemRequest(update: RequestUpdate): ItemRequest {
  const { state, ...details } = liveRequestFromRecord(update)
  return { status: state, ...details }
}

/** What the hub has told since the cards were read: a title that was just asked for must not offer that again. */
class RequestNews {
  #byRef = new SvelteMap<string, ItemRequest>()
  #removed = new SvelteSet<string | undefined>()

  /** Listens while any card is shown; those of the next screen are read anew. */
  #shown = createSubscriber(() => {
    let isOver = false
    const stop = watchRequests({
      onRequest: (update) => void this.#byRef.set(update.ref, itemRequest(update)),
      onRemoved: (id) => this.#removed.add(id),
      refresh: async () => {
        const before = new Map(this.#byRef)
        const { items } = await requestsApi().list()
        if (isOver) return
        // After a gap in the messages only the list is sure, but for what was heard while it was on its way.
        for (const [ref, request] of before) if (this.#byRef.get(ref) === request) this.#byRef.delete(ref)
        for (const each of items) if (!this.#byRef.has(each.ref)) this.#byRef.set(each.ref, itemRequest(each))
      },
      open: () => false,
    })
    return () => {
      isOver = true
      stop()
      this.#byRef.clear()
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
