/*
 * Builds the Android or macOS platform inside a vitest test, over a simulated host and tables held
 * in memory. Each opener wraps the host's bridge so that chosen commands can be intercepted, makes
 * the platform with it and hands both to `opened`. That takes the first storage location, gets its
 * adapter and puts an `OfflineStore` on top, so that records made through `create` land in the
 * same `downloads` table that the test receives.
 */
import { vi } from 'vitest'
import { createAndroid } from '../../../../local-server/native/android.ts'
import { createMacos } from '../../../../local-server/native/macos.ts'
import { androidBridge } from '../android/bridge.ts'
import { androidPlatform } from '../android/platform.ts'
import { macosBridge } from '../macos/bridge.ts'
import { macosPlatform } from '../macos/platform.ts'
import type { Platform } from '../platform.ts'
import type { StorageLocation, Table, Tables } from '../storage/contract.ts'
import type { DownloadRecord } from '../storage/records.ts'
import { OfflineStore } from '../storage/store.ts'

export const MIB = 1_048_576

/**
 * Keeps records by reference: changing an object after `put` or `get` changes what is stored.
 */
function memoryTable<T>(keyOf: (record: T) => string): Table<T> {
  const records = new Map<string, T>()
  return {
    get: async (key) => records.get(key),
    all: async () => [...records.values()],
    put: async (record) => void records.set(keyOf(record), record),
    delete: async (key) => void records.delete(key),
    // Nothing is awaited between the read and the write, so concurrent updates cannot interleave.
    async update(key, change) {
      const changed = change(records.get(key))
      if (changed) records.set(key, changed)
      return records.get(key)
    },
  }
}

const tables = async (): Promise<Tables> => ({
  downloads: memoryTable(({ key }) => key),
  outbox: memoryTable(({ id }) => id),
})

async function opened<Host, Made extends Platform>(host: Host, platform: Made) {
  const [location] = await platform.storage()
  const adapter = await platform.adapter(location as StorageLocation)
  const { downloads } = adapter.tables
  // The id has to come after the spread, which brings the adapter's whole location object under
  // the same name.
  const store = new OfflineStore({ downloads, ...adapter, location: adapter.location.id })
  const create = (fields: Partial<DownloadRecord> = {}) => store.create({ profileId: 'p', itemId: 'film', ...fields })
  return { host, platform, adapter, downloads, create }
}

/** The platform over its stand-in. `takeOver` answers commands in the stand-in's place, so that a test plays the events. */
export function openAndroid(takeOver?: (method: string) => boolean) {
  const host = createAndroid()
  const { call, listen } = host.bridge
  const bridge = androidBridge({
    listen,
    async call(plugin, method, options) {
      if (!takeOver?.(method)) return call(plugin, method, options)
      // The host never sees this command, so it is recorded here, with a copy of its options.
      host.calls.push({ name: `${plugin}.${method}`, options: { ...options } })
      return {} as never
    },
  })
  return opened(host, androidPlatform({ tables, bridge }))
}

export function openMacos(takeOver?: (command: string) => boolean) {
  // Set before the platform is made; both stubs outlast this call.
  vi.stubGlobal('navigator', { onLine: true })
  vi.stubGlobal('addEventListener', () => {})
  const host = createMacos()
  const bridge = macosBridge({
    ...host.bridge,
    invoke: async (name, args) =>
      takeOver?.(name) ? void host.calls.push({ name, options: { ...args } }) : host.bridge.invoke(name, args),
  })
  return opened(host, macosPlatform({ tables, bridge }))
}
