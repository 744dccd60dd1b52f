import { SvelteMap } from 'svelte/reactivity'
import { onWatched } from '#core/app/video.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import type { HubMessage } from '#core/hub/messages.ts'
import { Listeners } from '#core/plain/listeners.ts'
import { liveRequestFromRecord } from '#discover/live-request.ts'
import type { ItemRequest } from '#discover/records.ts'
import { parseRequestUpdate } from '#discover/watch-requests.ts'
import type { LibraryItem } from '../records.ts'

/** After a hello, whatever was said during the outage has been missed. */
const CHANGES = ['library.index_changed', 'library.requests_changed', 'request.removed', 'hello']

/** What the hub tells of the library, whatever screen is open. */
class LibraryNews {
  /** Grows when titles may have come, gone or been watched; a listing that is behind reads itself again. */
  revision = 0
  /** By the request's id, or by its title's reference for records that do not name it. */
  #requests = new SvelteMap<string, ItemRequest>()
  #listeners = new Listeners()

  constructor() {
    viewer.onChange(() => this.#requests.clear())
  }

  hear(message: HubMessage): void {
    if (message.type === 'hello') this.#requests.clear()
    if (CHANGES.includes(message.type) || this.#isNewRequest(message)) this.grow()
  }

  grow(): void {
    this.revision++
    this.#listeners.call()
  }

  /** Answers how to stop. */
  onGrowth(listener: () => void): () => void {
    return this.#listeners.add(listener)
  }

  /** The title with its request as it stands now: a download moves on far too often to read a listing each time. */
  current(item: LibraryItem): LibraryItem {
    const request = item.request && this.#requests.get(item.request.id ?? item.catalog_ref ?? '')
    return request ? { ...item, request } : item
  }

  /** Only a new request of this profile adds a title; all that follows concerns that title alone. */
  #isNewRequest(message: HubMessage): boolean {
    const update = parseRequestUpdate(message)
    if (!update) return false
    const isKnown = this.#requests.has(update.id)
    const { state: status, ...details } = liveRequestFromRecord(update)
    for (const key of [update.id, update.ref]) this.#requests.set(key, { status, ...details })
    const isOwn = !update.requester || update.requester.profile_id === viewer.profile
    return !isKnown && isOwn && (status === 'requested' || status === 'approved')
  }
}

export const libraryNews = new LibraryNews()
hub.listen((message) => libraryNews.hear(message))
onWatched(() => libraryNews.grow())
