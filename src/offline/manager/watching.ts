import { hasNoAnswer } from '#core/api/errors.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { withDeadline } from '#core/plain/deadline.ts'
import { logRejection } from '#core/plain/log-rejection.ts'
import type { Fields } from '#core/platform/storage/change.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import { homeApi } from '#library/api/home.ts'
import type { DownloadRecord, OfflineSyncRequest, OfflineSyncResponse, WatchOperation } from '../records.ts'
import { readItem } from './arrivals.ts'
import type { Copies } from './copies.ts'
import type { Deletions } from './deletions.ts'
import { heardPlace, watchFields } from './fields.ts'
import type { Stock } from './holdings.svelte.ts'
import { isUnanswered } from './imports.ts'
import type { Outbox } from './outbox.ts'
import { background, backgroundApi } from './server.ts'
import { Timer } from './tools.ts'

const SYNC_DELAY_MS = 1500
const SYNC_RETRY_MS = 15_000
const MOST_PASSES = 20
/** Of a copy on this device. Whether anything else counts as watched is the server's to say. */
const WATCHED_SHARE = 0.9
/** What is on this device does not wait long for the server. */
const CATCH_UP_MS = 2000
/** How many titles somebody may be in the middle of, for the copies to follow them. */
const MOST_BEGUN = 12

export interface WatchingParts {
  stock: Stock
  outbox: Outbox
  copies: Copies
  deletions: Deletions
  /** A download has become watched. */
  onWatched(): void
}

/** How far things were watched: noted with the downloads, and exchanged with the server when it can be reached. */
export class Watching {
  readonly syncTimer = new Timer(() => this.sync())
  readonly #parts: WatchingParts

  constructor(parts: WatchingParts) {
    this.#parts = parts
  }

  played(itemId: string, positionS: number, durationS: number): void {
    const watched = (durationS > 0 && positionS / durationS >= WATCHED_SHARE) || undefined
    logRejection(this.#note(this.#parts.stock.held.findCopy(itemId), { watched, positionS }))
  }

  /** Goes on from where another device has come to since. */
  async catchUp(itemId: string): Promise<void> {
    const { stock } = this.#parts
    const record = stock.held.find(itemId)
    if (record?.state !== 'ready' || record.kind === 'track' || !stock.owner.speaksFor(record.profileId)) return
    const isUntold = async () => (await this.#untold(record.profileId)).has(itemId)
    if (await isUntold()) return
    const item = await withDeadline(() => readItem(itemId), CATCH_UP_MS).catch(ignore)
    if (!item || !stock.owner.speaksFor(record.profileId) || (await isUntold())) return
    const fields = watchFields({ position_s: 0, ...item.watch })
    // Of what is watched privately here, or came with an import, it never hears, and so says the same as before.
    if (fields.heard !== (record.heard ?? watchFields().heard)) await this.#note(record, fields)
  }

  /** Like `catchUp`, for all copies while the server can be asked: on the way nobody could. */
  async catchUpAll(): Promise<void> {
    const copies = this.#parts.stock.held.ready.filter(({ kind }) => kind !== 'track')
    const begun = copies.length > 0 && (await homeApi(backgroundApi()).latest(MOST_BEGUN).catch(ignore))
    if (!begun) return
    const places = new Map(begun.items.map(({ item, position_s }) => [item.id, position_s]))
    for (const { itemId, heard } of copies) {
      if (heardPlace(heard) !== (places.get(itemId) ?? 0)) await this.catchUp(itemId)
    }
  }

  async queue(profileId: string, operation: WatchOperation): Promise<void> {
    const { outbox, stock } = this.#parts
    const copy = stock.held.findCopy(operation.itemId)
    // This server does not know the item, and would never take the operation.
    if (copy && !stock.owner.isOfServer(copy)) return
    await outbox.add({ ...operation, profileId })
    stock.held.waiting = (await outbox.pending()).length
    this.syncTimer.set(SYNC_DELAY_MS)
  }

  async sync(): Promise<void> {
    const { stock, deletions } = this.#parts
    const profileId = stock.owner.speaker()
    if (!profileId) {
      if (viewer.isDoubted) this.syncTimer.set(SYNC_DELAY_MS)
      return
    }
    logRejection(deletions.sendDeletes())
    try {
      for (let pass = 0; pass < MOST_PASSES; pass++) if (!(await this.#pass(profileId, pass === 0))) break
    } catch (error) {
      // What the server has not taken stays for the next time. Nothing tells when one behind a proxy is back.
      if (hasNoAnswer(error)) this.syncTimer.set(SYNC_RETRY_MS)
    }
    await stock.refresh()
  }

  /** Sends what waits now. Whether the server then knows everything. */
  async drain(profileId: string): Promise<boolean> {
    const isEmpty = async () => (await this.#parts.outbox.pending(profileId)).length === 0
    if (await isEmpty()) return true
    this.syncTimer.cancel()
    await this.sync()
    return isEmpty()
  }

  /** Whether another pass may bring more. */
  async #pass(profileId: string, withInventory: boolean): Promise<boolean> {
    const { stock, outbox, copies } = this.#parts
    const { held, owner } = stock
    const askedAt = Date.now()
    const send = (request: OfflineSyncRequest): Promise<OfflineSyncResponse> =>
      owner.speaksFor(profileId) ? background().sync(request) : Promise.reject(new Error('another profile is chosen'))
    // The server would have an import removed that it has not heard of yet.
    const inventory = held.ready.filter((record) => owner.isOfServer(record) && !isUnanswered(record))
    const ids = withInventory && inventory.length > 0 ? inventory.map(({ itemId }) => itemId) : undefined
    const answer = await outbox.flush(profileId, send, ids)
    if (!answer || !owner.speaksFor(profileId)) return false

    const { results = [], removed = [] } = answer
    // What has been watched since the question is newer than its answer.
    const untold = await this.#untold(profileId)
    for (const { state } of results) {
      if (state && !untold.has(state.item_id))
        await this.#note(held.findOf(profileId, state.item_id), watchFields(state))
    }
    const dropped = removed.flatMap((itemId) => held.findOf(profileId, itemId) ?? [])
    const isOld = (record: DownloadRecord) => record.createdAt <= askedAt && !isUnanswered(record)
    await copies.dropRemote(profileId, dropped.filter(isOld))
    return results.length > 0
  }

  /** The items of which the server is still to hear something. */
  async #untold(profileId: string): Promise<Set<string>> {
    return new Set((await this.#parts.outbox.pending(profileId)).map(({ itemId }) => itemId))
  }

  async #note(record: DownloadRecord | undefined, { positionS, ...fields }: Fields): Promise<void> {
    const { stock, onWatched } = this.#parts
    if (!record) return
    await stock.change(record.key, { ...fields, ...(positionS !== undefined && { positionS }) })
    if (fields.watched && !record.watched) onWatched()
  }
}
