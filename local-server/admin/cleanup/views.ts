/*
 * Finds the titles that fit a clean-up view and describes each as a candidate together with the
 * target that would go. Facts are gathered for each title first, then the view's test filters them
 * and the sort orders them. Only what is left is turned into matches, which is where flags and
 * protection are worked out. Nothing is kept between calls, so a result reflects the library and
 * the clock at that moment.
 */
import type { CleanupCandidate, CleanupParams, CleanupSortId, CleanupViewId } from '#admin/cleanup/records.ts'
import { isProtectiveFlag } from '#admin/cleanup/tables.ts'
import { type Household, iso } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { DAY, type Entry } from '../../library/titles/entries.ts'
import { versionsOf } from '../../playback/files.ts'
import { titlesOf } from '../files.ts'
import type { Audience, Watcher } from './audience.ts'
import { sizeOf, type Target, targetOf } from './targets.ts'

/** What the views and the sorts look at. */
interface Facts extends Target {
  watchers: Watcher[]
  /**
   * The one who watched most recently; undefined if nobody has begun the title.
   */
  last: Watcher | undefined
  bytes: number
  /**
   * Zero when no running time is known, which keeps such a title out of the view by size per hour.
   */
  bytesPerHour: number
  versions: number
  /**
   * Season numbers, with 0 for a season that has none; empty for anything but a series.
   */
  finishedSeasons: number[]
}

export interface Match {
  candidate: CleanupCandidate
  /** What would go: the finished seasons in their view, else the whole title. */
  target: Target
}

/**
 * Also true without any watchers, so a caller must check their number itself.
 */
const allFinished = ({ watchers }: Facts) => watchers.every(({ state }) => state === 'finished')
const daysSince = (at: number, now: number) => (now - at) / DAY

const views: Record<CleanupViewId, (facts: Facts, params: CleanupParams, now: number) => boolean> = {
  // Everyone who began it, that is; and one person is not everyone.
  watched_by_all: (facts) => facts.watchers.length > 1 && allFinished(facts),
  // Months count as 30 days, so 12 months are 360 days. A title that nobody began is measured from
  // the day it was added.
  not_watched: ({ kind, last, title }, { months }, now) =>
    kind !== 'album' && daysSince(last?.at ?? title.added_at, now) > months * 30,
  never_watched: ({ last, title }, { days }, now) => !last && daysSince(title.added_at, now) > days,
  // One person who gave up before a quarter is enough, as long as nobody finished; others may
  // still be watching.
  dropped_early: ({ watchers }) =>
    watchers.some(({ state, share }) => state === 'dropped' && share < 0.25) &&
    watchers.every(({ state }) => state !== 'finished'),
  ended_watched: ({ kind, title, watchers }) =>
    kind === 'series' && !title.airing && watchers.some(({ state }) => state === 'finished'),
  seasons_finished: ({ finishedSeasons }) => finishedSeasons.length > 0,
  multiple_versions: ({ versions }) => versions > 1,
  // For a film of two hours this means more than 12 GB.
  largest_per_hour: ({ bytesPerHour }) => bytesPerHour > 6e9,
  // A score of 0 counts as no rating and not as a bad one.
  low_rating: ({ title }, { rating }) => title.score > 0 && title.score < rating,
}

const sorts: Record<CleanupSortId, (a: Facts, b: Facts) => number> = {
  size: (a, b) => b.bytes - a.bytes,
  title: (a, b) => a.title.item.name.localeCompare(b.title.item.name),
  // Titles that nobody began count as time 0 and so come first, before the one left alone the
  // longest.
  last_watched: (a, b) => (a.last?.at ?? 0) - (b.last?.at ?? 0),
  added: (a, b) => a.title.added_at - b.title.added_at,
  bytes_per_hour: (a, b) => b.bytesPerHour - a.bytesPerHour,
}

export type Views = ReturnType<typeof createViews>

export function createViews({ now }: Household, library: Library, audience: Audience) {
  function factsOf(title: Entry): Facts[] {
    // No seasons are named, so going holds all leaves of the title.
    const target = targetOf(library, { item_id: title.item.id })
    if (!target) return []
    const watchers = audience.watchersOf(target.going)
    const bytes = sizeOf(target)
    const hours = target.going.reduce((sum, { item }) => sum + (item.runtime_s ?? 0), 0) / 3600
    // Each watcher must have seen each episode of the season. Somebody who began only season 1
    // therefore keeps season 2 from counting as finished.
    const isFinished = (season: Entry) => watchers.every(({ hasWatched }) => library.leavesOf(season).every(hasWatched))
    // Without watchers the test for a finished season would hold for all of them, so such a series
    // offers no seasons.
    const seasons = target.kind === 'series' && watchers.length > 0 ? library.childrenOf(title) : []
    return [
      {
        ...target,
        watchers,
        bytes,
        bytesPerHour: hours && bytes / hours,
        last: watchers.toSorted((a, b) => b.at - a.at)[0],
        versions: target.kind === 'movie' ? versionsOf(title).length : 1,
        finishedSeasons: seasons.filter(isFinished).map(({ item }) => item.season_number ?? 0),
      },
    ]
  }

  function matchOf(view: CleanupViewId, facts: Facts): Match {
    const { title, kind, bytes, versions, watchers, last, finishedSeasons: seasons } = facts
    const { id: item_id, name, year } = title.item
    // Only in this view is the target narrowed to the finished seasons; elsewhere the facts serve
    // as the target.
    const target = (view === 'seasons_finished' && targetOf(library, { item_id, seasons })) || facts
    // Asked of the narrowed target, so somebody in the middle of season 3 does not give season 1
    // the flag for being in progress. Watchlist and favourite still apply, as they belong to the
    // title.
    const flags = audience.flagsOf(target)
    const count = (wanted: Watcher['state']) => watchers.filter(({ state }) => state === wanted).length
    const candidate: CleanupCandidate = {
      item_id,
      title: name,
      kind,
      bytes,
      versions,
      flags,
      added_at: iso(title.added_at),
      protected: flags.some(isProtectiveFlag),
      watchers: { finished: count('finished'), in_progress: count('in_progress'), dropped: count('dropped') },
      ...(year && { year }),
      ...(last && { last_watched_at: iso(last.at), last_watched_by: last.name }),
      ...(title.score && { rating: title.score }),
      ...(seasons.length > 0 && { finished_seasons: seasons }),
    }
    return { candidate, target }
  }

  // Sorting works on the facts and must come before matchOf, because a match no longer carries
  // them.
  return (view: CleanupViewId, params: CleanupParams, sort: CleanupSortId = 'size'): Match[] =>
    titlesOf(library)
      .flatMap(factsOf)
      .filter((facts) => views[view](facts, params, now()))
      .sort(sorts[sort])
      .map((facts) => matchOf(view, facts))
}
