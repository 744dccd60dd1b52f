/*
 * Puts together the platform object for the Android shell, with one bridge behind its storage,
 * network, downloads, updates and secrets. The offline tables are opened lazily, and the storage
 * adapter and the downloader share them. Adapters are made per storage location, each with file
 * access and adoption for that location's id.
 */
import { nativeDownloader } from '../native/downloader.ts'
import { adoptingBy, perLocation } from '../native/files.ts'
import { networkMonitor } from '../native/network.ts'
import { once } from '../native/once.ts'
import type { NetworkMonitor, NetworkType, Platform } from '../platform.ts'
import type { StorageLocation, Tables } from '../storage/contract.ts'
import { ignore } from '../storage/errors.ts'
import { createFsAdapter } from '../storage/fs-adapter.ts'
import type { Updater } from '../updater.ts'
import { type AndroidBridge, androidBridge } from './bridge.ts'
import { androidAdoption, androidFolders, androidLocationFiles } from './files.ts'
import { withMusicIndex } from './music-index.ts'
import { androidSecrets } from './secrets.ts'
import { androidTransfers } from './transfers.ts'

/* The lite front end bundles this folder too, so it keeps to what the oldest engines have. */

export { isAndroidShell } from './bridge.ts'

const androidNetwork = (bridge: AndroidBridge): NetworkMonitor =>
  networkMonitor('unknown', (set) => {
    // The pushed events and the answer to the status call have the same shape and go through the
    // same function.
    const take = ({ type }: { type: NetworkType }) => set(type)
    // The listener is asked for before the status, so that it does not have to wait for that
    // answer. If both fail, nothing is set and the monitor keeps its starting value `unknown`.
    bridge.listen('OrvanNetwork', 'change', take).catch(ignore)
    bridge.call<{ type: NetworkType }>('OrvanNetwork', 'status').then(take, ignore)
  })

const androidUpdater = (bridge: AndroidBridge): Updater & Required<Pick<Updater, 'info'>> => ({
  async check() {
    const { version, url } = await bridge.call<{ version?: string; url?: string }>('OrvanUpdate', 'check')
    // An answer that lacks the version or the address counts as no update, since `apply` needs the
    // address.
    return version && url ? { version, url } : undefined
  },
  apply: (url) => bridge.call('OrvanUpdate', 'install', { url }),
  info: () => bridge.call('OrvanUpdate', 'info'),
})

export interface AndroidOptions {
  /** Opens the offline tables; called once, when they are first needed. */
  tables(): Promise<Tables>
  bridge?: AndroidBridge
}

/** With the members that this shell always has. */
export type AndroidPlatform = ReturnType<typeof androidPlatform>

export function androidPlatform({ tables: open, bridge = androidBridge() }: AndroidOptions) {
  // The wrapped downloads table keeps its timer and its last sent list in a closure. Adapter and
  // downloader must therefore get the same instance, or each would send the music index on its own
  // account.
  const tables = once(async () => {
    const { downloads, outbox } = await open()
    return { downloads: withMusicIndex(downloads, bridge), outbox }
  })
  return {
    client: 'android',
    async storage(): Promise<StorageLocation[]> {
      const { locations } = await bridge.call<{ locations: StorageLocation[] }>('OrvanStorage', 'locations')
      // Replaces `free` with the one from the file access of the same location, and keeps the
      // other fields as the shell gave them.
      return locations.map((location) => ({ ...location, free: androidLocationFiles(bridge, location.id).free }))
    },
    adapter: perLocation(async (location) => {
      const fs = androidLocationFiles(bridge, location.id)
      // The tables are awaited here, so listing the locations does not open them.
      const adapter = createFsAdapter({ location, fs, tables: await tables(), files: androidFolders(bridge) })
      return adoptingBy(androidAdoption(bridge, location.id), adapter)
    }),
    network: androidNetwork(bridge),
    downloader: nativeDownloader(androidTransfers(bridge), tables),
    updater: androidUpdater(bridge),
    ...androidSecrets(bridge),
  } satisfies Platform
}
