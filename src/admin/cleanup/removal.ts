/*
 * Sends deletions and schedules so that a request whose answer got lost is not blindly repeated.
 * `prepare` should run before `start`: it records the earlier actions, against which a new one can
 * be recognised. Scheduling needs no such record, because it looks for its titles in the current
 * schedule.
 */
import { Creation } from '#core/api/creation.ts'
import { settled } from '#core/api/settled.ts'
import type { CleanupApi } from './api.ts'
import type { CleanupAction, CleanupApplyBody, CleanupScheduleEntry, CleanupTargets } from './records.ts'

type Begun = Pick<CleanupAction, 'id' | 'action' | 'dry_run' | 'items'>

/** Removes titles, now or later, and only once: without an answer, the server's lists tell whether it has begun. */
export class Removal {
  readonly #api: CleanupApi
  readonly #creation = new Creation<Begun>(async () => (await this.#api.history()).items)
  #before: readonly Begun[] | undefined

  constructor(api: CleanupApi) {
    this.#api = api
  }

  /** Notes what was begun before, or it could be taken for this. */
  async prepare(): Promise<void> {
    // The first snapshot that succeeds is kept. A failed one leaves the field undefined, so a
    // later call tries again.
    this.#before ??= await this.#api.history().then(
      ({ items }) => items,
      () => undefined,
    )
  }

  async start(body: CleanupApplyBody): Promise<void> {
    const { action } = body
    const titles = body.items.map(({ item_id }) => item_id)
    const create = async () => {
      await this.#api.apply(body)
      // `apply` answers with a plan and not with an action, so this record is made up to fit
      // `Begun`; `start` does not return it.
      return { id: '', action, dry_run: false, items: [] }
    }
    // Without a snapshot an old action could pass for this one, so the request is sent without any
    // lookup.
    if (!this.#before) return void (await create())
    await this.#creation.make({
      known: this.#before,
      // A dry run removes nothing and must not count as begun.
      isIt: (begun) =>
        !begun.dry_run && begun.action === action && begun.items.every(({ item_id }) => titles.includes(item_id)),
      create,
    })
  }

  async schedule(targets: CleanupTargets, days: number): Promise<CleanupScheduleEntry[]> {
    const find = async () => {
      const { items } = await this.#api.schedule()
      const entries = items.filter((entry) => targets.items.some(({ item_id }) => item_id === entry.item_id))
      // A partly found request counts as not found: with two targets and one entry the result is
      // undefined.
      return entries.length === targets.items.length ? { items: entries } : undefined
    }
    return (await settled(() => this.#api.scheduleItems({ ...targets, days }), find)).items
  }
}
