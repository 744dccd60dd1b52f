/*
 * Works out who in the household has begun a title, how far each of them came, and which facts
 * speak for keeping it. Both lookups walk the profiles of all accounts and read their viewer state
 * anew at each call, so the answers follow the clock and the latest viewing. The one thing
 * remembered here is the set of kept ids, which keep fills and flagsOf reads.
 */
import type { CleanupFlag, PersonReason } from '#admin/cleanup/records.ts'
import type { Requests } from '../../discover/requests.ts'
import type { Household } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { DAY, type Entry } from '../../library/titles/entries.ts'
import { isBegun } from '../../library/viewers.ts'
import type { Target } from './targets.ts'

/** Whoever has not gone on for so long has given up. */
const DROPPED_MS = 30 * DAY
const RECENT_MS = 14 * DAY

/** How far somebody has come in a title that they began. */
export interface Watcher {
  name: string
  state: 'finished' | 'in_progress' | 'dropped'
  /** 0 to 1. */
  share: number
  /**
   * The newest time among the leaves that they began.
   */
  at: number
  hasWatched(leaf: Entry): boolean
}

export type Audience = ReturnType<typeof createAudience>

/** To whom a title matters, and why. */
export function createAudience({ accounts, now }: Household, library: Library, requests: Requests) {
  const kept = new Set<string>()

  const everybody = () =>
    [...accounts.values()].flatMap((account) => account.profiles.map((profile) => ({ account, profile })))

  function watchersOf(leaves: Entry[]): Watcher[] {
    return everybody().flatMap((person) => {
      const { seen } = library.viewer(person)
      // An entry that is neither watched nor has a position does not count as begun; with none
      // left the person is no watcher.
      const told = leaves.flatMap(({ item }) => seen.get(item.id) ?? []).filter((one) => one.watched || one.position_s)
      if (told.length === 0) return []
      // With ten episodes, two watched and a third at 600 of 1200 seconds, this gives 2.5 and a
      // share of 0.25.
      const parts = told.reduce((sum, one) => sum + (one.watched ? 1 : one.position_s / one.duration_s), 0)
      const at = Math.max(...told.map((one) => one.at))
      // Finished is tested first, so a title seen to the end never turns into a dropped one with
      // age.
      const state = parts >= leaves.length ? 'finished' : now() - at < DROPPED_MS ? 'in_progress' : 'dropped'
      const hasWatched = ({ item }: Entry) => seen.get(item.id)?.watched === true
      return { name: person.profile.name, state, share: parts / leaves.length, at, hasWatched }
    })
  }

  function peopleOf({ title, going }: Target) {
    return everybody().flatMap((person) => {
      const { seen, watchlist, favourites, downloaded } = library.viewer(person)
      const isWatching = ({ item }: Entry) => {
        const own = seen.get(item.id)
        return isBegun(own) && now() - own.at < DROPPED_MS
      }
      // Progress and downloads are asked of the going leaves alone, watchlist and favourite of the
      // whole title.
      const reasons = namesOf<PersonReason>({
        in_progress: going.some(isWatching),
        watchlist: watchlist.has(title.item.id),
        favourite: favourites.has(title.item.id),
        offline: going.some(({ item }) => downloaded.has(item.id)),
      })
      return reasons.length > 0 ? { ...person, reasons } : []
    })
  }

  /** All but `scheduled`, which only the schedule knows. */
  const flagsOf = (target: Target): CleanupFlag[] => [
    ...new Set(peopleOf(target).flatMap(({ reasons }) => reasons)),
    ...namesOf({
      recent: now() - target.title.added_at < RECENT_MS,
      requested: requests.brought(target.title),
      keep: kept.has(target.title.item.id),
    }),
  ]

  return { watchersOf, peopleOf, flagsOf, keep: (item_id: string) => void kept.add(item_id) }
}

/**
 * Keeps the names whose fact is true, in the order they were written.
 */
const namesOf = <Name extends string>(facts: Record<Name, boolean>) =>
  (Object.keys(facts) as Name[]).filter((name) => facts[name])
