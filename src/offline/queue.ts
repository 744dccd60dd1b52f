/*
 * Keeps jobs waiting by key, moves each to the running ones with its own abort controller, and
 * lets it go after a `done` or `failed` event. Every start goes through `tick`, which runs after
 * an add, a network change and the end of a transfer. A failed or aborted job is not queued again,
 * so whoever wants another try has to add it anew.
 */
import type { NetworkMonitor, NetworkType } from '#core/platform/platform.ts'
import type { Downloader, DownloadJob, DownloadProgress } from '#core/platform/storage/contract.ts'
import type { DownloadRecord } from '#core/platform/storage/records.ts'

type HoldReason = 'network' | 'wifi'

export type QueueEvent =
  | { kind: 'started' }
  | { kind: 'progress'; progress: DownloadProgress }
  | { kind: 'held'; reason: HoldReason }
  | { kind: 'done'; outcome: DownloadRecord }
  | { kind: 'failed'; error: unknown }

export interface QueueOptions {
  network: NetworkMonitor
  downloader: Downloader
  onEvent(key: string, event: QueueEvent): void
  /** How many transfers may run at once; one unless given. */
  concurrency?(type: NetworkType): number
}

/** Scheduler of the transfers: the oldest first, and none on a network that it may not use. It repeats nothing. */
export class DownloadQueue {
  readonly #options: QueueOptions
  readonly #waiting = new Map<string, DownloadJob>()
  readonly #running = new Map<string, AbortController>()
  /** What was last announced for a waiting job. */
  readonly #held = new Map<string, HoldReason>()
  readonly #unsubscribe: () => void
  #closed = false

  constructor(options: QueueOptions) {
    this.#options = options
    this.#unsubscribe = options.network.onChange((type) => {
      // Running transfers are aborted first; the tick then announces the waiting jobs as held.
      if (type === 'none') this.holdAll()
      this.tick()
    })
  }

  add(job: DownloadJob): void {
    // A key that waits or runs already keeps its first job; the new one is dropped, even with
    // other settings.
    if (this.#closed || this.has(job.key)) return
    this.#waiting.set(job.key, job)
    this.tick()
  }

  has(key: string): boolean {
    return this.#waiting.has(key) || this.isRunning(key)
  }

  isRunning(key: string): boolean {
    return this.#running.has(key)
  }

  get active(): number {
    return this.#running.size
  }

  keys(): string[] {
    return [...this.#running.keys(), ...this.ordered().map(({ key }) => key)]
  }

  /** A running transfer is aborted, and leaves with its last event. */
  remove(key: string, reason?: string): void {
    this.#waiting.delete(key)
    this.#held.delete(key)
    this.#running.get(key)?.abort(reason)
  }

  /** Takes up what a shell still transfers for an earlier page. */
  async resume(): Promise<void> {
    for (const job of (await this.#options.downloader.resume?.()) ?? []) this.add(job)
  }

  close(): void {
    // Set before the aborts, so that the tick at the end of each aborted transfer starts nothing.
    // Those transfers still send their last event.
    this.#closed = true
    this.#unsubscribe()
    this.#waiting.clear()
    this.#held.clear()
    for (const transfer of this.#running.values()) transfer.abort('network')
  }

  ordered(): DownloadJob[] {
    // The sort of old engines does not keep equals in their order.
    return Array.from(this.#waiting.values(), (job, added) => ({ job, added }))
      .sort((a, b) => a.job.requestedAt - b.job.requestedAt || a.added - b.added)
      .map(({ job }) => job)
  }

  holdAll(): void {
    for (const [key, transfer] of this.#running) {
      transfer.abort('network')
      // `held` comes before the `failed` of the same transfer, whose rejection is handled only
      // after this loop.
      this.#options.onEvent(key, { kind: 'held', reason: 'network' })
    }
    this.#held.clear()
  }

  /** Starts what may start. */
  tick(): void {
    if (this.#closed) return
    const { type } = this.#options.network
    // At least one transfer may run, even when `concurrency` answers 0.
    const limit = Math.max(1, this.#options.concurrency?.(type) ?? 1)
    // A held job takes no slot and lets younger ones pass. At the limit the loop ends, so the jobs
    // after that point are not announced as held either.
    for (const job of this.ordered()) {
      if (type === 'none') this.#hold(job.key, 'network')
      else if (job.wifiOnly && type === 'cellular') this.#hold(job.key, 'wifi')
      else if (this.active >= limit) return
      else void this.#start(job)
    }
  }

  #hold(key: string, reason: HoldReason): void {
    // Ticks are frequent, so a reason is told once; a change from `wifi` to `network` is told
    // again.
    if (this.#held.get(key) === reason) return
    this.#held.set(key, reason)
    this.#options.onEvent(key, { kind: 'held', reason })
  }

  async #start(job: DownloadJob): Promise<void> {
    const { downloader, onEvent } = this.#options
    const { key } = job
    const transfer = new AbortController()
    // All up to the first `await` runs within the loop of `tick`, so its next round already counts
    // this job in `active`.
    this.#waiting.delete(key)
    this.#held.delete(key)
    this.#running.set(key, transfer)
    onEvent(key, { kind: 'started' })
    let end: QueueEvent
    try {
      const outcome = await downloader.run(job, transfer.signal, (progress) =>
        onEvent(key, { kind: 'progress', progress }),
      )
      end = { kind: 'done', outcome }
    } catch (error) {
      end = { kind: 'failed', error }
    }
    try {
      // The key still counts as running here, so adding it again directly from the handler does
      // nothing.
      onEvent(key, end)
    } finally {
      // Frees the slot before the tick looks for a successor, even when the handler throws.
      this.#running.delete(key)
      this.tick()
    }
  }
}
