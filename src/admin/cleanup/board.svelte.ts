import { ApiError, hasCode, isLost, type Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { haltOf, type NoteAuth } from '../halt.ts'
import type { CleanupApi } from './api.ts'
import { wordFailure } from './failure.ts'
import type { CleanupCandidate, CleanupParamName, CleanupSortId, CleanupViewId } from './records.ts'
import {
  type CleanupSelection,
  isSelectable,
  pruneSelection,
  selectionItems,
  toggleSeasonPick,
  toggleTitle,
  without,
} from './selection.ts'
import { type CleanupSheetMode, CleanupSheetState } from './sheet/sheet.svelte.ts'
import { clampViewParam, cleanupParamDefaults, viewQuery } from './views.ts'

export interface CleanupNotice {
  key: 'scheduled' | 'started' | 'kept'
  count: number
}

const isGone = (error: unknown): boolean => error instanceof ApiError && error.status === 404

/** A view of the library, what is picked in it, and what came of acting on that. */
export class CleanupBoard {
  view = $state<CleanupViewId>('watched_by_all')
  params = $state.raw(cleanupParamDefaults)
  sort = $state<CleanupSortId>('size')
  showProtected = $state(false)
  override = $state(false)
  selection = $state.raw<CleanupSelection>(new Map())
  sheet = $state.raw<CleanupSheetState>()
  notice = $state.raw<CleanupNotice>()
  /** Why a keep failed, or a submit whose sheet is gone. */
  problem = $state.raw<Message>()
  /** Grows whenever the schedule or the history may have changed; their panels follow it. */
  revision = $state(0)

  readonly #list = new Reading((signal) => this.#read(signal))

  readonly result = $derived(this.#list.value?.result)
  readonly items = $derived(this.result?.items ?? [])
  readonly loading = $derived(this.#list.loading)
  readonly failure = $derived(
    this.#list.failed && !haltOf(this.#list.error) ? errorMessage(this.#list.error) : undefined,
  )
  /** The list on show answers another parameter than the field says. */
  readonly outdated = $derived(this.#list.value?.params !== this.params)
  readonly selectable = $derived(this.items.filter((candidate) => this.mayPick(candidate)))
  readonly allSelected = $derived(
    this.selectable.length > 0 && this.selectable.every(({ item_id }) => this.selection.has(item_id)),
  )

  constructor(
    readonly api: CleanupApi,
    readonly halt: NoteAuth,
  ) {}

  load(): Promise<void> {
    return this.#list.load()
  }

  /** For whoever comes back. */
  snapshot() {
    const { view, params, sort, showProtected, override, selection } = this
    return {
      chosen: { view, params, sort, showProtected },
      picked: { override, selection },
      list: this.#list.value,
    }
  }

  /** What was picked lasts through a look at a title; later nobody would remember that it is about to be deleted. */
  resume({ chosen, picked, list }: ReturnType<CleanupBoard['snapshot']>, withPicked: boolean): void {
    Object.assign(this, chosen, withPicked && picked)
    if (list) this.#list.set(list)
  }

  async #read(signal: AbortSignal) {
    const { view, params, sort } = this
    try {
      const result = await this.api.view(view, viewQuery(view, params, sort, this.showProtected || this.override))
      if (!signal.aborted) this.selection = pruneSelection(this.selection, result.items, this.override)
      return { result, params }
    } catch (error) {
      if (!signal.aborted) this.halt(error)
      throw error
    }
  }

  setView(view: CleanupViewId): void {
    if (view === this.view) return
    this.view = view
    this.selection = new Map()
    this.#list.reset()
    void this.load()
  }

  setParam(name: CleanupParamName, value: number): void {
    const clamped = clampViewParam(name, value)
    if (clamped === this.params[name]) return
    this.params = { ...this.params, [name]: clamped }
    this.selection = new Map()
    void this.load()
  }

  setSort(sort: CleanupSortId): void {
    this.sort = sort
    void this.load()
  }

  setShowProtected(on: boolean): void {
    this.showProtected = on
    void this.load()
  }

  setOverride(on: boolean): void {
    this.override = on
    this.selection = pruneSelection(this.selection, this.items, on)
    void this.load()
  }

  mayPick(candidate: CleanupCandidate): boolean {
    return !this.outdated && isSelectable(candidate, this.override)
  }

  toggle(candidate: CleanupCandidate): void {
    if (!this.outdated) this.selection = toggleTitle(this.selection, this.view, candidate, this.override)
  }

  toggleSeason(candidate: CleanupCandidate, season: number): void {
    if (!this.outdated) this.selection = toggleSeasonPick(this.selection, candidate, season, this.override)
  }

  toggleAll(): void {
    if (this.allSelected) this.selection = new Map()
    else for (const candidate of this.selectable) if (!this.selection.has(candidate.item_id)) this.toggle(candidate)
  }

  /** Marks whole titles, also those that are picked by season. */
  async keep(): Promise<void> {
    const ids = selectionItems(this.items, this.selection).map(({ item_id }) => item_id)
    if (ids.length === 0) return
    this.problem = undefined
    const outcomes = await Promise.allSettled(ids.map((id) => this.api.keep(id)))
    const failed = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : []))
    const kept = ids.length - failed.length
    // Somebody else has deleted those; they do not spoil it for the others.
    const error = failed.find((each) => !isGone(each)) ?? (kept === 0 ? failed[0] : undefined)
    if (!error) return this.#succeed({ key: 'kept', count: kept }, ids)
    this.problem = await this.#refused(error)
    // Those that were kept have left the schedule.
    if (kept > 0 || failed.some(isLost)) this.revision++
    // Another request would only bring back the dialog that was just cancelled.
    if (!hasCode(error, 'step_up_required')) await this.load()
  }

  openSheet(mode: CleanupSheetMode): void {
    const items = selectionItems(this.items, this.selection)
    if (items.length === 0) return
    const titles = new Map(this.items.map(({ item_id, title }) => [item_id, title]))
    this.closeSheet()
    this.problem = undefined
    const refused = (error: unknown) => this.#refusedIn(mode, error)
    this.sheet = new CleanupSheetState({ mode, items, override: this.override, titles }, this.api, refused)
  }

  closeSheet(): void {
    this.sheet?.close()
    this.sheet = undefined
  }

  /** Closing the sheet does not call a request back, so the outcome reaches the board with or without it. */
  async submit(): Promise<void> {
    const { sheet } = this
    if (!sheet) return
    const outcome = await sheet.submit(async (error) => {
      const message = await this.#refusedIn(sheet.mode, error)
      if (this.sheet !== sheet) this.problem = message
      return message
    })
    if (!outcome) return
    if (this.sheet === sheet) this.closeSheet()
    await this.#succeed(
      outcome,
      sheet.items.map(({ item_id }) => item_id),
    )
  }

  #succeed(notice: CleanupNotice, ids: string[]): Promise<void> {
    this.notice = notice
    this.selection = without(this.selection, ids)
    return this.#refresh()
  }

  #refresh(): Promise<void> {
    this.revision++
    return this.load()
  }

  /** A title that has gone meanwhile does not hold up the others: the sheet opens anew for those that are left. */
  async #refusedIn(mode: CleanupSheetMode, error: unknown): Promise<Message | undefined> {
    const { sheet, selection } = this
    if (!isGone(error)) return this.#refused(error)
    await this.load()
    if (this.sheet !== sheet || this.selection.size === selection.size) return this.#refused(error)
    this.openSheet(mode)
    if (this.sheet === sheet) return this.#refused(error)
  }

  readonly #refused = (error: unknown): Promise<Message> | undefined => {
    if (!this.halt(error)) return wordFailure(error)
    // It would stand empty over the console's note.
    if (!this.sheet?.preview) this.closeSheet()
  }
}
