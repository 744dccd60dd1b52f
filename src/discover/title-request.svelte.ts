import { untrack } from 'svelte'
import { Creation } from '#core/api/creation.ts'
import type { Message } from '#core/api/errors.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { formatters } from '#core/ui/formatters.ts'
import { isRequestActive, type LiveRequest, liveRequestFromItem, liveRequestFromRecord } from './live-request.ts'
import type { ItemRequest, RequestCreateBody, RequestKind } from './records.ts'
import { requestAccess } from './request-access.svelte.ts'
import { accessRuleFor, canRequest, canRequestUhd, requestableSeasons } from './request-rules.ts'
import { isDuplicateRequest, requestErrorText } from './request-texts.ts'
import { requestsApi } from './requests/api.ts'
import { type RequestUpdate, watchRequests } from './watch-requests.ts'

/** What can be asked for: a title of the catalogue, an album, or what the library lacks of a series. */
export interface RequestSubject {
  ref: string
  name: string
  kind?: RequestKind
  request?: ItemRequest | undefined
  in_library?: object
  missing_seasons?: number[]
  season_requests?: Record<string, ItemRequest>
  season_count?: number
}

export interface RequestHost {
  readonly title: RequestSubject | undefined
  /** The host shows a title of the catalogue that becomes the library's once it arrives. */
  readonly settling: boolean
  /** Reads the title again: its request has moved on. */
  onstale(): unknown
  /** The title has been asked for. */
  onsent(): void
}

/** A title that has arrived may take the server a moment to show; asking for ever would not help. */
const MOST_SETTLING = 4
const MOST_SEASONS = 100

/** Asking for one title, and what has become of it. */
export class TitleRequest {
  live = $state.raw<LiveRequest>()
  readonly attempt = new Attempt((error) => this.#refused(error))
  /** The open sheet, with the seasons it starts with. */
  sheet = $state.raw<{ seasons: number[] }>()

  readonly #host: RequestHost
  #creation = new Creation(async () => (await requestsApi().list()).items)
  #settleCount = 0
  #staleCall: Promise<void> | undefined

  title = $derived.by(() => this.#host.title)
  kind = $derived(this.title?.kind ?? 'film')
  /** The library has the series, so that only missing seasons can be asked for. */
  partly = $derived(this.kind === 'series' && this.title?.in_library !== undefined)
  requestable = $derived(requestableSeasons(this.title?.missing_seasons, this.title?.season_requests))
  choices = $derived(this.partly ? this.requestable : firstSeasons(this.title?.season_count))
  canStart = $derived.by(() => {
    if (!this.title || !canRequest(requestAccess.value, this.kind)) return false
    if (this.partly) return this.requestable.length > 0
    return !this.title.in_library && (!this.live || ['declined', 'failed'].includes(this.live.state))
  })
  uhdPossible = $derived(canRequestUhd(requestAccess.value, this.kind))
  /** There is something to choose before the request can be sent. */
  needsSheet = $derived(this.partly || (this.kind === 'series' && this.choices.length > 1) || this.uhdPossible)

  /** What its page can start with; nothing before there is a title. */
  readyKind = $derived(
    this.title && (this.title.in_library && !this.title.missing_seasons?.length ? 'owned' : 'requestable'),
  )

  /** Seasons that have arrived while the title still lists them as missing. */
  #availableSignature = $derived.by(() => {
    const { missing_seasons = [], season_requests = {} } = this.title ?? {}
    return missing_seasons
      .filter((season) => season_requests[season]?.status === 'available')
      .map((season) => `${season}:${season_requests[season]?.id}`)
      .join()
  })
  #ref = $derived(this.title?.ref)
  #given = $derived(this.title?.request)

  constructor(host: RequestHost) {
    this.#host = host

    let known: string | undefined
    $effect.pre(() => {
      const [ref, given] = [this.#ref, this.#given]
      untrack(() => {
        // A title that says nothing of a request may only be older than what the hub has told.
        if (ref !== known || given) this.live = liveRequestFromItem(given)
        if (ref === known) return
        known = ref
        this.#settleCount = 0
        this.attempt.clear()
        this.sheet = undefined
      })
    })
    $effect.pre(() => {
      void this.#availableSignature
      this.#settleCount = 0
    })
    $effect(() =>
      watchRequests({
        onRequest: (update) => this.#hear(update),
        onRemoved: (id) => this.#forget(id),
        refresh: () => this.#refresh(),
        open: () => this.#isOpen(),
      }),
    )
  }

  /** Asks for the title, or opens the sheet where there is a choice; a season opens it with that one chosen. */
  start = (season?: number): void => {
    const { title } = this
    if (!title || !this.canStart || this.attempt.busy) return
    if (season !== undefined && !this.requestable.includes(season)) return
    this.attempt.clear()
    if (!this.needsSheet) return void this.send({ uhd: false })
    this.sheet = { seasons: season !== undefined ? [season] : this.partly ? this.requestable : [] }
  }

  async send(wanted: Omit<RequestCreateBody, 'ref'>): Promise<void> {
    const { title, live: before, partly } = this
    if (!title || this.attempt.busy) return
    await this.attempt.run(async () => {
      const request = await this.#creation.make({
        known: [before, ...Object.values(title.season_requests ?? {})].filter((each) => each !== undefined),
        isIt: ({ ref, state }) => ref === title.ref && isRequestActive(state),
        create: () => requestsApi().create({ ref: title.ref, ...wanted }),
      })
      if (partly) await this.#read()
      // The hub may have told of the new request already, and then knows more.
      else if (this.live === before || this.live?.id !== request.id) this.#show(liveRequestFromRecord(request))
      this.sheet = undefined
      this.#host.onsent()
    })
    void requestAccess.load()
  }

  #refused(error: unknown): Message {
    if (isDuplicateRequest(error)) void this.#host.onstale()
    const { value: access } = requestAccess
    const quota = access && accessRuleFor(access, this.kind).quota
    return requestErrorText(error, (time) => formatters().date(time, 'long'), quota)
  }

  #show(next: LiveRequest): void {
    const was = this.live?.state
    this.live = next
    if (next.state === was) return
    if (next.state === 'available') {
      this.#settleCount = 0
      if (this.#isSettling()) void this.#read()
    } else if (was === 'available') void this.#host.onstale()
  }

  #hear(update: RequestUpdate): void {
    if (update.ref !== this.title?.ref) return
    if (this.partly) void this.#read()
    else this.#show(liveRequestFromRecord(update))
  }

  #forget(id: string): void {
    const ofSeason = Object.values(this.title?.season_requests ?? {}).some((request) => request.id === id)
    if (this.live?.id === id) this.live = undefined
    else if (!ofSeason) return
    void this.#read()
  }

  /** The request has ended well, but the host still shows the catalogue's title. */
  #isSettling(): boolean {
    const arrived = this.kind !== 'album' && this.live?.state === 'available'
    return arrived && this.#host.settling && this.#settleCount < MOST_SETTLING
  }

  /** Has the host read the title again, once at a time: whoever asks meanwhile shares that reading. */
  #read(): Promise<void> {
    if (!this.#staleCall && (this.#availableSignature || this.#isSettling())) this.#settleCount++
    this.#staleCall ??= (async () => {
      try {
        await this.#host.onstale()
      } catch (error) {
        console.error('request', error)
      }
      this.#staleCall = undefined
    })()
    return this.#staleCall
  }

  async #refresh(): Promise<void> {
    if (this.partly || this.#isSettling()) return this.#read()
    const { live, title } = this
    if (!live) return
    const { items } = await requestsApi().list()
    const own = items.find(({ id, ref }) => id === live.id && ref === title?.ref)
    if (own && this.live === live) this.#show(liveRequestFromRecord(own))
  }

  #isOpen(): boolean {
    if (!this.partly) return this.#isSettling() || (this.live !== undefined && isRequestActive(this.live.state))
    const requests = Object.values(this.title?.season_requests ?? {})
    return (
      requests.some(({ status }) => isRequestActive(status)) ||
      (this.#availableSignature !== '' && this.#settleCount < MOST_SETTLING)
    )
  }
}

const firstSeasons = (count = 0): number[] => Array.from({ length: Math.min(count, MOST_SEASONS) }, (_, i) => i + 1)
