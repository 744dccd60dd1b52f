import { untrack } from 'svelte'
import { securityApi } from '#accounts/api/security.ts'
import { hasCode, type Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { createPoller, type Poller } from '#core/plain/poller.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { readFailedAgain } from '#core/ui/reading.svelte.ts'
import { type AdminApi, adminApi } from './api.ts'
import { BackupList } from './backups/backup-list.svelte.ts'
import { AdminDoc, etagCached } from './doc.svelte.ts'
import { type AdminHalt, haltOf, type NoteAuth } from './halt.ts'
import type { LimitsBody, ServerLimits } from './limits/records.ts'
import type { ProductId } from './products.ts'
import type { HistoryMetric } from './resources/records.ts'
import { LargestTitles } from './storage/largest-titles.svelte.ts'
import { updatesNeedPolling } from './updates/model.ts'
import type { UpdateSettings } from './updates/records.ts'

/** What the console knows of the server. It lives as long as the console is open, and every tab is handed it. */
export class AdminStore {
  halted = $state<AdminHalt>()
  /** The halt is for want of a fresh proof, not of rights. */
  proofLapsed = $state(false)
  metric = $state<HistoryMetric>('cpu_pct')

  readonly noteAuth: NoteAuth = (error) => {
    const reason = haltOf(error)
    if (reason) this.halt(reason, hasCode(error, 'step_up_required'))
    return reason !== undefined
  }

  readonly api: AdminApi
  readonly now = this.#doc(() => this.api.now())
  readonly health = this.#doc(() => this.api.health())
  readonly integrations = this.#doc(() => this.api.integrations())
  readonly usage = this.#doc(() => this.api.usage())
  readonly overview = this.#doc(etagCached((etag) => this.api.storage(etag)))
  readonly top = this.#doc(() => this.api.top())
  readonly history = this.#doc(() => this.api.history(this.metric))
  readonly limits = this.#doc(() => this.api.limits())
  readonly updates = this.#doc(() => this.api.updates())
  /** How the administrator's own account is protected; to be refused that is no matter of the console. */
  readonly protection = new AdminDoc(() => securityApi().status())
  readonly largest: LargestTitles
  readonly backupList: BackupList

  #pollers: Poller[] = []
  #updatesPoll = createPoller({ run: () => this.updates.load(), intervalMs: 3000, maxMs: 12_000 })
  #updateAction = new Attempt((error) => (this.noteAuth(error) ? undefined : errorMessage(error)))

  constructor(client: AdminApi = adminApi()) {
    this.api = client
    this.largest = new LargestTitles(client, this.noteAuth)
    this.backupList = new BackupList(client, this.noteAuth)
  }

  /** What the first section says is known, so what stands below it will not be pushed away. */
  get healthKnown(): boolean {
    return [this.health, this.integrations, this.protection].every(({ status }) => status !== 'loading')
  }

  #doc<T>(fetcher: () => Promise<T>): AdminDoc<T> {
    return new AdminDoc(fetcher, this.noteAuth)
  }

  /** Answers the function that stops it again. */
  start(): () => void {
    const every = (intervalMs: number, doc: { load(): Promise<void> }) =>
      createPoller({ run: () => doc.load(), intervalMs })
    this.#pollers = [
      every(15_000, this.now),
      every(30_000, this.health),
      every(60_000, this.integrations),
      every(60_000, this.usage),
      every(60_000, this.overview),
      every(300_000, this.top),
      every(300_000, this.history),
    ]
    for (const poller of this.#pollers) poller.start()
    this.backupList.start()
    void this.largest.loadTitles(this.largest.titlesLibrary)
    return () => this.stop()
  }

  stop(): void {
    for (const poller of this.#pollers) poller.stop()
    this.backupList.stop()
  }

  halt(reason: AdminHalt, proofLapsed = false): void {
    this.halted = reason
    this.proofLapsed = proofLapsed
    this.stop()
  }

  retry(): void {
    this.halted = undefined
    this.stop()
    this.start()
    // The open tab was refused what it reads itself.
    readFailedAgain()
  }

  setMetric(metric: HistoryMetric): void {
    this.metric = metric
    this.history.reset()
    void this.history.reload()
  }

  async saveLimits(body: LimitsBody): Promise<ServerLimits> {
    const saved = await this.#noted(this.api.putLimits(body))
    this.limits.data = saved
    return saved
  }

  #noted<T>(answer: Promise<T>): Promise<T> {
    answer.catch(this.noteAuth)
    return answer
  }

  // --- Server updates

  get updating(): boolean {
    return this.#updateAction.busy
  }

  /** Why the last action failed. */
  get updateError(): Message | undefined {
    return this.#updateAction.failure
  }

  forgetUpdateError(): void {
    this.#updateAction.clear()
  }

  /**
   * For the updates tab: reads the document, and polls it as long as what it says asks for that, whoever read it last.
   * Answers the end of it.
   */
  followUpdates(): () => void {
    void this.updates.reload()
    const unsettled = $derived(!this.halted && updatesNeedPolling(this.updates.data))
    return $effect.root(() => {
      $effect(() => {
        if (!unsettled) return
        untrack(() => this.#updatesPoll.start())
        return () => this.#updatesPoll.stop()
      })
    })
  }

  checkUpdates(): Promise<boolean> {
    return this.#act(async () => {
      this.updates.data = await this.api.checkUpdates()
    })
  }

  applyUpdate(service: ProductId, version: string): Promise<boolean> {
    return this.#act(() => this.api.applyUpdate({ service, version }))
  }

  rollbackUpdate(service: ProductId): Promise<boolean> {
    return this.#act(() => this.api.rollbackUpdate({ service }))
  }

  cancelUpdate(service: ProductId): Promise<boolean> {
    return this.#act(() => this.api.cancelUpdate({ service }))
  }

  proceedUpdate(service: ProductId): Promise<boolean> {
    return this.#act(() => this.api.proceedUpdate({ service }))
  }

  async saveUpdateSettings(body: UpdateSettings): Promise<UpdateSettings> {
    const settings = await this.#noted(this.api.putUpdateSettings(body))
    this.updates.update((status) => ({ ...status, settings }))
    return settings
  }

  /** One action at a time; however it ends, the document is read again. */
  async #act(action: () => Promise<unknown>): Promise<boolean> {
    if (this.updating) return false
    const succeeded = await this.#updateAction.run(action)
    // After a cancelled step-up another request would only bring the dialog back.
    if (!this.halted) await this.updates.reload()
    return succeeded
  }
}
