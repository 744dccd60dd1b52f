/*
 * Keeps a household's media requests in memory and moves them from asking to arrival. A request
 * starts as requested or approved, then passes through searching, downloading and importing to
 * available, unless it is declined or fails. Updates to a stored request go through change, which
 * notifies people, hands finished titles to the library, tells the accounts concerned and sets the
 * timer for the next step. The sample requests are filled in on first use, so code that reads the
 * list calls seed beforehand. What a person sees and may do is worked out for each viewer and not
 * stored.
 */
import type { ItemRequest, MediaRequest, RequestAccess, RequestKind, RequestState } from '#discover/records.ts'
import type { LibraryKind } from '#library/records.ts'
import type { ProfileState } from '../accounts/state.ts'
import { absent, refuse } from '../handlers.ts'
import { type Household, iso } from '../household.ts'
import { type Library, type Person, profileOf } from '../library/library.ts'
import { DAY, type Entry } from '../library/titles/entries.ts'
import { refOf } from './catalogue.ts'
import { sampleRequests } from './sample-requests.ts'

/**
 * The fields left out depend on who is looking, so record adds them for each viewer.
 */
interface Request extends Omit<MediaRequest, 'requester' | 'can_decide' | 'can_retry' | 'can_cancel'> {
  /** Who asked, for what, and when: only the server knows. */
  behind: { by: ProfileState; account: string; entry: Entry; at: number }
}

export type Requests = ReturnType<typeof createRequests>

const libraryKinds: Record<RequestKind, LibraryKind> = { film: 'movies', series: 'series', album: 'music' }
/**
 * An ended request no longer blocks a new one for the same title, cannot be cancelled according to
 * its record, and is passed over by arrive.
 */
const ended = (state: RequestState) => state === 'available' || state === 'declined' || state === 'failed'

/** How long a request stays in a state before it moves on by itself, in seconds. */
const pace: Partial<Record<RequestState, number>> = { approved: 2, searching: 4, downloading: 2, importing: 4 }

export function createRequests({ accounts, hub, notify, now }: Household, library: Library) {
  const requests: Request[] = []
  // Ids of items that came through a request. They stay here even when the request itself is
  // cancelled or forgotten.
  const brought = new Set<string>()
  /** The kinds of title that a companion of the server fetches. */
  const available: RequestAccess['available'] = { film: true, series: true, album: true }
  let held = false
  /** While indexing is held: what is available, but not in the library yet. */
  let unindexed: Request[] | undefined
  // Goes up only, so the id of a removed request is not given out again.
  let count = 0
  let seeded = false

  // Admins, and accounts without a share, may do everything without approval or quota. For the
  // others the rules are read from the account each time, so a changed quota counts at once.
  function rulesOf({ account }: Person) {
    const free = { allowed: true, approval: 'auto' } as const
    const everything = { films: free, series: free, uhd: free, music: free, manage: true }
    return account.role === 'admin' || !account.share ? everything : account.share.requests
  }

  const isManager = (person: Person) => rulesOf(person).manage
  // Compares the profile object itself, not its id, so a copy of a profile would own nothing.
  const isOwn = (request: Request, { profile }: Person) => request.behind.by === profile

  // Takes out what only the server may know and adds the viewer's rights. While a request waits, a
  // member who asked can cancel but not decide; a manager who did not ask can decide but not
  // cancel.
  function record(request: Request, viewer: Person): MediaRequest {
    const { behind, ...facts } = request
    return {
      ...facts,
      requester: { name: behind.by.name, profile_id: behind.by.id },
      can_decide: isManager(viewer) && request.state === 'requested',
      can_retry: (isManager(viewer) || isOwn(request, viewer)) && request.state === 'failed',
      can_cancel: isOwn(request, viewer) && !ended(request.state),
    }
  }

  function tell(request: Request): void {
    for (const account of accounts.values()) {
      const person = { account, profile: account.profiles[0] }
      if (account.id !== request.behind.account && !isManager(person)) continue
      // The asking account gets the record as seen by the profile that asked, managers as seen by
      // their first profile.
      const viewer = account.id === request.behind.account ? { account, profile: request.behind.by } : person
      hub.send(account.id, { type: 'request.update', data: { ...record(request, viewer) } })
    }
  }

  /** The titles that an account's library lists as requested are others now. */
  const tellListed = ({ behind }: Request) => hub.send(behind.account, { type: 'library.requests_changed' })

  function index({ behind: { entry }, seasons }: Request): void {
    // The id is noted first, so it is already known to whatever the arrival sets off.
    brought.add(entry.item.id)
    library.arrive(entry, seasons)
  }

  /** Who may decide hears of a request that waits, and who asked hears what became of it. */
  function announce({ state, title, kind, ref, reason, behind }: Request): void {
    // If the account is gone there is nobody to notify, and the empty list says so.
    const asking = accounts.get(behind.account) ?? []
    if (state === 'approved' || ended(state)) notify(asking, `request.${state}`, { title, kind, ref, reason })
    if (state !== 'requested') return
    const deciding = [...accounts.values()].filter((account) => isManager({ account }))
    notify(deciding, 'request.pending', { requester: { name: behind.by.name }, title })
  }

  function change(request: Request, changes: Partial<Request>): void {
    // Must run before the changes are assigned, as the old state is needed for comparison. The
    // merged copy gives the notice the new state and reason. A mere step in progress notifies
    // nobody.
    if (changes.state && changes.state !== request.state) announce({ ...request, ...changes })
    Object.assign(request, changes)
    if (request.state === 'available') {
      // These fields describe work under way and would otherwise still show on a finished request.
      delete request.progress
      delete request.eta
      delete request.observation
      if (unindexed) unindexed.push(request)
      else index(request)
    }
    // Told after indexing, so pages hear "available" once the title is in the library, unless
    // indexing is held.
    tell(request)
    moveOn(request)
  }

  /** What happens next without anybody's doing. */
  function moveOn(request: Request): void {
    const { state, progress = 0 } = request
    const seconds = pace[state]
    // States without a pace, such as requested or failed, wait for somebody to act.
    if (!seconds) return
    setTimeout(() => {
      // Drops a timer that has become stale: requests are held, or this one has moved on or been
      // removed. Progress is compared as well because downloading keeps its state over many steps,
      // and two timers for one step would otherwise both advance it.
      if (held || request.state !== state || (request.progress ?? 0) !== progress || !requests.includes(request)) return
      if (state === 'approved') change(request, { state: 'searching' })
      else if (state === 'searching') change(request, { state: 'downloading', progress: 0.04 })
      else if (state === 'importing') change(request, { state: 'available' })
      else if (progress < 0.9) {
        // Progress runs 0.04, 0.16, 0.28 and so on to 0.88 and then 1, where importing follows.
        // Rounding to two places keeps floating-point dust out. The time left is counted from the
        // progress before the step: at 0.04 it is 19.2 seconds.
        const eta = iso(now() + (1 - progress) * 20_000)
        change(request, { progress: Math.round((progress + 0.12) * 100) / 100, eta })
      } else change(request, { state: 'importing', progress: 0 })
    }, seconds * 1000).unref()
  }

  // Values in more override the defaults, since they are spread last. A number of days dates the
  // request back; the caller still has to add it to the list.
  function make(person: Person, entry: Entry, more: Partial<Request>, days = 0): Request {
    const { kind, name, year, image } = entry.item
    return {
      id: `request-${++count}`,
      ref: refOf(entry),
      kind: kind as RequestKind,
      title: name,
      ...(year && { year }),
      ...(image && { poster: image }),
      uhd: false,
      state: 'approved',
      behind: { by: profileOf(person), account: person.account.id, entry, at: now() - days * DAY },
      ...more,
    }
  }

  function seed(): void {
    if (seeded) return
    // Set before the samples are made, so a call that leads back here does not fill the list
    // twice.
    seeded = true
    const samples = sampleRequests(library, now())
    for (const [i, account] of [...accounts.values()].entries()) {
      const [profile] = account.profiles
      for (const [k, [entry, more]] of (samples[i] ?? []).entries()) {
        // Samples go straight into the list, without notices or timers. The second sample of the
        // second account is 2.1 days old; the tenths keep accounts from sharing a time. A missing
        // entry is skipped without shifting the ages of the rest.
        if (entry && profile) requests.push(make({ account, profile }, entry, more, k + 1 + i / 10))
      }
    }
  }

  const find = (id: string, may: (request: Request) => boolean) => {
    seed()
    // A request that the person may not touch ends just like one that does not exist, so its id
    // gives nothing away.
    return requests.find((request) => request.id === id && may(request)) ?? absent()
  }

  /** The newest request for a title that a person may know of. */
  const current = (ref: string, person: Person) => {
    seed()
    // Matches by account, so a request made by another profile of the same account is found too.
    return requests.findLast(
      (request) => request.ref === ref && (request.behind.account === person.account.id || isManager(person)),
    )
  }

  // Progress is checked against undefined because 0 is a real value: importing begins with it.
  const itemRequest = ({ state, id, progress, eta, reason, observation }: Request): ItemRequest => ({
    status: state,
    id,
    ...(progress !== undefined && { progress }),
    ...(eta && { eta }),
    ...(reason && { reason }),
    ...(observation && { observation }),
  })

  const usedOf = (person: Person, kind: RequestKind) => {
    // Compares the year and month of the ISO time, such as "2025-03". Declined and failed requests
    // count as used; cancelled ones have left the list and do not.
    const month = iso(now()).slice(0, 7)
    return requests.filter(
      (request) => isOwn(request, person) && request.kind === kind && iso(request.behind.at).startsWith(month),
    ).length
  }

  function access(person: Person): RequestAccess {
    seed()
    const rules = rulesOf(person)
    const date = new Date(now())
    // The first of next month in UTC. In December the month number becomes 12, which Date.UTC
    // turns into January of the next year.
    const resets_at = iso(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 1))
    // A child's profile gets "none" whatever the account may do. A quota appears only where the
    // rule sets one that is not zero.
    const rule = (of: (typeof rules)['films'], kind: RequestKind) => ({
      mode: !of.allowed || person.profile?.kids ? 'none' : of.approval === 'manual' ? 'approval' : 'auto',
      ...('quota_per_month' in of &&
        of.quota_per_month && { quota: { limit: of.quota_per_month, used: usedOf(person, kind), resets_at } }),
    })
    return {
      films: rule(rules.films, 'film'),
      series: rule(rules.series, 'series'),
      music: rule(rules.music, 'album'),
      uhd: rule(rules.uhd, 'film'),
      available: { ...available },
      uhd_available: { film: true, series: false },
      manage: rules.manage,
    }
  }

  return {
    access,
    brought: ({ item }: Entry) => brought.has(item.id),

    /** The titles that a profile still waits for, as the library lists them. */
    waitingFor(person: Person, kind: LibraryKind): Entry[] {
      seed()
      // Of several requests for one title the Map keeps the last, at the place of the first.
      // Titles that the library already finds are left out afterwards, while one that is available
      // but not yet indexed stays.
      const own = requests.filter((request) => isOwn(request, person) && libraryKinds[request.kind] === kind)
      // Asked for again after a refusal, a title stands there once.
      return [...new Map(own.map((request) => [request.ref, request])).values()]
        .filter(({ behind }) => !library.find(behind.entry.item.id))
        .map((request) => {
          const { entry, at } = request.behind
          const { image, backdrop: _, ...item } = entry.item
          // Builds a new entry, leaving the catalogue's own untouched. The reference serves as id,
          // and the picture moves to request_poster, except for albums, which get none.
          return {
            ...entry,
            added_at: at,
            item: {
              ...item,
              id: request.ref,
              catalog_ref: request.ref,
              request: itemRequest(request),
              ...(image && request.kind !== 'album' && { request_poster: image }),
            },
          }
        })
    },

    /** The request behind a title. Once the library has a series, its seasons have requests of their own. */
    of(ref: string, person: Person): ItemRequest | undefined {
      const request = current(ref, person)
      // A request for seasons stands for the whole title only until the library has the series;
      // from then on ofSeasons reports it season by season.
      const forSeasons = request?.seasons?.length && library.find(request.behind.entry.item.id)
      return request && !forSeasons ? itemRequest(request) : undefined
    },

    ofSeasons(ref: string, person: Person): Record<string, ItemRequest> {
      seed()
      const own = requests.filter((request) => request.ref === ref && (isOwn(request, person) || isManager(person)))
      // When two requests name the same season, the later one in the list wins.
      return Object.fromEntries(own.flatMap((request) => (request.seasons ?? []).map((n) => [n, itemRequest(request)])))
    },

    list(person: Person, scope: string): MediaRequest[] {
      seed()
      // Someone who is no manager gets just their own requests, even with scope "all". The filter
      // makes a new array, so sorting does not disturb the order that findLast relies on.
      return requests
        .filter((request) => isOwn(request, person) || (scope === 'all' && isManager(person)))
        .sort((a, b) => b.behind.at - a.behind.at)
        .map((request) => record(request, person))
    },

    get: (person: Person, id: string) =>
      record(
        find(id, (r) => isOwn(r, person) || isManager(person)),
        person,
      ),

    create(person: Person, entry: Entry, { uhd, seasons }: { uhd: boolean; seasons?: number[] }): MediaRequest {
      const kind = entry.item.kind as RequestKind
      const own = access(person)
      // A request in UHD has to satisfy two rules, and the stricter one decides: if either needs
      // approval, the request waits.
      const rules = [
        kind === 'film' ? own.films : kind === 'series' ? own.series : own.music,
        ...(uhd ? [own.uhd] : []),
      ]
      if (person.profile?.kids) throw refuse(403, 'kids_cannot_request')
      if (!available[kind]) throw refuse(503, 'requests_unavailable')
      if (rules.some(({ mode }) => mode === 'none')) throw refuse(403, 'request_not_allowed')
      // Seasons may be asked for although the series is in the library; a whole title may not.
      if (!seasons?.length && library.find(entry.item.id)) throw refuse(409, 'already_in_library')
      // With season 3 under way, asking for 3 and 4 is refused but 4 alone is allowed. Without
      // seasons, any open request for the title counts as the same.
      const isSame = (other: Request) => !seasons?.length || seasons.some((n) => other.seasons?.includes(n))
      if (requests.some((other) => other.ref === refOf(entry) && !ended(other.state) && isSame(other))) {
        throw refuse(409, 'already_requested')
      }
      // With a limit of 2, the third request in a month is refused.
      const spent = rules.find(({ quota }) => quota && quota.used >= quota.limit)?.quota
      if (spent)
        throw refuse(403, 'request_quota_exceeded', { params: { limit: spent.limit, resets_at: spent.resets_at } })
      const waits = rules.some(({ mode }) => mode === 'approval')
      const request = make(person, entry, {
        uhd,
        ...(seasons?.length && { seasons }),
        ...(waits && { state: 'requested', observation: { wait: 'awaiting_approval' } }),
      })
      // Has to be in the list before change runs, because the timer ignores requests that are not.
      requests.push(request)
      tellListed(request)
      // Announced by hand, since the empty change below sees no new state. It is there to tell the
      // pages and start the first timer.
      if (waits) announce(request)
      change(request, {})
      return record(request, person)
    },

    /** The requests of an account that is removed go with it. */
    forget(accountId: string): void {
      // The filter gives a copy to walk through, so removing from the list does not skip any.
      for (const request of requests.filter(({ behind }) => behind.account === accountId)) {
        requests.splice(requests.indexOf(request), 1)
        for (const { id } of accounts.values()) hub.send(id, { type: 'request.removed', data: { id: request.id } })
      }
    },

    cancel(person: Person, id: string): void {
      // Only the profile that asked can cancel; a manager gets absent for someone else's request.
      // A timer still running finds the request gone and does nothing.
      const request = find(id, (r) => isOwn(r, person))
      requests.splice(requests.indexOf(request), 1)
      tellListed(request)
      for (const account of accounts.values()) hub.send(account.id, { type: 'request.removed', data: { id } })
    },

    decide(person: Person, id: string, decision: { reason: string } | undefined): MediaRequest {
      const request = find(id, () => isManager(person))
      if (request.state !== 'requested') throw refuse(409, 'request_not_pending')
      // Deleted by hand, because assigning the changes cannot remove the note that the request
      // awaits approval.
      delete request.observation
      change(request, decision ? { state: 'declined', reason: decision.reason } : { state: 'approved' })
      return record(request, person)
    },

    retry(person: Person, id: string): MediaRequest {
      const request = find(id, (r) => isOwn(r, person) || isManager(person))
      if (request.state !== 'failed') throw refuse(409, 'request_not_failed')
      // The reason belongs to the failure and would otherwise stay on the request while it is
      // searched for again.
      delete request.reason
      change(request, { state: 'searching' })
      return record(request, person)
    },

    commands: {
      /** A requested title is in the library from now on. */
      arrive(ref: string) {
        seed()
        // Takes every open request for the title, whoever made it, even one that still waits for
        // approval.
        for (const request of requests.filter((each) => each.ref === ref && !ended(each.state))) {
          change(request, { state: 'available' })
        }
      },
      /** Puts the newest request for a title into any state. */
      changeRequest({ ref, ...changes }: Partial<MediaRequest> & { ref: string }) {
        seed()
        const request = requests.findLast((each) => each.ref === ref)
        if (request) change(request, changes)
      },
      /** Connects or takes away what fetches a kind of title. */
      offerRequests: (kinds: Partial<typeof available>) => void Object.assign(available, kinds),
      /** As many further requests of an account as a long list needs; they wait for approval. */
      addRequests({ email, count }: { email: string; count: number }) {
        seed()
        const account = [...accounts.values()].find((each) => each.email === email) ?? absent()
        const free = library.elsewhere.filter((entry) => !requests.some(({ behind }) => behind.entry === entry))
        for (const entry of free.slice(0, count)) {
          // Forty days back always falls in an earlier month, so these do not use up this month's
          // quota. They are added without notices.
          requests.push(make({ account, profile: account.profiles[0] }, entry, { state: 'requested' }, 40))
        }
      },
      /** Requests become available, but their titles reach the library only once this is let go again. */
      holdIndexing(hold: boolean) {
        // Titles held back are indexed before the list is dropped. Holding twice in a row keeps
        // what has gathered so far.
        if (!hold) unindexed?.forEach(index)
        unindexed = hold ? (unindexed ?? []) : undefined
      },
      /** Requests stay as they are until they are let go again. */
      holdRequests(hold: boolean) {
        held = hold
        // Timers that ran out during the hold did nothing and set no successor, so each request
        // needs a new one.
        if (!held) requests.forEach(moveOn)
      },
    },
  }
}
