import { type AndroidPlatform, androidPlatform, isAndroidShell } from '#core/platform/android/platform.ts'
import { openOfflineDb, tablesOf } from '#core/platform/storage/database.ts'

let platform: AndroidPlatform | undefined

export function nativePlatform(): AndroidPlatform {
  if (!isAndroidShell()) throw new Error('not inside the Android shell')
  platform ??= androidPlatform({ tables: async () => tablesOf(await openOfflineDb(indexedDB)) })
  return platform
}
