/*
 * Puts together what the app needs from a plain browser: one storage location, its adapter and the
 * network monitor. Opening the adapter first opens the database, then picks the best part store
 * that works, and shares that database between the tables and the stores of other backends.
 */
import type { Platform } from '../platform.ts'
import type { PartStore, StorageAdapter, StorageLocation, StorageQuota } from '../storage/contract.ts'
import { openOfflineDb, tablesOf } from '../storage/database.ts'
import { SchemaTooNewError } from '../storage/errors.ts'
import { BROWSER_LOCATION } from '../storage/records.ts'
import { BROWSER_PART_SIZE } from '../storage/store.ts'
import { folderPicker } from './folder.ts'
import { browserNetwork } from './network.ts'
import { cacheParts, idbParts, opfsParts, partsOf, storesBlobs } from './parts.ts'

const quota: StorageQuota = {
  async estimate() {
    const { usage = 0, quota = 0 } = await navigator.storage.estimate()
    return { usage, quota }
  },
  // Asks for persistence only when it is not granted yet; a browser without these calls answers
  // false.
  persist: async () => (await navigator.storage.persisted?.()) || ((await navigator.storage.persist?.()) ?? false),
}

const location: StorageLocation = {
  id: BROWSER_LOCATION,
  kind: 'browser',
  label: '',
  removable: false,
  async free() {
    const { usage, quota: total } = await quota.estimate()
    // Usage above the quota gives 0 free bytes, not a negative number.
    return { free: Math.max(0, total - usage), total }
  },
}

async function bestParts(db: IDBDatabase): Promise<PartStore> {
  const opfs = await opfsParts().catch((error) => {
    // Newer data must stop the opening; after any other failure the next store is tried.
    if (error instanceof SchemaTooNewError) throw error
  })
  return opfs ?? ((await storesBlobs(db)) ? idbParts(db) : cacheParts())
}

async function openAdapter(onNewer?: () => void): Promise<StorageAdapter> {
  const db = await openOfflineDb(indexedDB, onNewer)
  const parts = await bestParts(db)
  return {
    location,
    backend: parts.name,
    partSize: BROWSER_PART_SIZE,
    parts,
    partsOf: (backend) => partsOf(db, backend),
    tables: tablesOf(db),
    quota,
    files: folderPicker(),
  }
}

export function browserPlatform({ client = 'web', onNewer }: { client?: string; onNewer?: () => void } = {}): Platform {
  let adapter: Promise<StorageAdapter> | undefined
  return {
    client,
    storage: async () => [location],
    // The promise itself is kept, so callers that come at the same time share one opening.
    adapter: () => (adapter ??= openAdapter(onNewer)),
    network: browserNetwork,
  }
}
