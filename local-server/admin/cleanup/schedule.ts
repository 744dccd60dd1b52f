import type { CleanupRequestItem, CleanupScheduleEntry } from '#admin/cleanup/records.ts'
import { type Household, iso } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { totalBytes } from '../files.ts'
import type { Actions } from './actions.ts'
import type { Audience } from './audience.ts'
import { type Target, targetOf } from './targets.ts'

/** One order to delete; a series may have several, for different parts and days. */
interface Due {
  request: CleanupRequestItem
  at: number
  /** The profiles that were told. */
  told: string[]
  rule_id: string | undefined
}

export type Schedule = ReturnType<typeof createSchedule>

export function createSchedule({ now, notify }: Household, library: Library, audience: Audience, actions: Actions) {
  let dues: Due[] = []

  /** All orders for a title as one: the day of the first, the size of all. */
  function entryOf(item_id: string): CleanupScheduleEntry | undefined {
    const own = dues.filter(({ request }) => request.item_id === item_id)
    const targets = own.flatMap(({ request }) => targetOf(library, request) ?? [])
    if (!targets[0]) return
    const seasons = own.every(({ request }) => request.seasons) && own.flatMap(({ request }) => request.seasons ?? [])
    const rule_id = own.find((due) => due.rule_id)?.rule_id
    return {
      item_id,
      title: targets[0].title.item.name,
      kind: targets[0].kind,
      bytes: totalBytes([...new Set(targets.flatMap(({ going, shared }) => [...going, ...shared]))]),
      delete_at: iso(Math.min(...own.map(({ at }) => at))),
      people: new Set(own.flatMap(({ told }) => told)).size,
      ...(seasons && { seasons: [...new Set(seasons)].sort((a, b) => a - b) }),
      ...(rule_id && { rule_id }),
    }
  }

  const entries = (): CleanupScheduleEntry[] =>
    [...new Set(dues.toSorted((a, b) => a.at - b.at).map(({ request }) => request.item_id))].flatMap(
      (item_id) => entryOf(item_id) ?? [],
    )

  /** The same order given again only moves its day. */
  function add(target: Target, at: number, rule_id?: string): void {
    const { request } = target
    const told = audience.peopleOf(target).map(({ profile }) => profile.id)
    dues = dues.filter((due) => JSON.stringify(due.request) !== JSON.stringify(request))
    dues.push({ request, at, told, rule_id })
  }

  return {
    entryOf,
    entries,
    add,

    /** Adds an order, and tells those who would miss the title. */
    announce(target: Target, at: number, rule_id?: string): void {
      add(target, at, rule_id)
      const accounts = new Set(audience.peopleOf(target).map(({ account }) => account))
      const { id: item_id, name: title } = target.title.item
      notify([...accounts], 'cleanup.leaving_soon', { item_id, title, kind: target.kind, delete_at: iso(at) })
    },

    cancel(item_id: string): void {
      dues = dues.filter(({ request }) => request.item_id !== item_id)
    },

    /** Orders whose files have gone must not take those that are fetched again later. */
    forgetDeleted(targets: Target[]): void {
      const isVoid = ({ request }: Due) =>
        targets.some(({ title }) => title.item.id === request.item_id) && !targetOf(library, request)?.going.length
      dues = dues.filter((due) => !isVoid(due))
    },

    /** Deletes what is due. An order for a title that is not in the library lapses. */
    settle(): void {
      const ripe = dues.filter(({ at }) => at <= now()).sort((a, b) => a.at - b.at)
      dues = dues.filter((due) => !ripe.includes(due))
      for (const { request, at } of ripe) {
        const target = targetOf(library, request)
        if (target?.going.length) actions.start({ action: 'delete', dry_run: false, trigger: 'schedule' }, [target], at)
      }
    },
  }
}
