import { logRejection } from '#core/plain/log-rejection.ts'
import type { StorageAdapter } from '#core/platform/storage/contract.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import { holdFile } from '#core/platform/storage/locks.ts'
import type { DownloadRecord, LocalPlayback } from '../records.ts'
import type { Stock } from './holdings.svelte.ts'
import type { Transfers } from './transfers.ts'

/** Lends stored copies to the players, and takes away those that have to go. */
export class Copies {
  readonly #stock: Stock
  readonly #adapter: StorageAdapter
  readonly #transfers: Transfers
  /** Open playbacks by the record's key. */
  readonly #playing = new Map<string, number>()
  /** Dropped by the server while they play. */
  readonly #doomed = new Set<string>()

  constructor(stock: Stock, adapter: StorageAdapter, transfers: Transfers) {
    this.#stock = stock
    this.#adapter = adapter
    this.#transfers = transfers
  }

  async fileOf(itemId: string, key?: string): Promise<{ download: DownloadRecord; blob: Blob } | undefined> {
    const { held, store, refresh } = this.#stock
    const download = key ? held.byKey(key) : held.find(itemId)
    if (download?.state !== 'ready') return
    const blob = await store.file(download.key).catch(ignore)
    if (!blob) await refresh()
    return blob && { download, blob }
  }

  async local(itemId: string): Promise<LocalPlayback | undefined> {
    const download = this.#stock.held.findCopy(itemId)
    if (download?.state !== 'ready') return
    const { key, file, subtitles } = download
    const made: string[] = []
    const addressOf = (blob: Blob) => {
      const address = URL.createObjectURL(blob)
      made.push(address)
      return address
    }
    let open = true
    const letGo = holdFile(file)
    const release = () => {
      if (!open) return
      open = false
      for (const address of made) URL.revokeObjectURL(address)
      letGo()
      this.#released(key)
    }

    // Counted before it is read, so that no sync takes it away in between.
    this.#playing.set(key, (this.#playing.get(key) ?? 0) + 1)
    const url =
      (await this.#adapter.url?.(file).catch(ignore)) ??
      (await this.fileOf(itemId, key).then((found) => found && addressOf(found.blob)))
    if (!url) return void release()
    const subtitleUrls = new Map(
      subtitles.map(({ index, text, format }) => [
        index,
        addressOf(new Blob([text], { type: format === 'ass' ? 'text/x-ssa' : 'text/vtt' })),
      ]),
    )
    return { download, url, subtitleUrls, release }
  }

  async remove(key: string): Promise<void> {
    const { store, held } = this.#stock
    this.#doomed.delete(key)
    await this.#transfers.stopTransfer(key)
    await store.remove(key)
    held.show(key, undefined)
  }

  /** The server no longer holds them for this profile; whoever watches may watch to the end. */
  async dropRemote(profileId: string, records: readonly DownloadRecord[]): Promise<void> {
    if (records.length === 0 || !(await this.#stock.owner.isMeant(profileId))) return
    for (const { key } of records) {
      if (this.#playing.has(key)) this.#doomed.add(key)
      else await this.remove(key)
    }
  }

  #released(key: string): void {
    const left = (this.#playing.get(key) ?? 1) - 1
    if (left > 0) return void this.#playing.set(key, left)
    this.#playing.delete(key)
    const removed = this.#doomed.has(key) ? this.remove(key) : Promise.resolve()
    // Reading anew also takes away what another tab has deleted meanwhile.
    logRejection(removed.then(this.#stock.refresh))
  }
}
