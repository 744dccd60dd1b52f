import { untrack } from 'svelte'
import { hasCode, isLost, isOutdating } from '#core/api/errors.ts'
import type { CursorPage } from '#core/api/records.ts'
import { settled } from '#core/api/settled.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { PagedList, type PagedSnapshot } from '#core/lists/paged-list.svelte.ts'
import { keepFocus } from '#core/tv/focus.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { formatters } from '#core/ui/formatters.ts'
import { isRequestActive } from '../live-request.ts'
import type { MediaRequest, RequestState } from '../records.ts'
import { requestErrorText } from '../request-texts.ts'
import { type RequestUpdate, watchRequests } from '../watch-requests.ts'
import { requestsApi } from './api.ts'
import { belongsToTab, type ListTab, requestTabQueries, upsertRequest } from './tabs.ts'

const inWords = (error: unknown) => requestErrorText(error, (time) => formatters().date(time, 'long'))

/** The hub promises no more than a request's id, ref and state. */
const isWhole = (update: RequestUpdate): update is MediaRequest => update.requester !== undefined

const GONE = 'gone'

/** What has become of a request since it was in a state; nothing while it still is. */
const readChanged = (id: string, before: RequestState | undefined) =>
  requestsApi()
    .read(id)
    .then(
      (now) => (now.state === before ? undefined : now),
      (error) => (hasCode(error, 'not_found') ? GONE : Promise.reject(error)),
    )

type Listing = PagedList<MediaRequest>
export type LeftRequests = PagedSnapshot<MediaRequest, CursorPage<MediaRequest>>

/** The requests of the tab that is shown, kept up to date, and what is done to them. */
export class RequestList {
  /** Absent while another kind of tab is shown. */
  listing = $state.raw<Listing>()
  readonly attempt = new Attempt(inWords)

  items = $derived(this.listing?.items ?? [])

  /** Whose sheet is open. */
  declining = $state.raw<MediaRequest>()
  /** What somebody else has made of it meanwhile. */
  outcome = $state.raw<RequestUpdate>()
  #isTold = $state(false)
  /** A row that is not listed any more says nothing: newer ones may have pushed it off the page. */
  isDecided = $derived(
    !this.attempt.busy &&
      (this.#isTold || this.items.some(({ id, can_decide }) => id === this.declining?.id && !can_decide)),
  )

  #tab: ListTab | undefined

  /** For an effect: lists a tab, or none, and follows it; answers how to stop. `known` stands until it is read. */
  show(tab: ListTab | undefined, known?: LeftRequests): () => void {
    this.#tab = tab
    this.attempt.clear()
    this.declining = undefined
    untrack(() => this.load(known))
    if (!tab) return () => {}
    return watchRequests({
      onRequest: (update) => {
        if (update.state !== 'requested') this.#tellDecliner('request_not_pending', update.id, update)
        if (isWhole(update)) this.#put(update)
        else void this.#refresh()
      },
      onRemoved: (id) => {
        this.#tellDecliner('not_found', id)
        this.#drop(id)
      },
      refresh: () => this.#refresh(),
      open: () => this.listing?.status === 'error' || this.items.some(({ state }) => isRequestActive(state)),
    })
  }

  /** Starts afresh: what is still on its way reaches the old listing only. */
  load(known?: LeftRequests): void {
    const query = this.#tab && requestTabQueries[this.#tab]
    this.listing = query && new PagedList((cursor) => requestsApi().list({ ...query, ...(cursor && { cursor }) }))
    void this.listing?.start(known)
  }

  more(): Promise<boolean> {
    return this.attempt.run(async () => {
      const { listing } = this
      await listing?.more(true)
      if (listing === this.listing && listing?.moreFailed) throw listing.error
    })
  }

  startDecline(request: MediaRequest): void {
    this.attempt.clear()
    this.outcome = undefined
    this.#isTold = false
    this.declining = request
  }

  stopDecline(): void {
    this.attempt.clear()
    this.declining = undefined
  }

  decline({ id }: MediaRequest, reason: string): Promise<boolean> {
    return this.act(id, () => requestsApi().decline(id, reason))
  }

  #tellDecliner(why: string, id: string, outcome?: RequestUpdate): void {
    if (this.declining?.id !== id) return
    this.#isTold = true
    // While the decline is on its way, its own answer says what came of it.
    if (this.attempt.busy) return
    this.outcome = outcome
    this.attempt.failure = { key: `requests.error.${why}` }
  }

  /** Runs an action that answers the request as it stands then, or nothing when it is gone. */
  act(id: string, action: () => Promise<MediaRequest | undefined>): Promise<boolean> {
    const before = this.items.find((each) => each.id === id)?.state
    return this.attempt.run(
      async () => {
        const request = await settled(
          async () => (await action()) ?? GONE,
          () => readChanged(id, before),
        )
        if (this.declining?.id === id) this.declining = undefined
        if (request === GONE) this.#drop(id)
        else this.#put(request)
      },
      (error) => {
        if (isOutdating(error)) {
          // Somebody else was faster, unless the answer alone is missing.
          this.#isTold ||= !isLost(error)
          void this.#refresh()
        }
        return inWords(error)
      },
    )
  }

  /** Unseen while there is a list; without one, a failure has to show. */
  async #refresh(): Promise<void> {
    if (this.listing?.status === 'ready') await this.listing.refresh()
    else this.load()
  }

  #put(request: MediaRequest): void {
    const belongs = this.#tab && belongsToTab(this.#tab, request, profileState.current?.id)
    if (belongs) keepFocus(() => this.listing?.change((items) => upsertRequest(items, request)))
    else this.#drop(request.id)
  }

  #drop(id: string): void {
    keepFocus(() => this.listing?.remove(id))
    // "Nothing waits" would be untrue while further pages do.
    if (this.listing?.next && this.items.length === 0) this.load()
  }
}
