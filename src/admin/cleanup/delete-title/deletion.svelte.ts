/*
 * Holds the state of the delete sheet for one title: what would go, whether the admin has agreed,
 * and how the request ended. The constructor turns the subject into a cleanup target, `reading`
 * then loads the preview and the count, and `ready` combines these with the two check boxes. Both
 * `delete` and `schedule` pass through `#act`, which sends the same target that was previewed.
 */
import { i18n } from '#core/i18n/i18n.svelte.ts'
import type { MenuSubject } from '#core/shell/menu-subject.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { createLibraryApi } from '#library/api/library.ts'
import { cleanupApi } from '../api.ts'
import type { AutomationApp, CleanupRequestItem, CleanupTargets } from '../records.ts'
import { Removal } from '../removal.ts'
import { libraryManagerByKind } from '../tables.ts'
import { cleanupKind, deleteTarget } from './target.ts'

export const SCHEDULE_DAYS = 14

/** Removing a title, or a part of it, from the library. */
export class Deletion {
  confirmed = $state(false)
  override = $state(false)
  done = $state<'deleting' | 'scheduled'>()

  readonly reading = new Reading(() => this.#read())
  readonly attempt = new Attempt(() => ({ key: 'browse.menu.delete.failed' }))
  readonly #removal = new Removal(cleanupApi())
  readonly kind: ReturnType<typeof cleanupKind>
  readonly manager: AutomationApp
  readonly #target: CleanupRequestItem

  readonly preview = $derived(this.reading.value?.preview)
  /** Episodes or tracks that go; unknown when nobody could count them. */
  readonly count = $derived(this.reading.value?.count)
  /**
   * A preview that has not loaded and an app absent from the answer both count as not connected.
   */
  readonly connected = $derived.by(() => this.preview?.automation[this.manager] === true)
  readonly blocked = $derived((this.preview?.blocked.length ?? 0) > 0)
  readonly ready = $derived(!this.attempt.busy && this.confirmed && this.connected && (!this.blocked || this.override))

  constructor(
    readonly subject: MenuSubject,
    readonly onchange: (() => void) | undefined,
  ) {
    this.kind = cleanupKind(subject)
    this.manager = libraryManagerByKind[this.kind]
    this.#target = deleteTarget(subject)
  }

  async #read() {
    await i18n.ensure('admin')
    // The override is off here so that `blocked` names the protected titles. Waiting for `prepare`
    // too means that `ready` cannot turn true before the history was noted or failed to load. The
    // count and the history swallow their own failures, so neither can spoil the preview.
    const [preview, whole] = await Promise.all([
      cleanupApi().preview({ items: [this.#target], override: false }),
      this.#countWhole(),
      this.#removal.prepare(),
    ])
    const { seasons, leaves } = this.#target
    // Single leaves prefer the preview's number and fall back to how many were asked for, so one
    // episode without `leaf_count` gives 1. A season uses the subject's own child count.
    const count = leaves ? (preview.items[0]?.leaf_count ?? leaves.length) : seasons ? this.subject.childCount : whole
    return { preview, count }
  }

  /** Of a series or an album that goes as a whole. */
  async #countWhole(): Promise<number | undefined> {
    const { id, kind } = this.subject
    if (kind !== 'series' && kind !== 'album') return
    // A failed lookup merely leaves the count unknown; it must not keep the title from being
    // deleted.
    const item = await createLibraryApi()
      .item(id)
      .catch(() => undefined)
    return kind === 'series' ? item?.episode_count : item?.child_count
  }

  delete = (): Promise<void> =>
    this.#act('deleting', (targets) =>
      this.#removal.start({ ...targets, action: 'delete', confirm: true, dry_run: false }),
    )

  schedule = (): Promise<void> => this.#act('scheduled', (targets) => this.#removal.schedule(targets, SCHEDULE_DAYS))

  async #act(done: 'deleting' | 'scheduled', work: (targets: CleanupTargets) => Promise<unknown>): Promise<void> {
    // `ready` is false while an attempt is running, so a second press sends nothing.
    if (!this.ready) return
    await this.attempt.run(async () => {
      // When this throws, the two lines below are skipped: the sheet does not report success and
      // the caller is not told of a change.
      await work({ items: [this.#target], override: this.override })
      this.done = done
      this.onchange?.()
    })
  }
}
