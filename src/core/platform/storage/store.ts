import { feedBlob } from './bytes.ts'
import { type Change, changeDownload, type Fields, withFields } from './change.ts'
import type { Downloader, PartStore, StorageAdapter, StorageQuota, Table } from './contract.ts'
import { EvictedError, ignore } from './errors.ts'
import { lockedKeys, unlessLocked, unlessPlayed } from './locks.ts'
import {
  BROWSER_LOCATION,
  type DownloadRecord,
  downloadKey,
  isPausedByUser,
  nextFileName,
  withDownloadDefaults,
} from './records.ts'
import { Sha256 } from './sha256.ts'
import { type FetchFile, Transfer, type TransferOptions } from './transfer.ts'
import { type StorageUsage, usageTotals } from './usage.ts'

export const BROWSER_PART_SIZE = 16_777_216

export interface StoreOptions {
  downloads: Table<DownloadRecord>
  parts: PartStore
  partsOf?: StorageAdapter['partsOf']
  quota?: StorageQuota
  /** Needed for transfers only. */
  fetch?: FetchFile
  serverId?: () => string
  location?: string
  now?: () => number
  partSize?: number
}

export type NewDownload = Pick<DownloadRecord, 'profileId' | 'itemId'> & Fields

/** Where a copy that was replaced while it plays waits for its end. */
const replacedKey = (file: string) => `${file}#replaced`

const NO_SPACE = { state: 'paused', reason: 'no_space' } as const

/** The records of the downloads together with their bytes. */
export class OfflineStore {
  readonly #options: StoreOptions
  readonly #now: () => number
  readonly #partSize: number
  /** Paused on a disk so full that not even this could be written. */
  readonly #unsaved = new Set<string>()

  constructor(options: StoreOptions) {
    this.#options = options
    this.#now = options.now ?? (() => Date.now())
    this.#partSize = options.partSize ?? BROWSER_PART_SIZE
  }

  /** Also ends the deletions that had to wait for a player, or were cut short. */
  async list(): Promise<DownloadRecord[]> {
    const records = await this.#options.downloads.all()
    for (const record of records) if (record.deleted) await this.#takeAway(record).catch(ignore)
    return records.filter(({ deleted }) => !deleted).map((record) => this.#shown(record))
  }

  async get(key: string): Promise<DownloadRecord | undefined> {
    const record = await this.#options.downloads.get(key)
    return record && !record.deleted ? this.#shown(record) : undefined
  }

  /** Also finds what was deleted and only waits for its player to end. */
  async occupant(key: string): Promise<DownloadRecord | undefined> {
    const record = await this.#options.downloads.get(key)
    return record && withDownloadDefaults(record)
  }

  /** Gives the server's id to the records made before it was known. */
  adoptServer(serverId: string): Promise<number> {
    return this.#adopt('serverId', serverId)
  }

  /** Gives a profile what was imported before there was one. */
  adoptProfile(profileId: string): Promise<number> {
    return this.#adopt('profileId', profileId)
  }

  /** The key changes with its owner; the bytes stay where they are. */
  async #adopt(owner: 'serverId' | 'profileId', id: string): Promise<number> {
    const records = id ? await this.list() : []
    const orphans = records.filter((record) => !record[owner])
    if (orphans.length === 0) return 0
    const locked = await lockedKeys()
    let count = 0
    for (const orphan of orphans) {
      const { profileId, itemId, serverId } = withFields(orphan, { [owner]: id })
      const key = downloadKey(profileId, itemId, serverId)
      if (locked.has(orphan.key) || (key !== orphan.key && records.some((other) => other.key === key))) continue
      if (await this.update(orphan.key, { key, [owner]: id })) count++
    }
    return count
  }

  /** Writes a whole record over whatever is there; a change of one goes through `update`. */
  async save(record: DownloadRecord): Promise<DownloadRecord> {
    const saved = { ...record, updatedAt: this.#now() }
    await this.#options.downloads.put(saved)
    this.#unsaved.delete(saved.key)
    return saved
  }

  /** Changes some fields of a record; nothing when it is gone. */
  async update(key: string, change: Change): Promise<DownloadRecord | undefined> {
    let fields: Fields | undefined
    const noted: Change = (stored) => {
      if (!stored.deleted) fields = typeof change === 'function' ? change(this.#shown(stored)) : change
      return fields
    }
    const record = await changeDownload(this.#options.downloads, key, noted, this.#now)
    if (fields?.state) this.#unsaved.delete(key)
    return record && !record.deleted ? this.#shown(record) : undefined
  }

  /** Shows a download as paused for lack of space, until its record can be given another state. */
  noteNoSpace(key: string): undefined {
    this.#unsaved.add(key)
  }

  /**
   * A record that somebody else made meanwhile stays, and is the answer. So does one that was to go, if it is whole and
   * of the quality that is asked for; any other leaves, which it may do only after its player.
   */
  async create(fields: NewDownload): Promise<DownloadRecord> {
    const named = this.draft(fields)
    const isWanted = ({ state, preset }: DownloadRecord) => state === 'ready' && preset === named.preset
    const before = await this.occupant(named.key)
    const leaving = before?.deleted && !isWanted(before) ? before : undefined
    if (leaving) await this.retire(leaving)
    const draft = { ...named, file: await this.freeFile(named.key, leaving?.file) }
    const record = await this.#options.downloads.update(draft.key, (stored) => {
      if (!stored?.deleted) return stored ? undefined : draft
      return isWanted(stored) ? withFields(stored, { deleted: undefined, told: undefined }) : draft
    })
    return this.#shown(record ?? draft)
  }

  /**
   * A name for the file of a new copy: not that of the one it replaces, nor of one that still plays or is written.
   * Chromium keeps a part that was open when it cleared the site's data, and its name, until the page goes.
   */
  async freeFile(key: string, replaced?: string): Promise<string> {
    const isTaken = async (file: string) =>
      (await this.occupant(replacedKey(file))) || (await this.#options.parts.isHeld?.(file))
    let file = replaced === undefined ? key : nextFileName(key, replaced)
    while (await isTaken(file)) file = nextFileName(key, file)
    return file
  }

  draft(fields: NewDownload): DownloadRecord {
    const { profileId, itemId, serverId = this.#options.serverId?.() ?? '' } = fields
    const key = downloadKey(profileId, itemId, serverId)
    const now = this.#now()
    const defaults: DownloadRecord = {
      key,
      profileId,
      itemId,
      serverId,
      file: key,
      location: this.#options.location ?? BROWSER_LOCATION,
      state: 'waiting',
      registered: true,
      createdAt: now,
      updatedAt: now,
      size: 0,
      sha256: '',
      contentType: 'video/mp4',
      durationS: 0,
      subtitles: [],
      markers: [],
      backend: this.#options.parts.name,
      partSize: this.#partSize,
      parts: 0,
      bytesDone: 0,
    }
    return withFields(defaults, fields)
  }

  /** Out of sight of every tab at once; what one of them plays is taken away after that. */
  async remove(key: string): Promise<void> {
    const { downloads, parts } = this.#options
    // A disk so full that it takes no mark must not prevent it.
    const record = await changeDownload(downloads, key, { deleted: true }, this.#now).catch(() => this.get(key))
    await (record ? this.#takeAway(record) : parts.remove(key))
    this.#unsaved.delete(key)
  }

  /** Takes away the file of a copy that has been replaced. One that plays keeps a mark, which outlives the page. */
  async retire(record: DownloadRecord): Promise<void> {
    const { key } = await this.save({ ...record, key: replacedKey(record.file), deleted: true })
    await this.remove(key)
  }

  async #takeAway(record: DownloadRecord): Promise<void> {
    const { downloads } = this.#options
    const { key, file, deleted } = withDownloadDefaults(record)
    const take = async () => {
      // Asked for again, it stays; but nothing may bring back a file that is half gone.
      const going = await changeDownload(downloads, key, (stored) => stored.deleted && { state: 'paused' }).catch(
        ignore,
      )
      if (deleted && going && !going.deleted) return
      await this.removeParts(record)
      await downloads.delete(key)
    }
    await (deleted ? unlessPlayed(file, take) : take())
  }

  /** Who has just listed the records passes them: with their posters they are dear to read. */
  async usage(records?: readonly DownloadRecord[]): Promise<StorageUsage> {
    const estimate = await this.#options.quota?.estimate().catch(ignore)
    return { ...usageTotals(records ?? (await this.list())), usage: 0, quota: 0, ...estimate }
  }

  /** Nothing when the quota is not known. */
  async free(): Promise<number | undefined> {
    const { quota, usage, pending } = await this.usage()
    return quota > 0 ? Math.max(0, quota - usage - pending) : undefined
  }

  async persist(): Promise<boolean> {
    return (await this.#options.quota?.persist().catch(ignore)) ?? false
  }

  /** Fetches what the record still lacks, and answers it as it ended. Throws `UrlGoneError`. */
  async fetchFile(record: DownloadRecord, url: string, options: TransferOptions = {}): Promise<DownloadRecord> {
    const { fetch, parts } = this.#options
    if (!fetch) throw new Error('this store cannot fetch')
    return new Transfer({ store: this, fetch, parts, partSize: this.#partSize }, record, options).run(url)
  }

  /** The record as it would be before its first byte; nothing is written. */
  restart(record: DownloadRecord): DownloadRecord {
    return withFields(record, this.#empty())
  }

  /**
   * Throws away what is stored of a download, unless it was deleted or made anew since `record` was read. The record is
   * emptied first: it must never count parts that are gone.
   */
  async discard(record: DownloadRecord, fields: Fields = {}): Promise<DownloadRecord | undefined> {
    let isSame = false
    const emptied = await this.update(record.key, ({ createdAt }) => {
      isSame = createdAt === record.createdAt
      return isSame ? { ...this.#empty(), ...fields } : undefined
    })
    if (!isSame) return
    await this.removeParts(record)
    return emptied
  }

  async rehash({ file, parts }: DownloadRecord): Promise<Sha256> {
    const hasher = new Sha256()
    for (let index = 0; index < parts; index++) {
      const part = await this.#options.parts.read(file, index)
      if (part) await feedBlob(hasher, part)
    }
    return hasher
  }

  /** The whole file of a ready download, made of its parts without copying them. */
  async file(key: string): Promise<Blob> {
    const record = await this.get(key)
    if (record?.state !== 'ready') throw new EvictedError(key)
    const parts = await this.storedParts(record)
    if (parts) return new Blob(parts, { type: record.contentType })
    await this.discard(record, { state: 'failed', reason: 'evicted' })
    throw new EvictedError(key)
  }

  /** Handles of the parts, which are not read; nothing when they do not add up to what the record counts. */
  async storedParts({ backend, file, parts, bytesDone }: DownloadRecord): Promise<Blob[] | undefined> {
    const store = await this.#partsOf(backend)
    if (!store) throw new Error(`the part store ${backend} is not available`)
    const found: Blob[] = []
    for (let index = 0; index < parts; index++) {
      const part = await store.read(file, index)
      if (!part) return
      found.push(part)
    }
    return found.reduce((sum, { size }) => sum + size, 0) === bytesDone ? found : undefined
  }

  async removeParts({ backend, file }: DownloadRecord): Promise<void> {
    await (await this.#partsOf(backend).catch(ignore))?.remove(file)
  }

  async #partsOf(backend: DownloadRecord['backend']): Promise<PartStore | undefined> {
    const { parts, partsOf } = this.#options
    return backend === parts.name ? parts : partsOf?.(backend)
  }

  #empty(): Fields {
    return {
      backend: this.#options.parts.name,
      partSize: this.#partSize,
      parts: 0,
      bytesDone: 0,
      hash: undefined,
      told: undefined,
    }
  }

  #shown(record: DownloadRecord): DownloadRecord {
    return {
      ...withDownloadDefaults(record),
      ...(record.state !== 'ready' && this.#unsaved.has(record.key) && NO_SPACE),
    }
  }
}

/** Transfers in the page, for a platform without a downloader of its own. */
export const storeDownloader = (store: OfflineStore): Downloader => ({
  async run({ key, url }, signal, onProgress) {
    const read = async () => {
      const record = await store.get(key)
      if (!record) throw new Error(`download ${key} has no record`)
      return record
    }
    const outcome = await unlessLocked(key, async () => {
      const record = await read()
      // Another tab may have paused it while the job waited here.
      return isPausedByUser(record) ? record : store.fetchFile(record, url, { signal, onProgress })
    })
    return outcome ?? read()
  },
})
