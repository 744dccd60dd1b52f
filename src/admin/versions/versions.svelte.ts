/*
 * Keeps the latest versions overview as reactive state and sends an administrator's changes to the
 * server. The lists to show are derived from that one reading, so a change is never written into
 * them by hand: it goes through `#act`, which reads the overview again once the server has
 * accepted it. A reading that still counts also feeds the settings draft and asks for missing
 * titles. `start` makes the first reading, and the function it returns has to be called when the
 * view goes, to end the timer and further reads.
 */
import { SvelteMap } from 'svelte/reactivity'
import { ApiError } from '#core/api/errors.ts'
import { settled } from '#core/api/settled.ts'
import { randomHex } from '#core/plain/random-id.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Draft } from '#core/ui/draft.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { createLibraryApi } from '#library/api/library.ts'
import { versionsApi } from './api.ts'
import { groupVersionsByItem, itemTitle, newRule, type RuleDraft } from './model.ts'
import type { VersionDecision, VersionsOverview } from './records.ts'
import { formToSettings, settingsToForm, type VersionsSettingsForm } from './settings-form.ts'

const GROUPS_AT_ONCE = 30
/** A scan has usually ended by then. */
const REREAD_MS = 3000

const noteByStatus: Record<number, string> = { 409: 'inUse', 400: 'invalid' }
const note = (name: string) => ({ key: `admin.versions.${name}` })

const isOpen = ({ state }: { state: string }) => state === 'open'

/** The versions overview, and one action on it at a time. */
export class Versions {
  draft = $state.raw<Draft<VersionsOverview, VersionsSettingsForm>>()
  shownGroups = $state(GROUPS_AT_ONCE)
  /** Its library stays empty until one is chosen. */
  readonly newRule = $state<RuleDraft>({ library_id: '', pattern: '', action: 'versions_of_main', label: '' })
  readonly reading = new Reading((signal) => this.#read(signal))
  /**
   * A 409 gives `admin.versions.inUse` and a 400 `admin.versions.invalid`; another status, or an
   * error that is no `ApiError`, gives `admin.versions.error`.
   */
  readonly attempt = new Attempt((error) => note((error instanceof ApiError && noteByStatus[error.status]) || 'error'))

  /** Stays until the rule is known to be stored, or the next try would make a second one. */
  #newRuleId = randomHex()
  readonly #api = versionsApi()
  readonly #titles = new SvelteMap<string, string>()
  /**
   * Ids whose title is on its way or known. One that failed is taken out, so the next reading or
   * `showMore` asks for it again.
   */
  readonly #asked = new Set<string>()
  #reread: ReturnType<typeof setTimeout> | undefined
  #closed = false

  readonly overview = $derived(this.reading.value)
  readonly groups = $derived(groupVersionsByItem(this.overview?.groups ?? []))
  readonly suggestions = $derived(this.overview?.suggestions.filter(isOpen) ?? [])
  readonly ready = $derived(this.overview?.jobs.filter(({ state }) => state === 'done') ?? [])
  /**
   * Failed jobs stay in this list; only done and cancelled ones leave it.
   */
  readonly queue = $derived(this.overview?.jobs.filter(({ state }) => state !== 'done' && state !== 'cancelled') ?? [])

  /** Answers the function that ends it. */
  start(): () => void {
    void this.loadVersions()
    return () => {
      this.#closed = true
      clearTimeout(this.#reread)
      this.reading.cancel()
    }
  }

  async loadVersions(): Promise<void> {
    if (!this.#closed) await this.reading.load()
  }

  async #read(signal: AbortSignal): Promise<VersionsOverview> {
    const overview = await this.#api.overview()
    // The request is not given the signal, so an aborted reading can still be answered. Such an
    // old answer must not reach the draft or the titles.
    if (signal.aborted) return overview
    // Only the first reading makes the draft. Later ones are handed to it, so that edits not yet
    // saved survive them.
    if (this.draft) this.draft.follow(overview)
    else this.draft = new Draft(overview, ({ settings, budget_bytes }) => settingsToForm(settings, budget_bytes))
    this.#askForTitles(overview)
    return overview
  }

  titleOf(id: string): string {
    return this.#titles.get(id) ?? id
  }

  showMore(): void {
    this.shownGroups += GROUPS_AT_ONCE
    if (this.overview) this.#askForTitles(this.overview)
  }

  #askForTitles({ groups = [], suggestions, jobs }: VersionsOverview): void {
    // Only the groups are limited to what is shown; several versions of one item count once
    // towards that limit.
    const ids = [
      ...[...new Set(groups.map(({ item_id }) => item_id))].slice(0, this.shownGroups),
      ...suggestions.filter(isOpen).flatMap(({ item_a, item_b }) => [item_a, item_b]),
      ...jobs.map(({ item_id }) => item_id),
    ]
    for (const id of ids) {
      if (this.#asked.has(id)) continue
      // Noted before the answer comes, or a reading in the meantime would ask for the same title
      // twice.
      this.#asked.add(id)
      createLibraryApi()
        .item(id)
        .then(
          (item) => this.#titles.set(id, itemTitle(item)),
          () => this.#asked.delete(id),
        )
    }
  }

  scan = () =>
    this.#act('scanning', async () => {
      await this.#api.scan()
      this.#rereadSoon()
    })

  async addRule(library_id: string): Promise<void> {
    // The library given here replaces the one in the draft, which may still be empty. A blank
    // pattern makes no rule, and nothing is sent.
    const rule = newRule(this.#newRuleId, { ...this.newRule, library_id }, this.overview?.rules ?? [])
    if (!rule) return
    await this.#act('ruleSaved', async () => {
      const put = () => this.#api.putRule(rule).then(() => true)
      // Looks for the rule's id among the stored ones; when it is not there, the answer is
      // `undefined` and not `false`.
      await settled(put, async () => (await this.#api.overview()).rules.some(({ id }) => id === rule.id) || undefined)
      // Reached only when nothing above has thrown: a refused rule keeps its id and its text for
      // the next try. Library and action stay for the next rule in any case.
      this.#newRuleId = randomHex()
      Object.assign(this.newRule, { pattern: '', label: '' })
      this.#rereadSoon()
    })
  }

  removeRule = (id: string) =>
    this.#act('ruleRemoved', async () => {
      await this.#api.deleteRule(id)
      this.#rereadSoon()
    })

  decide = (decision: VersionDecision) => this.#act('saved', () => this.#api.decide(decision))

  removeCopy = (job_id: string) => this.#act('removed', () => this.#api.remove(job_id))

  saveSettings = () =>
    this.#act('saved', async () => {
      const read = () => this.#api.overview()
      await this.draft?.save(read, async (form) => {
        await this.#api.settings(formToSettings(form))
        return read()
      })
    })

  #act(success: string, action: () => Promise<unknown>): Promise<boolean> {
    return this.attempt.run(async () => {
      // When this throws, the success note and the new reading are both skipped.
      await action()
      this.attempt.notice = note(success)
      await this.loadVersions()
    })
  }

  #rereadSoon(): void {
    // Several changes in quick succession share one delayed reading, three seconds after the last
    // of them.
    clearTimeout(this.#reread)
    // An action may end after the view was left, and must not start a timer that nobody would
    // clear.
    if (!this.#closed) this.#reread = setTimeout(() => void this.loadVersions(), REREAD_MS)
  }
}
