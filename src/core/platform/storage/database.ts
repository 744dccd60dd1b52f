/*
 * Opens the IndexedDB database for offline downloads, upgrades it step by step and presents its
 * stores as tables. A caller awaits `openOfflineDb` and passes the connection to `tablesOf`. Each
 * table call then asks `living` for a usable connection, which may open a successor, and runs one
 * transaction on it. Reads settle with their request, writes only when their transaction has
 * completed.
 */
import type { Table, Tables } from './contract.ts'
import { isNamed, SchemaTooNewError } from './errors.ts'
import { type DownloadRecord, type OutboxOp, withDownloadDefaults } from './records.ts'

const NAME = 'orvan-offline'
const VERSION = 2

/**
 * `run` is not awaited: whatever it starts must be requests on the upgrade transaction, which
 * stays open until they are done.
 */
export interface Migration {
  to: number
  run(db: IDBDatabase, upgrade: IDBTransaction): void
}

export const offlineMigrations: Migration[] = [
  {
    to: 1,
    run(db) {
      const stores = { downloads: { keyPath: 'key' }, outbox: { keyPath: 'id' }, parts: {} }
      // `parts` has no key path, so its keys must be given with each write.
      for (const [name, options] of Object.entries(stores)) {
        if (!db.objectStoreNames.contains(name)) db.createObjectStore(name, options)
      }
    },
  },
  {
    to: 2,
    run(_, upgrade) {
      // The cursor goes on after `run` has returned. Past the last record its result is null, so
      // both calls are skipped and the walk ends.
      const walk = upgrade.objectStore('downloads').openCursor()
      walk.onsuccess = () => {
        walk.result?.update(withDownloadDefaults(walk.result.value))
        walk.result?.continue()
      }
    },
  },
]

/**
 * With steps to 1 and 2 and support for 2, a new database (found 0) gets both, one at 1 gets only
 * the second, one at 2 gets none, and one at 3 throws. The filter makes a new array, so sorting
 * leaves the shared list alone.
 */
export function migrationSteps(steps: Migration[], found: number, supported: number, store: string): Migration[] {
  if (found > supported) throw new SchemaTooNewError(store, found, supported)
  return steps.filter(({ to }) => to > found && to <= supported).sort((a, b) => a.to - b.to)
}

/**
 * The way to a new connection, for those that the browser has closed by itself, as it does on a full disk, and for those
 * that made way when somebody deleted the database.
 */
const reopeners = new WeakMap<IDBDatabase, () => Promise<IDBDatabase>>()

/**
 * Callers that come at the same time share one attempt. A success is kept as the successor of
 * `db`; a failure is forgotten, so that the next call tries again.
 */
function reopenLater(db: IDBDatabase, open: () => Promise<IDBDatabase>): void {
  let next: Promise<IDBDatabase> | undefined
  const forget = (error: unknown) => {
    next = undefined
    throw error
  }
  reopeners.set(db, () => (next ??= open().catch(forget)))
}

/**
 * Repeats because the successor may have been closed too. A connection without an entry is
 * returned as it is.
 */
async function living(db: IDBDatabase): Promise<IDBDatabase> {
  const reopen = reopeners.get(db)
  return reopen ? living(await reopen()) : db
}

/** `onNewer` is called when another page upgrades the database past `version`; the connection is closed by then. */
export function openOfflineDb(
  factory: IDBFactory,
  onNewer?: () => void,
  steps = offlineMigrations,
  version = VERSION,
): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = factory.open(NAME, version)
    let blocked = false
    request.onupgradeneeded = ({ oldVersion }) => {
      const upgrade = request.transaction
      try {
        if (!upgrade) throw new Error('indexeddb upgrade without a transaction')
        for (const step of migrationSteps(steps, oldVersion, version, 'indexeddb')) step.run(request.result, upgrade)
      } catch (error) {
        // Rejected before the abort, whose own error reaches `onerror` later and can no longer
        // replace this one.
        reject(error)
        upgrade?.abort()
      }
    }
    request.onsuccess = () => {
      const db = request.result
      // Nobody waits for it any more, and it would block the next page in turn.
      if (blocked) return db.close()
      // Only registers the way back; the database is opened again when a table is next used.
      const reopen = () => reopenLater(db, () => openOfflineDb(factory, onNewer, steps, version))
      db.onclose = reopen
      db.onversionchange = ({ newVersion }) => {
        // An upgrade or deletion elsewhere waits until this connection is closed. A null version
        // means deletion, after which a new connection may be opened.
        db.close()
        if (newVersion === null) reopen()
        else if (newVersion > version) onNewer?.()
      }
      resolve(db)
    }
    request.onerror = () => {
      const error = request.error ?? new Error('indexeddb open failed')
      // The stored version is higher than the one asked for; the error does not carry it, hence
      // `undefined`.
      reject(isNamed(error, 'VersionError') ? new SchemaTooNewError('indexeddb', undefined, version) : error)
    }
    request.onblocked = () => {
      // The request stays pending and can still succeed after this rejection, so `onsuccess` has
      // to know.
      blocked = true
      reject(new Error('indexeddb open blocked'))
    }
  })
}

export const requestResult = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error ?? new Error('indexeddb request failed'))
  })

export const transactionDone = (transaction: IDBTransaction): Promise<void> =>
  new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    // While the error of a request bubbles, the transaction does not have it yet; it may say that the disk is full.
    transaction.onerror = ({ target }) =>
      reject(transaction.error ?? (target as IDBRequest).error ?? new Error('indexeddb transaction failed'))
    transaction.onabort = () => reject(transaction.error ?? new DOMException('aborted', 'AbortError'))
  })

export const readFrom = async <T>(db: IDBDatabase, name: string, ask: (store: IDBObjectStore) => IDBRequest<T>) =>
  requestResult(ask((await living(db)).transaction(name, 'readonly').objectStore(name)))

/**
 * `write` must make its first request before it returns, since a transaction without requests
 * completes by itself. A finished request alone is not enough: the transaction may still abort.
 */
export async function writeTo(db: IDBDatabase, name: string, write: (store: IDBObjectStore) => void): Promise<void> {
  const transaction = (await living(db)).transaction(name, 'readwrite')
  write(transaction.objectStore(name))
  await transactionDone(transaction)
}

export const idbTable = <T>(db: IDBDatabase, name: string): Table<T> => ({
  get: (key) => readFrom(db, name, (store) => store.get(key)),
  all: () => readFrom(db, name, (store) => store.getAll()),
  put: (record) => writeTo(db, name, (store) => store.put(record)),
  delete: (key) => writeTo(db, name, (store) => store.delete(key)),
  // When `change` answers nothing, the result is the record as it stands, or `undefined` if there
  // is none. It is returned only after the transaction has completed.
  async update(key, change) {
    let result: T | undefined
    await writeTo(db, name, (store) => {
      const read = store.get(key)
      // Not a promise: old engines end the transaction before a promise's callback runs.
      read.onsuccess = () => {
        const changed = change(read.result)
        result = changed ?? read.result
        if (!changed) return
        store.put(changed)
        // A changed key makes `put` add a second record, so the old one goes in the same
        // transaction. This relies on the key being a single field of the record, as `key` and
        // `id` are.
        if (changed[store.keyPath as keyof T] !== key) store.delete(key)
      }
    })
    return result
  },
})

export const downloadsTable = (db: IDBDatabase) => idbTable<DownloadRecord>(db, 'downloads')
export const outboxTable = (db: IDBDatabase) => idbTable<OutboxOp>(db, 'outbox')

export const tablesOf = (db: IDBDatabase): Tables => ({ downloads: downloadsTable(db), outbox: outboxTable(db) })
