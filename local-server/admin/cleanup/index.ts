/*
 * Wires the clean-up parts together and answers the admin's requests for views, previews,
 * deletions, schedules, rules and history. The audience, schedule and rules are made once and
 * shared by the handlers, so an item kept or scheduled in one request shows in the next. Handlers
 * that depend on the schedule first let it catch up with the clock, either directly or through
 * targetsOf. Orders that change files or the schedule go through allowed, which turns request
 * items into targets and refuses protected or unconnected ones.
 */
import type { CleanupExchanges } from '#admin/cleanup/exchanges.ts'
import type { AutomationApp, CleanupPreview, CleanupTargets, QualityProfile } from '#admin/cleanup/records.ts'
import { isProtectiveFlag, libraryManagerByKind } from '#admin/cleanup/tables.ts'
import { clampDays, clampViewParam, cleanupSorts, cleanupViews } from '#admin/cleanup/views.ts'
import type { Requests } from '../../discover/requests.ts'
import { absent, type Handlers, invalid, refuse } from '../../handlers.ts'
import type { Household } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { DAY } from '../../library/titles/entries.ts'
import type { Services } from '../integrations/services.ts'
import { automationOf, createActions } from './actions.ts'
import { createAudience } from './audience.ts'
import { pastActions } from './past.ts'
import { createRules, SEASONS_RULE } from './rules.ts'
import { createSchedule } from './schedule.ts'
import { sizeOf, type Target, targetOf } from './targets.ts'
import { createViews } from './views.ts'

/**
 * Caps the items in one answer to a view; the totals beside them still cover all matches.
 */
const LISTED = 50

const qualityProfiles: (QualityProfile & { service: AutomationApp })[] = [
  { id: 4, name: 'HD-1080p', service: 'radarr' },
  { id: 3, name: 'HD-720p', service: 'radarr' },
  { id: 4, name: 'WEB-1080p', service: 'sonarr' },
  { id: 7, name: 'WEB-720p', service: 'sonarr' },
]

interface Neighbours {
  requests: Requests
  services: Services
}

export type Cleanup = ReturnType<typeof cleanupFeature>

export function cleanupFeature(household: Household, library: Library, { requests, services }: Neighbours) {
  const { now } = household
  // A function and not a value, so that a service connected or disconnected later is seen by the
  // next request.
  const automation = () => automationOf(services)
  const audience = createAudience(household, library, requests)
  const matching = createViews(household, library, audience)
  const actions = createActions(household, library, automation, pastActions(library, now()))
  const schedule = createSchedule(household, library, audience, actions)
  const rules = createRules(household, matching, schedule)
  // The seeded days count from here and not from the first settle. If the clock has moved 20 days
  // before that, the order for day 16 is already due when it is added.
  const started = now()
  let seeded = false

  /** Needs the household's people, who come after the features. */
  function seed(): void {
    // Set before the work, so the seeding happens at most once.
    seeded = true
    const unmissed = (...view: Parameters<typeof matching>) =>
      matching(...view).filter((one) => !one.candidate.protected)
    const params = { months: 12, days: 365, rating: 5 }
    // Views sort by size unless told otherwise, so this is the largest series that has a second
    // finished season in its request.
    const [seasons] = unmissed('seasons_finished', params).filter(({ target }) => target.request.seasons?.[1])
    // Uses add and not announce, so the seeded orders notify nobody.
    if (seasons) schedule.add(seasons.target, started + 28 * DAY, SEASONS_RULE)
    for (const [i, { target }] of unmissed('low_rating', params).slice(0, 2).entries()) {
      // The two largest low-rated titles get day 16 and day 21.
      schedule.add(target, started + (16 + 5 * i) * DAY)
    }
  }

  /** Catches up with the clock. */
  function settle(): void {
    // The order matters: seeds must exist before the schedule looks for due orders, and due
    // deletions are started before the rules search the library for new matches.
    if (!seeded) seed()
    schedule.settle()
    rules.settle()
  }
  household.onAdvance(settle)

  function targetsOf({ items }: CleanupTargets): Target[] {
    settle()
    // A part left out means no restriction, while an empty list would select no leaves at all. So
    // undefined passes, and an empty list, null or anything that is not an array is refused.
    const isEmpty = (part: unknown) => part !== undefined && !(Array.isArray(part) && part.length > 0)
    if (!items?.length || items.some(({ seasons, leaves }) => isEmpty(seasons) || isEmpty(leaves))) {
      throw invalid({ '/items': 'invalid' })
    }
    // One id that the library cannot resolve ends the whole request.
    return items.map((item) => targetOf(library, item) ?? absent())
  }

  const isConnected = ({ kind }: Target) => automation()[libraryManagerByKind[kind]]

  // Only a literal true overrides the protection; a truthy value such as 1 does not.
  const blockedOf = (targets: Target[], { override }: CleanupTargets) =>
    override === true ? [] : targets.filter((target) => audience.flagsOf(target).some(isProtectiveFlag))

  function preview(body: CleanupTargets): CleanupPreview {
    const targets = targetsOf(body)
    // Keyed by profile, so somebody who would miss several of the titles appears once with their
    // reasons joined: watchlist from one, and watchlist and offline from another, become watchlist
    // and offline.
    const people = new Map<string, CleanupPreview['people'][number]>()
    for (const { profile, reasons } of targets.flatMap(audience.peopleOf)) {
      const before = people.get(profile.id)?.reasons ?? []
      people.set(profile.id, { name: profile.name, reasons: [...new Set([...before, ...reasons])] })
    }
    return {
      items: targets.map((target) => {
        const { item_id, seasons } = target.request
        return {
          item_id,
          title: target.title.item.name,
          ...(seasons && { seasons }),
          bytes: sizeOf(target),
          flags: [...audience.flagsOf(target), ...(schedule.entryOf(item_id) ? ['scheduled' as const] : [])],
          automation_connected: isConnected(target),
          leaf_count: target.going.length,
          shared_count: target.shared.length,
        }
      }),
      people: [...people.values()],
      blocked: blockedOf(targets, body).map(({ request }) => request.item_id),
      automation: automation(),
      expected_bytes: targets.reduce((sum, target) => sum + sizeOf(target), 0),
    }
  }

  /** The targets of a request that may go ahead. */
  function allowed(body: CleanupTargets): Target[] {
    // The checks stop at the first kind of trouble: protected targets are reported with their
    // number, and a missing service only once none are blocked. One bad target holds back all of
    // them, so an order is never carried out in part on account of these checks.
    const targets = targetsOf(body)
    const { length: count } = blockedOf(targets, body)
    if (count > 0) throw refuse(409, 'cleanup_protected', { params: { count } })
    const kind = targets.find((target) => !isConnected(target))?.kind
    if (kind) throw refuse(409, 'cleanup_automation_missing', { params: { kind } })
    return targets
  }

  // Wraps a plain read so that it first catches up with the clock; otherwise a list could still
  // show orders that have come due.
  const settled =
    <T>(read: () => T) =>
    () => {
      settle()
      return read()
    }

  const handlers: Handlers<CleanupExchanges> = {
    '/admin/cleanup/views/{view}': {
      get({ path, query }) {
        settle()
        if (!cleanupViews.some(({ id }) => id === path.view)) absent()
        // A missing number goes in as NaN, which leaves the choice of a value to clampViewParam.
        const param = (name: 'months' | 'days' | 'rating') => clampViewParam(name, query.number(name) ?? Number.NaN)
        const params = { months: param('months'), days: param('days'), rating: param('rating') }
        // An unknown sort comes out as undefined, and the views then fall back to size.
        const sort = cleanupSorts.find((id) => id === query.text('sort'))
        const all = matching(path.view, params, sort)
        // The freed bytes are summed over these even when protected titles are listed too, and
        // over all of them, not just the listed ones. With 80 free matches, 50 are sent and 80 are
        // summed.
        const free = all.filter(({ candidate }) => !candidate.protected)
        const matches = query.text('include_protected') === 'true' ? all : free
        return {
          items: matches.slice(0, LISTED).map(({ candidate }) => {
            // Read at answer time, because the matches themselves know nothing of the schedule.
            const delete_at = schedule.entryOf(candidate.item_id)?.delete_at
            return delete_at ? { ...candidate, delete_at, flags: [...candidate.flags, 'scheduled'] } : candidate
          }),
          total_count: matches.length,
          freed_bytes: free.reduce((sum, { target }) => sum + sizeOf(target), 0),
        }
      },
    },
    '/admin/cleanup/preview': { post: ({ body }) => preview(body) },
    '/admin/cleanup/apply': {
      post({ body, session }) {
        const { action, confirm, dry_run, quality_profile_id } = body
        // The cheap checks of the body come before allowed, so a malformed order is turned down
        // before the clock is settled or a title looked up.
        if (confirm !== true) throw invalid({ '/confirm': 'required' })
        if (action !== 'delete' && action !== 'replace') throw invalid({ '/action': 'invalid' })
        if (action === 'replace' && !qualityProfiles.some(({ id }) => id === quality_profile_id)) {
          throw invalid({ '/quality_profile_id': 'invalid' })
        }
        // Anything but a literal true for dry_run means a real run.
        const order = { action, dry_run: dry_run === true, trigger: 'admin', by: session.account.display_name } as const
        const targets = allowed(body)
        const { steps } = actions.start(order, targets)
        // Has to follow the start, since an order is dropped only if its title was among the
        // targets and none of its leaves are in the library at this moment. Orders for parts that
        // are still there stay.
        schedule.forgetDeleted(targets)
        return { steps }
      },
    },
    '/admin/cleanup/schedule': {
      get: settled(() => ({ items: schedule.entries() })),
      post({ body }) {
        // Days must already lie within the limits; a value that clamping would change is refused,
        // not quietly adjusted.
        if (body.days !== clampDays(body.days)) throw invalid({ '/days': 'invalid' })
        const targets = allowed(body)
        // All targets have passed allowed by now, so nobody is told about a request that is then
        // refused.
        for (const target of targets) schedule.announce(target, now() + body.days * DAY)
        return { items: targets.flatMap(({ request }) => schedule.entryOf(request.item_id) ?? []) }
      },
    },
    '/admin/cleanup/schedule/{item_id}': {
      delete({ path }) {
        settle()
        // Goes through the entry so that an item with nothing scheduled counts as absent. All
        // orders for the title are cancelled together, whatever seasons they name.
        schedule.cancel((schedule.entryOf(path.item_id) ?? absent()).item_id)
      },
    },
    '/admin/cleanup/keep/{item_id}': {
      put({ path: { item_id } }) {
        settle()
        if (!targetOf(library, { item_id })) absent()
        // The mark keeps the title flagged from now on, but settling the schedule does not look at
        // flags, so orders already made must be cancelled as well.
        audience.keep(item_id)
        schedule.cancel(item_id)
      },
    },
    '/admin/cleanup/rules': {
      get: settled(() => ({ items: rules.list() })),
      post: ({ body }) => rules.create(body),
    },
    '/admin/cleanup/rules/{rule_id}': {
      put: ({ path, body }) => rules.update(path.rule_id, body),
      delete: ({ path }) => rules.remove(path.rule_id),
    },
    '/admin/cleanup/history': { get: settled(actions.history) },
    '/admin/cleanup/actions/{action_id}/retry': { post: ({ path }) => actions.retry(path.action_id) },
    '/admin/cleanup/profiles': {
      // Asked per request, so the list shrinks and grows with the connected services.
      get: () => ({ items: qualityProfiles.filter(({ service }) => automation()[service]) }),
    },
  }

  return {
    handlers,
    scheduled: settled(schedule.entries),
    jobs: actions.jobs,
    control: {
      /** The next step of this kind fails. */
      failCleanupStep: actions.failOnce,
    },
  }
}
