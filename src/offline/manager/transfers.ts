import { createChain } from '#core/plain/chain.ts'
import { logRejection } from '#core/plain/log-rejection.ts'
import { pauseAbandoned } from '#core/platform/storage/change.ts'
import type { DownloadProgress } from '#core/platform/storage/contract.ts'
import { ignore, UrlGoneError } from '#core/platform/storage/errors.ts'
import { lockedKeys } from '#core/platform/storage/locks.ts'
import { isPausedByUser } from '#core/platform/storage/records.ts'
import { offlineApi } from '../api.ts'
import type { DownloadReport } from '../exchanges.ts'
import { DownloadQueue, type QueueEvent, type QueueOptions } from '../queue.ts'
import type { DownloadRecord } from '../records.ts'
import { fetchExtras } from './extras.ts'
import type { Stock } from './holdings.svelte.ts'

const REPORT_MS = 10_000
/** Throttle: chunks come by the hundred in a second, and the screens are drawn less often. */
const SHOW_MS = 100

interface Run {
  /** Aborted when somebody here stops the transfer, which also ends the fetch of its extras. */
  stopped: AbortController
  /** Settles once the downloader writes no more. */
  ended: Promise<void>
  end(): void
  reportedAt: number
  shownAt: number
}

function newRun(): Run {
  let end = () => {}
  const ended = new Promise<void>((resolve) => {
    end = resolve
  })
  return { stopped: new AbortController(), ended, end, reportedAt: Date.now(), shownAt: 0 }
}

/** Follows what the queue does: shows it, and tells the server. */
export class Transfers {
  readonly jobs: DownloadQueue
  readonly #stock: Stock
  readonly #retry: () => void
  readonly #running = new Map<string, Run>()
  /** Whose extras this page has asked for; once is enough, since the server opens a playback for it. */
  readonly #completed = new Set<string>()
  readonly #catchingUp = new Set<string>()
  readonly #inTurn = createChain()
  #adoptPending = false

  /** `retry` has the manager look at the server's list again soon. */
  constructor(stock: Stock, means: Pick<QueueOptions, 'network' | 'downloader'>, retry: () => void) {
    this.#stock = stock
    this.#retry = retry
    this.jobs = new DownloadQueue({ ...means, onEvent: (key, event) => this.#onQueue(key, event) })
  }

  /** A page that was closed leaves its transfer as `downloading`; one that another tab runs is left alone. */
  async pauseAbandoned(): Promise<void> {
    const locked = await lockedKeys()
    for (const { key, state } of this.#stock.held.all) {
      if (state === 'downloading' && !locked.has(key)) await this.#stock.change(key, pauseAbandoned)
    }
  }

  /** Gives the server's id and the profile to records that lack them. That changes keys, so it waits for transfers. */
  async learnServer(): Promise<void> {
    const { owner, store, held, refresh } = this.#stock
    if (!owner.learnServer()) return
    this.#adoptPending = this.#running.size > 0
    if (this.#adoptPending) return
    for (const { key, serverId } of held.all) if (!serverId) this.jobs.remove(key)
    const adopted = (await store.adoptServer(owner.serverId)) + (await store.adoptProfile(owner.profileId))
    if (adopted === 0) return
    await refresh()
    // The server may have to hear of them.
    this.#retry()
  }

  /** Settles once nothing writes to the record any more. */
  async stopTransfer(key: string): Promise<void> {
    const run = this.#running.get(key)
    run?.stopped.abort()
    this.jobs.remove(key)
    await run?.ended
  }

  /** Settles once a transfer that was told to stop has written its pause. */
  async stopped(key: string): Promise<void> {
    const run = this.#running.get(key)
    if (run?.stopped.signal.aborted) await run.ended
  }

  async pause({ key }: DownloadRecord): Promise<DownloadRecord | undefined> {
    // Written first, so that no poll queues it again while it stops.
    await this.#stock
      .change(key, ({ state }) => (state === 'ready' ? undefined : { state: 'paused', reason: 'user' }))
      .finally(() => this.stopTransfer(key))
    return this.#stock.held.byKey(key)
  }

  /**
   * Makes up for what a ready copy has missed, because the page closed, another profile was chosen at its end, or a
   * request was lost.
   */
  catchUp({ key }: DownloadRecord): void {
    // The polls do not wait for a slow server.
    if (this.#catchingUp.has(key)) return
    this.#catchingUp.add(key)
    const complete = async () => {
      const now = this.#stock.held.byKey(key)
      if (now?.state !== 'ready' || this.#running.has(key)) return
      if (!now.told) await this.#tellReady(now)
      const isWhole = now.kind === 'track' || now.imported || now.hasAudio !== undefined
      if (!isWhole && !this.#completed.has(key)) await this.#fetchExtras(now, new AbortController().signal)
    }
    logRejection(this.#inTurn(complete).finally(() => this.#catchingUp.delete(key)))
  }

  report(
    { profileId, itemId }: Pick<DownloadRecord, 'profileId' | 'itemId'>,
    state: DownloadReport['state'],
    bytes: number,
  ): void {
    if (this.#stock.owner.speaksFor(profileId)) offlineApi().report(itemId, { state, bytes_done: bytes }).catch(ignore)
  }

  #onQueue(key: string, event: QueueEvent): void {
    const record = this.#stock.held.byKey(key)
    const run = this.#running.get(key)
    if (event.kind === 'started') {
      this.#running.set(key, newRun())
      if (record) this.report(record, 'downloading', record.bytesDone)
    } else if (event.kind === 'held') {
      if (event.reason === 'wifi') logRejection(this.#waitForWifi(key))
    } else if (run && event.kind === 'progress') this.#progressed(key, run, event.progress)
    else if (run && event.kind !== 'progress') logRejection(this.#ended(key, run, event))
  }

  #waitForWifi(key: string): Promise<unknown> {
    return this.#stock.change(key, (stored) =>
      stored.state === 'ready' || stored.reason === 'wifi' || isPausedByUser(stored)
        ? undefined
        : { state: 'paused', reason: 'wifi' },
    )
  }

  #progressed(key: string, run: Run, progress: DownloadProgress): void {
    const { held, refresh } = this.#stock
    const now = Date.now()
    // The downloader has marked the record by now, which would show only with the next poll.
    if (run.shownAt === 0) void refresh()
    if (now - run.shownAt >= SHOW_MS || progress.bytes === progress.size) {
      run.shownAt = now
      held.setLive(key, progress)
    }
    const record = now - run.reportedAt > REPORT_MS && held.byKey(key)
    if (!record) return
    run.reportedAt = now
    this.report(record, 'downloading', progress.bytes)
  }

  async #ended(key: string, run: Run, event: Extract<QueueEvent, { kind: 'done' | 'failed' }>): Promise<void> {
    const { held, refresh } = this.#stock
    if (event.kind === 'done' && held.byKey(key)) held.show(key, event.outcome)
    held.setLive(key, undefined)
    run.end()
    if (event.kind === 'done') await this.#conclude(event.outcome, run.stopped.signal)
    else {
      if (!(event.error instanceof UrlGoneError)) console.error('offline download', event.error)
      this.#retry()
    }
    if (this.#running.get(key) === run) this.#running.delete(key)
    await refresh()
    if (this.#adoptPending) await this.learnServer()
  }

  async #conclude(outcome: DownloadRecord, stopped: AbortSignal): Promise<void> {
    const { state, reason, bytesDone } = outcome
    if (state === 'failed') this.report(outcome, 'failed', 0)
    if (state === 'paused' && !stopped.aborted && reason !== 'user') this.report(outcome, 'paused', bytesDone)
    if (state !== 'ready') return
    await this.#tellReady(outcome)
    await this.#fetchExtras(outcome, stopped)
  }

  async #tellReady({ key, profileId, itemId, bytesDone }: DownloadRecord): Promise<void> {
    if (!this.#stock.owner.speaksFor(profileId)) return
    const taken = offlineApi().report(itemId, { state: 'ready', bytes_done: bytesDone })
    if (await taken.then(() => true, ignore))
      await this.#stock.change(key, ({ state }) => (state === 'ready' ? { told: true } : undefined))
  }

  async #fetchExtras(record: DownloadRecord, stopped: AbortSignal): Promise<void> {
    await fetchExtras(this.#stock, record, stopped).catch(ignore)
    // What a lost network or a change of profile has cut off is asked for again.
    if (this.#stock.owner.speaksFor(record.profileId)) this.#completed.add(record.key)
  }
}
