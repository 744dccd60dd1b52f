import { randomId } from '../../plain/random-id.ts'
import { downloadsTable, openOfflineDb } from '../storage/database.ts'
import type { Backend } from '../storage/records.ts'
import { OfflineStore } from '../storage/store.ts'
import { partsOf } from './parts.ts'

/** Tells the page that the worker listens, and the name of a lock that it holds until it dies. */
export function announceLife(): void {
  const life = randomId()
  void navigator.locks.request(life, () => {
    postMessage({ life })
    return new Promise(() => {})
  })
}

/** The page's downloads: a worker cannot be handed the store itself. */
export async function openStore(backend: Backend): Promise<OfflineStore> {
  const db = await openOfflineDb(indexedDB)
  const parts = await partsOf(db, backend)
  if (!parts) throw new Error(`the part store ${backend} is not available`)
  return new OfflineStore({
    downloads: downloadsTable(db),
    parts,
    partsOf: (other) => partsOf(db, other),
    fetch: (url, init) => fetch(url, init),
  })
}
