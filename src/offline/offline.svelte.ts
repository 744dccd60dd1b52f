import { untrack } from 'svelte'
import type { Device } from '#accounts/records.ts'
import { isSo, settled } from '#core/api/settled.ts'
import { begin } from '#core/app/begun.ts'
import { registerBusy } from '#core/app/busy.ts'
import { profilesOf } from '#core/app/last-viewer.ts'
import { serverBase } from '#core/app/server.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { logRejection } from '#core/plain/log-rejection.ts'
import { offlineSupported } from '#core/platform/offline-support.ts'
import { SchemaTooNewError } from '#core/platform/storage/errors.ts'
import { usageTotals } from '#core/platform/storage/usage.ts'
import { lazyImport } from '#core/shell/loading.svelte.ts'
import { offlineApi } from './api.ts'
import type { ExportResult, OnExport } from './export.ts'
import { fileCaps } from './manager/device.ts'
import type { Engine } from './manager/engine.ts'
import { Holdings } from './manager/holdings.svelte.ts'
import { Rules } from './manager/rules.svelte.ts'
import type {
  DownloadCard,
  DownloadRecord,
  ImportSummary,
  LocalPlayback,
  OfflineRule,
  RuleSettings,
  WatchOperation,
} from './records.ts'

const loadUpdates = () => import('#core/updates/prompt.ts')
const loadFolders = () => import('./manager/folders.ts')

const askForUpdate = () => logRejection(loadUpdates().then(({ schemaTooNew }) => schemaTooNew()))

/** Everything about the downloads on this device. The work is done in `manager/`, which is loaded at the start. */
export class OfflineManager {
  readonly supported = offlineSupported()
  #status = $state<'idle' | 'starting' | 'ready' | 'unavailable'>('idle')
  #engine = $state.raw<Engine>()
  #starting: Promise<void> | undefined
  readonly #held = new Holdings()
  readonly #rules = new Rules(this.#held.owner)

  /** Nothing leaves `unavailable` while the page lives. */
  get status() {
    return this.#status
  }
  /** The chosen profile, else the last one. */
  get profileId(): string {
    return this.#held.owner.profileId
  }
  get server(): { id: string; name: string } {
    return { id: this.#held.owner.serverId, name: new URL(serverBase()).hostname }
  }
  /** The downloads of every profile. */
  get all() {
    return this.#held.all
  }
  /** The profile's downloads, the newest first. */
  get items(): readonly DownloadRecord[] {
    return this.#held.items
  }
  get ready(): readonly DownloadRecord[] {
    return this.#held.ready
  }
  /** Transfers on their way, by the record's key. */
  get live() {
    return this.#held.live
  }
  get usage() {
    return this.#held.usage
  }
  /** Bytes stored and still to come, following the running transfers. */
  get transfer() {
    return usageTotals(this.all, this.live)
  }
  /** How many watch operations the server has not heard of yet. */
  get waiting(): number {
    return this.#held.waiting
  }

  /** Settles when the store is open or known to be unavailable. The background worker serves updates too. */
  start(): Promise<void> {
    if (this.#starting) return this.#starting
    loadUpdates()
      .then(({ startUpdates }) => startUpdates())
      .catch((error) => console.error('update watcher', error))
    this.#status = this.supported ? 'starting' : 'unavailable'
    if (!this.supported) return Promise.resolve()
    // Screens call this from their effects, which must not follow what it reads.
    this.#starting = untrack(() => this.#open())
    return this.#starting
  }

  /** Called at every choice of a profile; looks for work at once. */
  wake(): void {
    this.#engine?.wake()
  }

  async refresh(): Promise<void> {
    await this.#engine?.stock.refresh()
  }

  /** Holds back a reload for an update. A transfer that has just begun is not in its record yet. */
  busy(): boolean {
    const isTransferring = () => this.all.some(({ state }) => state === 'downloading')
    return !!this.#engine && (this.waiting > 0 || this.#engine.transfers.jobs.active > 0 || isTransferring())
  }

  // Downloads

  /** The profile's download of an item of this server, in any state. */
  find(itemId: string): DownloadRecord | undefined {
    return this.#held.find(itemId)
  }

  /** What `local` would play; also an import from another server. */
  findCopy(itemId: string): DownloadRecord | undefined {
    return this.#held.findCopy(itemId)
  }

  /** What this device plays from a file. */
  caps() {
    return fileCaps()
  }

  /** Bytes free for downloads; nothing when that is not known. */
  async free(): Promise<number | undefined> {
    return (await this.#started())?.stock.store.free()
  }

  /** Onto this device, or onto `target`. Throws what the server refuses. */
  download(card: DownloadCard, preset: string, target?: Device): Promise<void> {
    return begin(async () => {
      await this.#held.owner.demandSpeaker()
      if (target) return void (await offlineApi().request(card.id, preset, target.capabilities.media, target.id))
      const engine = await this.#started()
      if (!engine) throw new Error('offline storage is not available')
      await engine.download(card, preset)
    })
  }

  async pause(itemId: string): Promise<void> {
    await this.#engine?.pause(itemId)
  }

  /** Also starts a failed download again. */
  async resume(itemId: string): Promise<void> {
    await this.#engine?.resume(itemId)
  }

  /** Here and on the server. `key` says which one is meant where another server's import has the same item id. */
  async remove(itemId: string, key?: string): Promise<void> {
    await this.#engine?.remove(itemId, key)
  }

  /** Takes what the account's profiles have kept off this device, once the account is deleted. */
  async dropAccount(account = viewer.account): Promise<void> {
    const profiles = profilesOf(account)
    await (await this.#started())?.dropOf(profiles)
  }

  // Playing

  /** Opens a stored copy to play it; nothing when it is not (any more) on this device. */
  async local(itemId: string): Promise<LocalPlayback | undefined> {
    const engine = await this.#started()
    await engine?.watching.catchUp(itemId)
    return engine?.copies.local(itemId)
  }

  /** A stored copy as one file, to be saved; `key` as for `remove`. */
  async fileOf(itemId: string, key?: string): Promise<{ download: DownloadRecord; blob: Blob } | undefined> {
    return (await this.#started())?.copies.fileOf(itemId, key)
  }

  /** Notes on the device how far a stored copy was watched. */
  played(itemId: string, positionS: number, durationS: number): void {
    this.#engine?.watching.played(itemId, positionS, durationS)
  }

  /** Keeps what the server has to hear for later, in the name of who did it. False when nothing can be stored. */
  async queue(operation: WatchOperation, profileId = this.profileId): Promise<boolean> {
    // Without a profile there is nobody to tell it for, and it would wait for ever.
    const engine = profileId ? await this.#started() : undefined
    try {
      await engine?.watching.queue(profileId, operation)
      return engine !== undefined
    } catch (error) {
      console.error(error)
      return false
    }
  }

  async sync(): Promise<void> {
    await this.#engine?.watching.sync()
  }

  // Rules

  /** The profile's rules for this device, once `loadRules` was called. */
  get rules(): readonly OfflineRule[] {
    return this.#rules.current
  }
  /** They are the last known ones, not confirmed by the server. */
  get rulesStale(): boolean {
    return this.#rules.stale
  }

  loadRules(): Promise<void> {
    return untrack(() => this.#rules.load())
  }

  ruleFor(seriesId: string): OfflineRule | undefined {
    return this.#rules.ruleFor(seriesId)
  }

  /** Throws what the server refuses. */
  async putRule(seriesId: string, rule: RuleSettings, target?: Device): Promise<{ rule: OfflineRule }> {
    await this.#held.owner.demandSpeaker()
    const { profileId } = this
    const device = target ? target.capabilities.media : await this.caps()
    const find = async () => {
      const { items } = await offlineApi().rules(target?.id)
      const stored = items.find((each) => isSo(each, { series_id: seriesId, ...rule }))
      return stored && { rule: stored }
    }
    const answer = await settled(() => offlineApi().putRule(seriesId, rule, device, target?.id), find)
    if (target) return answer
    this.#rules.saved(profileId, seriesId, answer.rule)
    const engine = await this.#started()
    engine?.schedulePoll(0)
    return answer
  }

  async removeRule(seriesId: string, target?: Device): Promise<void> {
    await this.#held.owner.demandSpeaker()
    const { profileId } = this
    await offlineApi().removeRule(seriesId, target?.id)
    if (target) return
    this.#rules.saved(profileId, seriesId)
    // Episodes that waited for Wi-Fi need not any more.
    this.#engine?.schedulePoll(0)
  }

  // Folders

  get canExportFolder(): boolean {
    return !!this.#engine?.adapter.files
  }
  get canImportFolder(): boolean {
    return this.canExportFolder && this.#engine?.platform.client !== 'web'
  }

  /** Nothing when no folder was picked; `onProgress` gets the record's key. Throws `ServerUnknownError`. */
  async exportFolder(onProgress?: OnExport): Promise<ExportResult | undefined> {
    const engine = await this.#started()
    const picker = engine?.adapter.files
    return picker && (await loadFolders()).exportFolder(engine, picker, onProgress)
  }

  /** Nothing when no folder was picked; `onProgress` gets the name of the folder's record. Throws `NotAnExportError`. */
  async importFolder(onProgress?: OnExport): Promise<ImportSummary | undefined> {
    const engine = await this.#started()
    const picker = this.canImportFolder ? engine?.adapter.files : undefined
    return engine && picker && (await loadFolders()).importFolder(engine, picker, onProgress)
  }

  /** Ends all work for good; what is stored stays. */
  close(): void {
    this.#engine?.close()
    this.#engine = undefined
    this.#status = 'unavailable'
  }

  async #started(): Promise<Engine | undefined> {
    await this.start()
    return this.#engine
  }

  async #open(): Promise<void> {
    registerBusy(() => this.busy())
    try {
      const { Engine } = await lazyImport(() => import('./manager/engine.ts'))
      const engine = await Engine.open(this.#held, this.#rules, () => {
        this.close()
        askForUpdate()
      })
      if (this.#status === 'unavailable') return engine.close()
      this.#engine = engine
      this.#status = 'ready'
      // The choice of the profile has woken it before there was a store.
      engine.wake()
    } catch (error) {
      console.error('offline store', error)
      this.close()
      if (error instanceof SchemaTooNewError) askForUpdate()
    }
  }
}

export const offline = new OfflineManager()
