import { withDeadline } from '../../plain/deadline.ts'
import { isForeignTo } from '../../plain/foreign-answer.ts'
import { fileFacts, isOfAnotherFile, rangeHeaders, rangeStart } from './answer.ts'
import { type Bytes, type ChunkReader, feed, readChunks, takeBytes } from './bytes.ts'
import { type Change, type Fields, fromTransfer, mayBegin, withFields } from './change.ts'
import type { DownloadProgress, PartStore, PartWriter } from './contract.ts'
import { ignore, isNoSpace, UrlGoneError } from './errors.ts'
import { type DownloadReason, type DownloadRecord, isPausedByUser } from './records.ts'
import { type HashState, Sha256 } from './sha256.ts'

const ANSWER_MS = 10_000
const CHUNK_MS = 15_000

export type FetchFile = (url: string, init: RequestInit) => Promise<Response>

export interface TransferOptions {
  signal?: AbortSignal
  onProgress?: (progress: DownloadProgress) => void
}

/** What a transfer uses of the store. */
interface Means {
  store: {
    get(key: string): Promise<DownloadRecord | undefined>
    update(key: string, change: Change): Promise<DownloadRecord | undefined>
    discard(record: DownloadRecord, fields?: Fields): Promise<DownloadRecord | undefined>
    noteNoSpace(key: string): undefined
    storedParts(record: DownloadRecord): Promise<Blob[] | undefined>
    rehash(record: DownloadRecord): Promise<Sha256>
  }
  fetch: FetchFile
  parts: PartStore
  partSize: number
}

export const abortReason = (signal: AbortSignal): DownloadReason => (signal.reason === 'network' ? 'network' : 'user')

const paused = (reason: DownloadReason): Fields => ({ state: 'paused', reason })

/**
 * For a store that takes only whole parts. Not `Response.blob()`: Chromium puts that into a file of its own first, and
 * refuses it on a disk with less than some gigabytes free.
 */
function gatherPart(parts: PartStore, file: string, index: number): PartWriter {
  const chunks: Bytes[] = []
  return {
    add: async (chunk) => void chunks.push(chunk.slice()),
    end: () => parts.write(file, index, new Blob(chunks.splice(0))),
    abort: async () => {},
  }
}

/** The download is ready, or the user has paused or deleted it: there is nothing more to write. */
class Settled extends Error {}

/** One run of fetching a file into parts. It goes on where the last one stopped, and ends in a true state. */
export class Transfer {
  readonly #means: Means
  readonly #options: TransferOptions
  #record: DownloadRecord

  constructor(means: Means, record: DownloadRecord, options: TransferOptions) {
    this.#means = means
    this.#record = record
    this.#options = options
  }

  async run(url: string): Promise<DownloadRecord> {
    const { signal } = this.#options
    try {
      await this.#begin()
      const { size, bytesDone } = this.#record
      if (size > 0 && bytesDone >= size) await this.#finish(await this.#hasher())
      else await this.#fetch(url)
    } catch (error) {
      if (error instanceof UrlGoneError) throw error
      if (!(error instanceof Settled)) {
        // By the signal, not by the error: an abort rejects with whatever its reason is.
        await this.#pause(isNoSpace(error) ? 'no_space' : signal?.aborted ? abortReason(signal) : 'network')
      }
    }
    return this.#record
  }

  async #begin(): Promise<void> {
    const { store, parts, partSize } = this.#means
    const meant = isPausedByUser(this.#record)
    const may = (stored: DownloadRecord) => mayBegin(stored) || (meant && isPausedByUser(stored))
    this.#take(
      await store.update(this.#record.key, (stored) =>
        may(stored) ? { state: 'downloading', reason: undefined } : undefined,
      ),
    )
    const record = this.#record
    const fits = record.backend === parts.name && record.partSize === partSize
    if (!fits || !(await store.storedParts(record))) this.#take(await store.discard(record))
    await parts.tidy?.(record.file)
  }

  async #fetch(url: string): Promise<void> {
    const { store, fetch } = this.#means
    const headers = rangeHeaders(this.#record)
    const answer = await withDeadline(
      (signal) => fetch(url, { headers, signal, redirect: 'manual', cache: 'no-store' }),
      ANSWER_MS,
      this.#options.signal,
    )
    const reader = answer.body && readChunks(answer.body)
    try {
      if (isForeignTo(url, answer)) return await this.#pause('network')
      if (answer.status === 403 || answer.status === 410) throw new UrlGoneError(answer.status)
      const { bytesDone } = this.#record
      const start = rangeStart(answer)
      const misplaced =
        answer.status === 416 || (start !== 0 && start !== bytesDone) || isOfAnotherFile(answer, this.#record)
      if (misplaced && bytesDone > 0) this.#take(await store.discard(this.#record))
      if (misplaced || !answer.ok || !reader) return await this.#pause('network')

      if (start !== bytesDone) this.#take(await store.discard(this.#record))
      await this.#save(fileFacts(answer, this.#record))
      const hasher = await this.#hasher()
      await this.#stream(reader, hasher)
      if (this.#record.bytesDone < this.#record.size) await this.#pause('network')
      else await this.#finish(hasher)
    } finally {
      reader?.cancel()
      await this.#sweep().catch(ignore)
    }
  }

  /** Hashes chunks while the disk takes them, and closes a full part while the next one arrives. */
  async #stream(reader: ChunkReader, hasher: Sha256): Promise<void> {
    const { signal, onProgress } = this.#options
    const { parts, partSize } = this.#means
    const { file } = this.#record
    let index = this.#record.parts
    let part: PartWriter | undefined
    let filled = 0
    let closing = Promise.resolve()

    const handOver = async (full: PartWriter) => {
      await closing
      closing = this.#store(full, filled, hasher.savable ? hasher.save() : undefined)
      // Ends the wait for the next chunk; the failure itself is thrown where this is awaited.
      closing.catch(reader.cancel)
      part = undefined
      filled = 0
      index++
    }

    try {
      for (;;) {
        const chunk = await withDeadline(reader.next, CHUNK_MS, signal)
        if (!chunk) break
        for (const arrived = [chunk]; arrived.length > 0; ) {
          part ??= (await parts.open?.(file, index)) ?? gatherPart(parts, file, index)
          for (const piece of takeBytes(arrived, partSize - filled)) {
            await Promise.all([part.add(piece), feed(hasher, piece)])
            filled += piece.length
          }
          if (filled === partSize) await handOver(part)
        }
        onProgress?.({ bytes: hasher.length, stored: this.#record.bytesDone, size: this.#record.size })
      }
      if (part) await handOver(part)
    } finally {
      await part?.abort()
      await closing
    }
  }

  async #store(part: PartWriter, size: number, hash: HashState | undefined): Promise<void> {
    await part.end()
    const { parts, bytesDone } = this.#record
    await this.#save({ parts: parts + 1, bytesDone: bytesDone + size, hash })
  }

  /** Whoever deleted the download meanwhile could not take the part that was on its way. */
  async #sweep(): Promise<void> {
    const { store, parts } = this.#means
    const { key, file } = this.#record
    const stored = await store.get(key)
    if (stored?.file !== file || stored.parts === 0) await parts.remove(file)
  }

  async #hasher(): Promise<Sha256> {
    const { hash, bytesDone } = this.#record
    return hash?.length === bytesDone ? new Sha256(hash) : this.#means.store.rehash(this.#record)
  }

  async #finish(hasher: Sha256): Promise<void> {
    const digest = hasher.hex()
    const { sha256, bytesDone } = this.#record
    if (sha256 && sha256 !== digest) {
      return this.#take(await this.#means.store.discard(this.#record, { state: 'failed', reason: 'integrity' }))
    }
    await this.#save({ state: 'ready', reason: undefined, sha256: digest, size: bytesDone, hash: undefined })
  }

  async #pause(reason: DownloadReason): Promise<void> {
    const { key } = this.#record
    const { store } = this.#means
    const saving = store.update(key, (stored) =>
      stored.state === 'failed' ? undefined : this.#allowed(stored, paused(reason)),
    )
    const saved = await (reason === 'no_space' ? saving.catch(() => store.noteNoSpace(key)) : saving)
    this.#record = saved ?? withFields(this.#record, paused(reason))
  }

  async #save(fields: Fields): Promise<void> {
    let allowed: Fields | undefined
    const saved = await this.#means.store.update(this.#record.key, (stored) => {
      allowed = this.#allowed(stored, fields)
      return allowed
    })
    this.#take(allowed && saved)
  }

  /** Nothing on a record that was emptied since this transfer last saw it. */
  #allowed(stored: DownloadRecord, fields: Fields): Fields | undefined {
    return stored.parts === this.#record.parts ? fromTransfer(this.#record, stored, fields) : undefined
  }

  /** Goes on from what is stored now, unless that ends the transfer. */
  #take(stored: DownloadRecord | undefined): void {
    this.#record = stored ?? withFields(this.#record, paused('user'))
    if (this.#record.state === 'ready' || isPausedByUser(this.#record)) throw new Settled()
  }
}
