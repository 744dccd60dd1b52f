import { shellLink } from '#core/platform/native-shell.ts'
import type { Change } from '#core/platform/storage/change.ts'
import type { OfflineStore } from '#core/platform/storage/store.ts'
import type { StorageUsage } from '#core/platform/storage/usage.ts'
import type { DownloadProgress, DownloadRecord } from '../records.ts'
import { inOrder } from './order.ts'
import { Owner } from './owner.svelte.ts'

/** Each read brings a new copy of the picture, which the screens would decode again at every poll. */
const keepPoster = (record: DownloadRecord, shown: DownloadRecord | undefined): DownloadRecord =>
  shown?.poster && shown.createdAt === record.createdAt ? { ...record, poster: shown.poster } : record

/** What is stored on this device, as the screens see it. */
export class Holdings {
  readonly owner = new Owner()
  /** Of every profile. */
  all = $state.raw<readonly DownloadRecord[]>([])
  /** The transfers that run in this page, by the record's key. */
  live = $state.raw<Readonly<Record<string, DownloadProgress>>>({})
  usage = $state.raw<StorageUsage>({ stored: 0, pending: 0, usage: 0, quota: 0 })
  /** Operations in the outbox, of every profile. */
  waiting = $state(0)

  readonly items = $derived.by(() => {
    const { profileId } = this.owner
    return inOrder(this.all.filter((record) => record.profileId === profileId))
  })
  readonly ready = $derived(this.items.filter(({ state }) => state === 'ready'))

  find(itemId: string): DownloadRecord | undefined {
    const { profileId } = this.owner
    // A shell without a server has no profiles, and plays what it imported.
    return profileId || shellLink.alone ? this.findOf(profileId, itemId) : undefined
  }

  findOf(profileId: string, itemId: string): DownloadRecord | undefined {
    return this.all.find(
      (record) => record.itemId === itemId && record.profileId === profileId && this.owner.isOfServer(record),
    )
  }

  /** To play it, an import from another server will do where this one has none of that item. */
  findCopy(itemId: string): DownloadRecord | undefined {
    return this.find(itemId) ?? this.ready.find((record) => record.itemId === itemId)
  }

  byKey(key: string): DownloadRecord | undefined {
    return this.all.find((record) => record.key === key)
  }

  showAll(records: readonly DownloadRecord[]): void {
    const shown = new Map(this.all.map((record) => [record.key, record]))
    this.all = records.map((record) => keepPoster(record, shown.get(record.key)))
  }

  /** Shows a record as it is stored now; without one, that it is gone. */
  show(key: string, record: DownloadRecord | undefined): void {
    const others = this.all.filter((each) => each.key !== key)
    this.all = record ? [...others, keepPoster(record, this.byKey(key))] : others
  }

  setLive(key: string, progress: DownloadProgress | undefined): void {
    const { [key]: _, ...others } = this.live
    this.live = progress ? { ...others, [key]: progress } : others
  }
}

/** The holdings with their open store: what every part of the manager works on. */
export interface Stock {
  held: Holdings
  owner: Owner
  store: OfflineStore
  /** Changes some fields of a record and shows the result; nothing when it is gone. */
  change(key: string, change: Change): Promise<DownloadRecord | undefined>
  /** Reads everything anew; it never fails. */
  refresh(): Promise<void>
}
