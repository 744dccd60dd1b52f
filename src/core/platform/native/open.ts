import { shellKind } from '../native-shell.ts'
import type { Platform } from '../platform.ts'
import { openOfflineDb, tablesOf } from '../storage/database.ts'
import { ignore } from '../storage/errors.ts'

/** Loads the one implementation that this page needs; nothing when its bridge is not what it claims to be. */
export async function openNativePlatform(onNewer?: () => void): Promise<Platform | undefined> {
  const tables = async () => tablesOf(await openOfflineDb(indexedDB, onNewer))
  if (shellKind === 'android') {
    const { androidPlatform, isAndroidShell } = await import('../android/platform.ts')
    return isAndroidShell() ? androidPlatform({ tables }) : undefined
  }
  const { macosPlatform, isMacosShell } = await import('../macos/platform.ts')
  if (!isMacosShell()) return
  const platform = macosPlatform({ tables })
  platform.started().catch(ignore)
  return platform
}
