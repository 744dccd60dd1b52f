/*
 * Holds the state of a sheet that previews, deletes, replaces or schedules a fixed set of titles.
 * Constructing it starts one reading, which brings the preview and, for a replacement, the quality
 * profiles. The getters work out from that reading, the confirmation and the running attempts
 * whether a dry run or a submission is allowed, and `dryRun` and `submit` check them again
 * themselves. Both send what `body` builds, apart from a schedule, which hands the titles and the
 * days to the removal.
 */
import type { Message } from '#core/api/errors.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { Attempt, type Refused } from '#core/ui/attempt.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import type { CleanupApi } from '../api.ts'
import type { CleanupApplyBody, CleanupPlan, CleanupRequestItem, CleanupTargets, QualityProfile } from '../records.ts'
import { Removal } from '../removal.ts'
import { clampDays, DEFAULT_DAYS } from '../views.ts'

export type CleanupSheetMode = 'preview' | 'delete' | 'replace' | 'schedule'

interface Opening extends CleanupTargets {
  mode: CleanupSheetMode
  /** Of every title that was listed, by id. */
  titles: ReadonlyMap<string, string>
}

interface Submitted {
  key: 'scheduled' | 'started'
  count: number
}

/** One action on the titles that were picked when it opened; what is picked later does not reach it. */
export class CleanupSheetState {
  readonly mode: CleanupSheetMode
  /**
   * The array is kept as it was handed over, not copied, so the caller must not change it while
   * the sheet is open.
   */
  readonly items: CleanupRequestItem[]
  readonly override: boolean
  readonly titles: Opening['titles']

  confirmed = $state(false)
  days = $state(DEFAULT_DAYS)
  /**
   * Replaced as a whole and never changed in place, which is why raw state is enough. Undefined
   * until a dry run has answered, and again once its result is forgotten.
   */
  plan = $state.raw<CleanupPlan>()

  /**
   * Undefined as long as nobody has chosen; `profileId` then falls back to the first profile
   * listed.
   */
  #chosenProfile = $state<QualityProfile['id']>()
  #readFailure = $state.raw<Message>()
  readonly #api: CleanupApi
  readonly #refused: Refused
  /**
   * Field initialisers run before the constructor body, so this only hands over a callback; the
   * constructor calls `load` once the fields that `#read` uses are set.
   */
  readonly #reading = new Reading((signal) => this.#read(signal))
  readonly #removal: Removal
  readonly #trial = new Attempt()
  readonly #submission = new Attempt()

  readonly loading = $derived(this.#reading.loading)
  readonly preview = $derived(this.#reading.value?.preview)
  readonly profiles = $derived(this.#reading.value?.profiles ?? [])
  readonly profileId = $derived(this.#chosenProfile ?? this.profiles[0]?.id)
  /** The choices are on their way to the server, and stay as they are meanwhile. */
  readonly sending = $derived(this.#submission.busy)
  readonly busy = $derived(this.sending || this.#trial.busy)
  /**
   * A failed submission hides a failed trial, which hides a failed reading. `dryRun` and `submit`
   * therefore each clear the other's attempt before they start.
   */
  readonly failure = $derived(this.#submission.failure ?? this.#trial.failure ?? this.#readFailure)

  constructor({ mode, items, override, titles }: Opening, api: CleanupApi, refused: Refused) {
    this.mode = mode
    this.items = items
    this.override = override
    this.titles = titles
    this.#api = api
    this.#removal = new Removal(api)
    this.#refused = refused
    void this.#reading.load()
  }

  /** It changes files at once, so it needs the confirmation and can be tried first. */
  get applies(): boolean {
    return this.mode === 'delete' || this.mode === 'replace'
  }

  get canDryRun(): boolean {
    return this.applies && this.preview !== undefined && this.confirmed && !this.busy
  }

  /**
   * Mode `preview` can never be submitted. A schedule needs only a loaded preview and no running
   * attempt; the other two also need the confirmation and a preview without obstacles.
   */
  get canSubmit(): boolean {
    const { preview, mode } = this
    if (!preview || this.busy) return false
    if (!this.applies) return mode === 'schedule'
    // Only an explicit `false` counts as not connected; an item that leaves `automation_connected`
    // undefined passes.
    const possible = preview.blocked.length === 0 && preview.items.every((item) => item.automation_connected !== false)
    return this.confirmed && possible && (mode === 'delete' || this.profileId !== undefined)
  }

  async #read(signal: AbortSignal) {
    const { items, override } = this
    try {
      const [preview, profiles] = await Promise.all([
        this.#api.preview({ items, override }),
        this.mode === 'replace' ? this.#api.profiles() : undefined,
        // It holds the warning about episodes that go along, without which nothing may be confirmed.
        i18n.ensure('browse'),
        this.#removal.prepare(),
      ])
      this.#readFailure = undefined
      return { preview, profiles: profiles?.items }
    } catch (error) {
      // An aborted reading leaves no message. The error is thrown on in either case, so that the
      // reading counts as failed too.
      if (!signal.aborted) this.#readFailure = await this.#refused(error)
      throw error
    }
  }

  /**
   * Stops the reading only; a trial or submission that is under way goes on.
   */
  close(): void {
    this.#reading.cancel()
  }

  setDays(value: number): void {
    this.days = clampDays(value)
  }

  chooseProfile(id: QualityProfile['id']): void {
    // Compared with the profile in effect, so picking the preselected first one keeps the plan.
    if (id === this.profileId) return
    this.#chosenProfile = id
    this.#forgetTrial()
  }

  body(dry_run: boolean): CleanupApplyBody {
    const { items, override, profileId } = this
    const common = { items, override, confirm: true, dry_run } as const
    if (this.mode !== 'replace') return { ...common, action: 'delete' }
    // Without a profile the key is left out altogether, not sent as undefined.
    return { ...common, action: 'replace', ...(profileId !== undefined && { quality_profile_id: profileId }) }
  }

  async dryRun(): Promise<void> {
    if (!this.canDryRun) return
    const { profileId } = this
    this.#submission.clear()
    await this.#trial.run(async () => {
      this.plan = await this.#api.apply(this.body(true))
    }, this.#refused)
    // The profile may change while the trial runs. If it began with the first profile and the
    // second is chosen before the answer comes, the plan just stored belongs to the first and is
    // dropped.
    if (profileId !== this.profileId) this.#forgetTrial()
  }

  /** What came of it describes another request than the one that would be sent now. */
  #forgetTrial(): void {
    this.plan = undefined
    this.#trial.clear()
  }

  /** Answers what was done, when it was. */
  async submit(refused: Refused): Promise<Submitted | undefined> {
    if (!this.canSubmit) return
    // Stays undefined when `#send` throws, so the caller gets a result only for a request that
    // went through.
    let submitted: Submitted | undefined
    this.#trial.clear()
    await this.#submission.run(async () => {
      submitted = await this.#send()
    }, refused)
    return submitted
  }

  async #send(): Promise<Submitted> {
    const { items, override, days } = this
    if (this.mode === 'schedule') {
      const scheduled = await this.#removal.schedule({ items, override }, days)
      // Counts what the removal returned, whereas a started action counts the titles that were
      // asked for.
      return { key: 'scheduled', count: scheduled.length }
    }
    await this.#removal.start(this.body(false))
    return { key: 'started', count: items.length }
  }
}
