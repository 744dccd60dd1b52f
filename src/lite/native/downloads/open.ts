import type { AndroidPlatform } from '#core/platform/android/platform.ts'
import { OfflineStore } from '#core/platform/storage/store.ts'
import type { ScreenHost } from '../../host.ts'
import { NativeDownloads } from './controller.ts'
import type { Shelf } from './folders.ts'
import { downloadsServer } from './server.ts'

/** Opens the downloads that the full application keeps on this device too, and makes the first poll. */
export async function openDownloads(
  platform: AndroidPlatform,
  { root, call }: Pick<ScreenHost, 'root' | 'call'>,
): Promise<Shelf> {
  const [location] = await platform.storage()
  if (!location) throw new Error('no storage location')
  const adapter = await platform.adapter(location)
  const server = downloadsServer(call)
  const [id, profile] = await Promise.all([server.id(), server.profile()])

  const { tables, parts, quota } = adapter
  const store = new OfflineStore({
    downloads: tables.downloads,
    parts,
    quota,
    location: location.id,
    serverId: () => id,
  })
  await store.adoptServer(id)
  const downloads = new NativeDownloads({ platform, server, store, root, profile })
  try {
    await downloads.open()
  } catch (error) {
    // The next try brings a queue and a poll of its own.
    downloads.close()
    throw error
  }
  return { downloads, adapter, store, profile, server: { id, name: new URL(root).hostname } }
}
