import { untrack } from 'svelte'
import { ApiError } from '#core/api/errors.ts'
import type { CursorPage } from '#core/api/records.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { keepFocus } from '#core/tv/focus.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { formatters } from '#core/ui/formatters.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { isRequestActive } from '../live-request.ts'
import type { MediaRequest } from '../records.ts'
import { requestErrorText } from '../request-texts.ts'
import { type RequestUpdate, watchRequests } from '../watch-requests.ts'
import { requestsApi } from './api.ts'
import { appendRequests, belongsToTab, type ListTab, requestTabQueries, upsertRequest } from './tabs.ts'

const inWords = (error: unknown) => requestErrorText(error, (time) => formatters().date(Date.parse(time), 'long'))

/** The hub promises no more than a request's id, ref and state. */
const isWhole = (update: RequestUpdate): update is MediaRequest => update.requester !== undefined

type Page = CursorPage<MediaRequest>
type Change = (items: MediaRequest[]) => MediaRequest[]

/** The requests of the tab that is shown, kept up to date, and what is done to them. */
export class RequestList {
  readonly firstPage = new Reading(() => this.#read())
  readonly attempt = new Attempt(inWords)

  // Further pages, actions and the hub overwrite these two, until the first page is read again.
  items = $derived(this.firstPage.value?.items ?? [])
  #page = $derived({ next: this.firstPage.value?.next_cursor })

  #tab: ListTab | undefined
  /** What has happened since the first page was asked for, and may be missing from its answer. */
  #meanwhile: Change[] = []

  get hasMore(): boolean {
    return this.#page.next !== undefined
  }

  /** What is listed, for who comes back to it. */
  snapshot(): Page | undefined {
    return this.firstPage.value && { items: this.items, next_cursor: this.#page.next }
  }

  /** For an effect: lists a tab, or none, and follows it; answers how to stop. `known` stands until it is read. */
  show(tab: ListTab | undefined, known?: Page): () => void {
    this.#tab = tab
    this.attempt.clear()
    const stopReading = untrack(() => this.firstPage.follow(known))
    const stopWatching = watchRequests({
      onRequest: (update) => (isWhole(update) ? this.#put(update) : void this.#refresh()),
      onRemoved: (id) => this.#drop(id),
      refresh: () => this.#refresh(),
      open: () => this.items.some(({ state }) => isRequestActive(state)),
    })
    return () => {
      stopReading()
      stopWatching()
    }
  }

  more(): Promise<boolean> {
    return this.attempt.run(async () => {
      const [tab, page] = [this.#tab, this.#page]
      if (!tab || !page.next) return
      this.firstPage.cancel()
      const { items, next_cursor } = await requestsApi().list({ ...requestTabQueries[tab], cursor: page.next })
      if (page !== this.#page) return
      this.items = appendRequests(this.items, items)
      this.#page = { next: next_cursor }
    })
  }

  /** Runs an action that answers the request as it stands then, or nothing when it is gone. */
  act(id: string, action: () => Promise<MediaRequest | undefined>): Promise<boolean> {
    return this.attempt.run(
      async () => {
        const request = await action()
        if (request) this.#put(request)
        else this.#drop(id)
      },
      (error) => {
        // Somebody else was faster: the list is behind.
        if (error instanceof ApiError && [404, 409].includes(error.status)) void this.#refresh()
        return inWords(error)
      },
    )
  }

  async #read() {
    if (!this.#tab) return
    this.#meanwhile = []
    const page = await requestsApi().list(requestTabQueries[this.#tab])
    return { ...page, items: this.#meanwhile.reduce((items, change) => change(items), page.items) }
  }

  /** Unseen while there is a list; without one, a failure has to show. */
  #refresh(): Promise<void> {
    if (!this.firstPage.value) this.firstPage.reset()
    return this.firstPage.load()
  }

  #put(request: MediaRequest): void {
    const belongs = this.#tab && belongsToTab(this.#tab, request, profileState.current?.id)
    if (belongs) this.#apply((items) => upsertRequest(items, request))
    else this.#drop(request.id)
  }

  #drop(id: string): void {
    this.#apply((items) => items.filter((request) => request.id !== id))
    if (this.items.length > 0 || !this.hasMore) return
    // "Nothing waits" would be untrue while further pages do.
    this.firstPage.reset()
    void this.firstPage.load()
  }

  #apply(change: Change): void {
    if (this.firstPage.loading) this.#meanwhile.push(change)
    if (!this.firstPage.value) return
    keepFocus(() => {
      this.items = change(this.items)
    })
  }
}
