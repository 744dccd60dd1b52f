/*
 * Opens the first storage location of the platform, builds the offline parts over one shared Stock
 * and drives them with timers. Work starts in wake, which sets off syncing, the rules, the removal
 * of orphans, the jobs and a poll; each poll pass then decides whether another follows. Records
 * reach the screens through the Holdings, one at a time by change or together by refresh. An
 * engine should come from open, which has read the store before handing it out. After close, wake
 * and schedulePoll start nothing more.
 */
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { logRejection } from '#core/plain/log-rejection.ts'
import { browserDownloader } from '#core/platform/browser/downloader.ts'
import { browserPlatform } from '#core/platform/browser/platform.ts'
import { shellPlatform } from '#core/platform/native-platform.ts'
import type { Platform } from '#core/platform/platform.ts'
import type { StorageAdapter } from '#core/platform/storage/contract.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import { OfflineStore } from '#core/platform/storage/store.ts'
import type { DownloadCard } from '../records.ts'
import { ADOPTED_PRESET, Arrivals } from './arrivals.ts'
import { Copies } from './copies.ts'
import { Deletions } from './deletions.ts'
import { fileCaps } from './device.ts'
import type { Holdings, Stock } from './holdings.svelte.ts'
import { Outbox } from './outbox.ts'
import { ACTIVE_POLL_MS, poll } from './poll.ts'
import { type Rules, storedRules } from './rules.svelte.ts'
import { background } from './server.ts'
import { Timer } from './tools.ts'
import { Transfers } from './transfers.ts'
import { warmFor } from './warm.ts'
import { Watching } from './watching.ts'

const WAKE_RETRY_MS = 2000
const EVALUATE_DELAY_MS = 2000

/** The parts of the manager over an open store, and the timers that set them going. */
export class Engine {
  readonly platform: Platform
  readonly adapter: StorageAdapter
  readonly stock: Stock
  readonly rules: Rules
  readonly outbox: Outbox
  readonly deletions: Deletions
  readonly transfers: Transfers
  readonly arrivals: Arrivals
  readonly copies: Copies
  readonly watching: Watching
  readonly #pollTimer = new Timer(() => this.#poll())
  readonly #wakeTimer = new Timer(() => this.wake())
  readonly #evaluateTimer = new Timer(() => this.#evaluate())
  #stopRecovery: (() => void) | undefined
  #closed = false

  /**
   * Rejects when there is no storage location or the first read fails, so a caller never gets an
   * engine without its records.
   */
  static async open(held: Holdings, rules: Rules, onNewer: () => void): Promise<Engine> {
    const platform = (await shellPlatform(onNewer)) ?? browserPlatform({ onNewer })
    const [location] = await platform.storage()
    if (!location) throw new Error('there is no storage location')
    const engine = new Engine(held, rules, platform, await platform.adapter(location))
    await engine.#start()
    return engine
  }

  constructor(held: Holdings, rules: Rules, platform: Platform, adapter: StorageAdapter) {
    const { owner } = held
    const { tables, parts, partsOf, partSize, quota, location } = adapter
    const store = new OfflineStore({
      downloads: tables.downloads,
      parts,
      partsOf,
      partSize,
      quota,
      location: location.id,
      // Wrapped, because browsers refuse a fetch that is called as a method of another object.
      fetch: (url, init) => fetch(url, init),
      // A function, since the server may become known only after the store has been built.
      serverId: () => owner.serverId,
    })
    const stock: Stock = {
      held,
      owner,
      store,
      // Never rejects, so callers can await it without a catch. After close a failure is expected
      // and stays out of the console.
      refresh: () => this.#read().catch((error) => void (this.#closed || console.error('offline store', error))),
      // The store is written first and the screens follow. If the update yields no record, show
      // takes the entry off the screens.
      async change(key, change) {
        const record = await store.update(key, change)
        held.show(key, record)
        return record
      },
    }
    this.platform = platform
    this.adapter = adapter
    this.stock = stock
    this.rules = rules
    this.outbox = new Outbox(tables.outbox)
    this.deletions = new Deletions(owner)
    const { network, downloader = browserDownloader(store, adapter.backend) } = platform
    this.transfers = new Transfers(stock, { network, downloader }, () => this.schedulePoll(ACTIVE_POLL_MS))
    this.arrivals = new Arrivals(stock, this.deletions)
    this.copies = new Copies(stock, adapter, this.transfers)
    const { outbox, copies, deletions } = this
    this.watching = new Watching({ stock, outbox, copies, deletions, onWatched: () => this.#evaluateSoon() })
  }

  /** Looks for work at once. */
  wake(): void {
    this.#wakeTimer.cancel()
    // Offline no retry is set: the recovery callback from #start calls wake again.
    if (this.#closed || !connectivity.online) return
    // Without a speaker nobody can talk to the server yet, so everything below waits for another
    // try 2000 ms later.
    if (!this.stock.owner.speaker()) {
      this.#wakeTimer.set(WAKE_RETRY_MS)
      return
    }
    logRejection(this.transfers.learnServer().then(() => this.watching.sync()))
    logRejection(this.#startRules())
    const { owner } = this.stock
    // The second argument is asked just before anything is removed, since the removal cannot be
    // undone.
    logRejection(this.dropOf(owner.goneProfiles(), () => owner.isMeant(owner.profileId)))
    this.transfers.jobs.tick()
    this.schedulePoll(0)
  }

  schedulePoll(ms: number): void {
    // A pass that ends idle must not put off the one that a new download has asked for meanwhile.
    if (!this.#closed) this.#pollTimer.setUnlessSooner(ms)
  }

  async download(card: DownloadCard, preset: string): Promise<void> {
    void this.stock.store.persist()
    // The server must be known before the record is made. Unlike in #start, a failure here ends
    // the download and reaches the caller.
    await this.transfers.learnServer()
    await this.arrivals.download(card, preset)
    await this.stock.refresh()
    this.schedulePoll(0)
  }

  async pause(itemId: string): Promise<void> {
    const { held, owner } = this.stock
    // Taken before the wait below, so the report names the profile that asked, even if another one
    // takes over meanwhile.
    const { profileId } = owner
    const found = held.find(itemId)
    const record = found && (await this.transfers.pause(found))
    // Reported even when no record is found here, then with 0 bytes.
    this.transfers.report({ profileId, itemId }, 'paused', record?.bytesDone ?? 0)
  }

  async resume(itemId: string): Promise<void> {
    const record = this.stock.held.find(itemId)
    if (!record || record.state === 'ready') return
    // The running transfer has to end first, or it could still write to the record that is set to
    // waiting below.
    await this.transfers.stopped(record.key)
    // The server has given up on the file, and begins again only when asked.
    if (record.reason === 'gone') await this.arrivals.request(itemId, record.preset ?? ADOPTED_PRESET)
    // Judged by the stored state, not by the record read above: one that became ready in the
    // meantime is left alone. If the request before this fails, the record keeps its old state and
    // reason.
    await this.stock.change(record.key, ({ state }) =>
      state === 'ready' ? undefined : { state: 'waiting', reason: undefined },
    )
    this.schedulePoll(0)
  }

  async remove(itemId: string, key?: string): Promise<void> {
    const { held, owner, refresh } = this.stock
    // Without a key, the copy that belongs to this server wins; failing that, an import of the
    // same item from another server is taken. For such an import no deletion is queued, as this
    // server has no part in it.
    const record = key ? held.byKey(key) : (held.find(itemId) ?? held.items.find((each) => each.itemId === itemId))
    if (!record) return
    // Noted first: after a crash in between, the poll would fetch it all again.
    if (owner.isOfServer(record)) this.deletions.queueDelete(record.profileId, itemId)
    await this.copies.remove(record.key)
    await refresh()
    // Not awaited: the local copy is gone already, and a deletion that fails stays queued for a
    // later round.
    logRejection(this.deletions.sendDeletes())
  }

  /** For good: the database is no longer this page's to use. */
  close(): void {
    // Set before the rest, so that work still under way cannot schedule another poll or
    // evaluation.
    this.#closed = true
    this.#stopRecovery?.()
    this.transfers.jobs.close()
    for (const timer of [this.#pollTimer, this.#wakeTimer, this.#evaluateTimer, this.watching.syncTimer]) timer.cancel()
  }

  async #start(): Promise<void> {
    // Calls #read and not refresh, so that a store that cannot be read makes open fail.
    await this.#read()
    // A full disk refuses these writes, and must not keep the user from deleting something.
    await this.transfers.learnServer().catch(console.error)
    await this.transfers.pauseAbandoned().catch(console.error)
    // Registered last, so a recovery cannot call wake before the records are there.
    this.#stopRecovery = connectivity.onRecovery(() => {
      this.arrivals.adoptBackoff.reset()
      this.wake()
    })
  }

  async #read(): Promise<void> {
    const { held, store } = this.stock
    // The records are shown before usage is measured, so the screens need not wait for it.
    held.showAll(await store.list())
    warmFor(held.all)
    held.usage = await store.usage(held.all)
    held.waiting = (await this.outbox.pending()).length
  }

  async #poll(): Promise<void> {
    // It may only be uncertain for a moment whose page this is.
    const wait = (await poll(this)) ?? (viewer.isDoubted ? ACTIVE_POLL_MS : undefined)
    // With no wait from poll and no doubt about the viewer, polling stops until something calls
    // schedulePoll again. Catching up is left to the slower passes: a wait of exactly
    // ACTIVE_POLL_MS means work is under way and skips it.
    if (wait !== undefined) this.schedulePoll(wait)
    if (wait !== undefined && wait > ACTIVE_POLL_MS) await this.watching.catchUpAll()
  }

  /** Nobody could see or delete what a deleted profile has left, nor tell the server what it has watched. */
  async dropOf(profiles: readonly string[], isMeant = async () => true): Promise<void> {
    const { held, refresh } = this.stock
    const isOrphan = ({ profileId }: { profileId: string }) => profiles.includes(profileId)
    const orphans = held.all.filter(isOrphan)
    const untold = (await this.outbox.pending()).filter(isOrphan)
    // With nothing to remove, isMeant is not even asked. One orphaned download and no operations
    // give 1 + 0, so it is asked, and a false answer keeps everything.
    if (orphans.length + untold.length === 0 || !(await isMeant())) return
    for (const { key } of orphans) await this.copies.remove(key)
    await this.outbox.drop(untold)
    await refresh()
  }

  async #startRules(): Promise<void> {
    const { held, owner } = this.stock
    // A device with no downloads and no stored rules spares the server the request.
    if (held.all.length === 0 && storedRules(owner.profileId).length === 0) return
    await this.rules.load()
    if (this.rules.current.length > 0) await this.#evaluate()
  }

  #evaluateSoon(): void {
    if (!this.#closed && this.rules.current.length > 0) this.#evaluateTimer.set(EVALUATE_DELAY_MS)
  }

  /** Has the server see what the rules now ask for, once it knows everything that was watched. */
  async #evaluate(): Promise<void> {
    const { owner } = this.stock
    const profileId = owner.speaker()
    // The rules depend on what was watched, so an outbox that could not be drained ends the
    // evaluation here.
    if (!profileId || !(await this.watching.drain(profileId).catch(ignore))) return
    const device = await fileCaps()
    // Checked again, because the profile may have changed during the waits above.
    const answer = owner.speaksFor(profileId) && (await background().evaluate(device).catch(ignore))
    // An answer of 0 queued and 0 removed changes nothing. With 2 queued and 0 removed, the poll
    // and the reload of the rules follow, but no sync.
    if (!answer || answer.queued + answer.removed === 0) return
    if (answer.removed > 0) void this.watching.sync()
    this.schedulePoll(0)
    void this.rules.load()
  }
}
