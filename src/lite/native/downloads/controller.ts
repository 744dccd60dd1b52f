/*
 * Keeps the records in the local store in line with the server's list of downloads. A poll adopts
 * listed items that have no record, queues those whose job is ready and drops unfinished records
 * that are no longer listed. Events of the queue come back through `#onQueue`, which keeps the
 * running progress, reports to the server and has `rows` built anew. Polls, removals and events
 * overlap wherever one of them waits, so polls are numbered and an overtaken one stops acting on
 * its list.
 */
import { logRejection } from '#core/plain/log-rejection.ts'
import type { Platform } from '#core/platform/platform.ts'
import type { Downloader } from '#core/platform/storage/contract.ts'
import { UrlGoneError } from '#core/platform/storage/errors.ts'
import type { OfflineStore } from '#core/platform/storage/store.ts'
import { DownloadQueue, type QueueEvent } from '#offline/queue.ts'
import type { DownloadProgress, DownloadRecord, OfflineDownload, OfflineJob, OfflineRule } from '#offline/records.ts'
import { createScope, createTimer } from '../../scope.ts'
import { type DownloadRow, isFinished, rowOf } from './rows.ts'
import type { DownloadsServer } from './server.ts'

const ACTIVE_POLL_MS = 3000
const IDLE_POLL_MS = 60_000

export interface DownloadsParts {
  platform: Pick<Platform, 'network'> & { downloader: Downloader }
  server: DownloadsServer
  store: OfflineStore
  root: string
  /** Empty when none is selected. */
  profile: string
}

/** Rules that could not be read might forbid the mobile network. */
const isWifiOnly = ({ seriesId }: DownloadRecord, rules: OfflineRule[] | undefined): boolean =>
  !!seriesId && (rules?.some((rule) => rule.series_id === seriesId && rule.wifi_only) ?? true)

/** Follows the downloads that the server holds for this device, and has the shell fetch their files. */
export class NativeDownloads {
  /** The profile's downloads, the oldest first. */
  rows: DownloadRow[] = []
  onChange = () => {}

  readonly #parts: DownloadsParts
  readonly #queue: DownloadQueue
  readonly #life = createScope()
  readonly #nextPoll = createTimer(this.#life)
  #records: DownloadRecord[] = []
  /** By item. */
  readonly #jobs = new Map<string, OfflineJob | undefined>()
  /** By key. */
  readonly #live = new Map<string, DownloadProgress>()
  #polls = 0
  /** For an item deleted here, the last poll whose list may still name it. */
  readonly #listedUntil = new Map<string, number>()

  constructor(parts: DownloadsParts) {
    const { network, downloader } = parts.platform
    this.#parts = parts
    this.#queue = new DownloadQueue({
      network,
      downloader,
      onEvent: (key, event) => logRejection(this.#onQueue(key, event)),
    })
    this.#life.own(() => this.#queue.close())
  }

  get signedIn(): boolean {
    return this.#parts.profile !== ''
  }

  /**
   * `refresh` has to come before the poll, which adopts every listed item that it does not find in
   * `#records`; with those still empty, stored downloads would be created a second time.
   */
  async open(): Promise<void> {
    await this.#queue.resume()
    await this.refresh()
    await this.poll()
  }

  close(): void {
    this.#life.end()
  }

  async refresh(): Promise<void> {
    const { store, profile } = this.#parts
    // Without a selected profile the records of all profiles are shown. Equal creation times fall
    // back to the key, so that the order stays the same from one refresh to the next.
    this.#records = (await store.list())
      .filter(({ profileId }) => !profile || profileId === profile)
      .sort((a, b) => a.createdAt - b.createdAt || a.key.localeCompare(b.key))
    this.#show()
  }

  async poll(): Promise<void> {
    // A direct call takes the place of the scheduled poll. With no profile selected nothing is
    // asked and no further poll is set.
    this.#nextPoll.clear()
    if (!this.signedIn || !this.#life.live()) return
    const turn = ++this.#polls
    try {
      const listed = await this.#parts.server.downloads()
      if (listed) await this.#follow(listed, turn)
      await this.refresh()
    } finally {
      // Runs after a failed request as well, so polling goes on; an overtaken poll leaves the
      // timer to the newer one. `every` is true of no rows, so an empty list also waits the full
      // minute.
      if (this.#isLatest(turn)) this.#pollIn(this.rows.every(isFinished) ? IDLE_POLL_MS : ACTIVE_POLL_MS)
    }
  }

  async remove(key: string): Promise<void> {
    const { store, server } = this.#parts
    const itemId = this.#records.find((record) => record.key === key)?.itemId
    if (!itemId) return
    // No turn exceeds infinity, so every poll passes over the item while the removal runs. Then
    // the number of the current poll takes its place: at 4, the list of poll 4 may date from
    // before the removal and is ignored for this item, while poll 5 counts again.
    this.#listedUntil.set(itemId, Number.POSITIVE_INFINITY)
    try {
      this.#queue.remove(key, 'user')
      await store.remove(key)
      await server.remove(itemId)
    } finally {
      this.#listedUntil.set(itemId, this.#polls)
    }
    await this.refresh()
  }

  #show(): void {
    this.rows = this.#records.map((record) => rowOf(record, this.#jobs.get(record.itemId), this.#live.get(record.key)))
    this.onChange()
  }

  #pollIn(ms: number): void {
    this.#nextPoll.set(ms, () => logRejection(this.poll()))
  }

  /** The list of an overtaken poll lacks what the newer one has brought, which would be deleted for that. */
  #isLatest(turn: number): boolean {
    return turn === this.#polls && this.#life.live()
  }

  async #follow(listed: OfflineDownload[], turn: number): Promise<void> {
    const { store, server } = this.#parts
    // Turns start at 1, so an item that was never deleted here is wanted in each of them.
    const isWanted = (itemId: string) => turn > (this.#listedUntil.get(itemId) ?? 0)
    for (const download of listed) {
      // Adopting waits for the server and the store, so a newer poll may have begun since the last
      // round.
      if (!this.#isLatest(turn)) return
      this.#jobs.set(download.item_id, download.job)
      if (isWanted(download.item_id) && !this.#has(download.item_id)) await this.#adopt(download)
    }

    const jobs = new Map(listed.map(({ item_id, job }) => [item_id, job]))
    // A function and not a list, because records may change while the rules are fetched: each call
    // filters the current ones.
    const unfinished = () => this.#records.filter(({ state, itemId }) => state !== 'ready' && isWanted(itemId))
    const needsRules = unfinished().some(({ seriesId, itemId }) => seriesId && jobs.get(itemId)?.state === 'ready')
    const rules = needsRules ? await server.rules() : []
    if (!this.#isLatest(turn)) return

    for (const record of unfinished()) this.#enqueue(record, jobs.get(record.itemId), rules)
    // A ready file stays on the device when the server forgets it; a failed record goes like the
    // other unfinished ones.
    for (const { key } of unfinished().filter(({ itemId }) => !jobs.has(itemId))) {
      this.#queue.remove(key)
      await store.remove(key)
    }
  }

  #has(itemId: string): boolean {
    return this.#records.some((record) => record.itemId === itemId)
  }

  async #adopt({ item_id: itemId, job }: OfflineDownload): Promise<void> {
    const { store, server, profile } = this.#parts
    const item = await server.item(itemId)
    if (!item || this.#has(itemId)) return
    const record = await store.create({
      itemId,
      profileId: profile,
      title: item.name,
      kind: item.kind,
      preset: job?.spec.preset ?? 'phone',
      durationS: item.runtime_s ?? 0,
      seriesId: item.series_id,
    })
    // A `refresh` during the write may have read the new record from the store already; pushing it
    // again would show the download twice.
    if (!this.#has(itemId)) this.#records.push(record)
  }

  #enqueue(record: DownloadRecord, job: OfflineJob | undefined, rules: OfflineRule[] | undefined): void {
    // Each poll comes by here for every wanted unfinished record. Without the last two conditions
    // it would restart a failed transfer and one that the user paused.
    if (job?.state !== 'ready' || !job.file_url || record.state === 'failed' || record.reason === 'user') return
    this.#queue.add({
      key: record.key,
      url: `${this.#parts.root}/${job.file_url.replace(/^\//, '')}`,
      sha256: job.sha256,
      requestedAt: record.createdAt,
      wifiOnly: isWifiOnly(record, rules),
    })
  }

  async #onQueue(key: string, event: QueueEvent): Promise<void> {
    if (event.kind === 'held') return
    if (event.kind === 'started') {
      const record = this.#records.find((each) => each.key === key)
      if (record) await this.#parts.server.report(record.itemId, 'downloading', record.bytesDone)
    } else if (event.kind === 'progress') {
      this.#live.set(key, event.progress)
      this.#show()
    } else {
      // Has to go before the refresh: `rowOf` prefers running progress to a paused record, which
      // would go on showing as downloading.
      this.#live.delete(key)
      if (event.kind === 'done') await this.#conclude(event.outcome)
      else {
        // An address that is gone is not logged, since the poll in three seconds reads the list,
        // and with it the file's address, again.
        if (!(event.error instanceof UrlGoneError)) console.error('offline download', event.error)
        this.#pollIn(ACTIVE_POLL_MS)
      }
      await this.refresh()
    }
  }

  async #conclude(outcome: DownloadRecord): Promise<void> {
    const { key, itemId, state, reason, bytesDone } = outcome
    const { report } = this.#parts.server
    // At once: a poll that saw the old record would queue the finished file again.
    this.#records = this.#records.map((record) => (record.key === key ? outcome : record))
    // Before the report, so that the row does not wait for the server's answer.
    this.#show()
    if (state === 'ready') await report(itemId, 'ready', bytesDone)
    else if (state === 'failed') await report(itemId, 'failed', 0)
    else if (reason !== 'user') await report(itemId, 'paused', bytesDone)
  }
}
