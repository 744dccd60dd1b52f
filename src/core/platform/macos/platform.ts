/*
 * Builds the Platform object of the macOS shell by joining bridge commands and events to the
 * shared storage, download and update code. One bridge serves all of it, and one lazily opened set
 * of tables is shared by the storage adapters and the downloader. Storage locations come from the
 * shell as plain records and get their free-space call here, before an adapter is made for one of
 * them.
 */
import { nativeDownloader } from '../native/downloader.ts'
import { adoptingBy, perLocation } from '../native/files.ts'
import { networkMonitor } from '../native/network.ts'
import { once } from '../native/once.ts'
import type { NetworkMonitor, Platform, SavedServer } from '../platform.ts'
import type { StorageLocation, Tables } from '../storage/contract.ts'
import { createFsAdapter, fsFileName } from '../storage/fs-adapter.ts'
import { type MacosBridge, macosBridge, unlessNotFound } from './bridge.ts'
import { macosAdoption, macosFolders, macosLocationFiles } from './files.ts'
import { macosTransfers } from './transfers.ts'
import { macosUpdater } from './updater.ts'

export { isMacosShell } from './bridge.ts'

/**
 * A location as the shell sends it. Free space is left out because it is asked for through a call,
 * which locationOf adds.
 */
type LocationRecord = Omit<StorageLocation, 'free'>

/** The shell does not tell the kind of network, so nothing waits for Wi-Fi here. */
const macosNetwork = (): NetworkMonitor =>
  networkMonitor(navigator.onLine ? 'unknown' : 'none', (set) => {
    // These listeners are never removed, so a network monitor should be made once for the page.
    addEventListener('online', () => set('unknown'))
    addEventListener('offline', () => set('none'))
  })

export interface MacosOptions {
  /** Opens the offline tables; called once, when they are first needed. */
  tables(): Promise<Tables>
  bridge?: MacosBridge
}

/**
 * The default bridge is made only when the caller passes none.
 */
export function macosPlatform({ tables: open, bridge = macosBridge() }: MacosOptions) {
  const { invoke, listen } = bridge
  // Shared by the adapters and the downloader, so that both work on the same opened tables.
  const tables = once(open)
  const info = once(() => invoke<{ version: string }>('app_info'))
  const openUrl = (url: string) => invoke('open_url', { url })
  const select = (id: string) => invoke<SavedServer>('server_select', { id })
  // Copies field by field, so anything else the shell sends with the record is dropped.
  const locationOf = ({ id, kind, label, removable, mounted }: LocationRecord): StorageLocation => ({
    id,
    kind,
    label,
    removable,
    mounted,
    free: macosLocationFiles(bridge, id).free,
  })

  return {
    client: 'macos',
    info,
    // Reported only after app_info has answered; if that fails, the shell is not told.
    started: () => info().then(() => invoke('started')),
    storage: async () => (await invoke<LocationRecord[]>('storage_locations')).map(locationOf),
    async addLocation() {
      const added = await invoke<LocationRecord | undefined>('storage_add')
      // Where the shell answers that nothing was added, that answer is passed on instead of a
      // location.
      return added && locationOf(added)
    },
    forgetLocation: (id) => invoke('storage_forget', { id }),
    adapter: perLocation(async (location) => {
      const fs = macosLocationFiles(bridge, location.id)
      const adapter = createFsAdapter({ location, fs, tables: await tables(), files: macosFolders(bridge) })
      // The spread brings the whole adapter with its adopt replaced. The url below must come after
      // it to win over one the adapter may have.
      return {
        ...adoptingBy(macosAdoption(bridge, location.id), adapter),
        url: (file) =>
          invoke<string>('file_url', { location: location.id, name: fsFileName(file) }).catch(unlessNotFound),
      }
    }),
    network: macosNetwork(),
    downloader: nativeDownloader(macosTransfers(bridge, tables), tables),
    secrets: {
      get: (name) => invoke<string | undefined>('secret_get', { name }),
      set: (name, value) => invoke('secret_set', { name, value }),
      delete: (name) => invoke('secret_delete', { name }),
    },
    updater: macosUpdater(bridge),
    servers: {
      list: () => invoke<SavedServer[]>('servers_list'),
      // The select runs only once the save has succeeded, and its answer is what the caller gets.
      save: (id, url, name) => invoke('server_save', { id, url, name }).then(() => select(id)),
      select,
      remove: (id) => invoke('server_remove', { id }),
    },
    openUrl,
    browserSignIn: { open: openUrl, onReturn: (callback) => listen('auth://return', callback) },
  } satisfies Platform
}
