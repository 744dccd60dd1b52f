import { shellKind } from './native-shell.ts'
import type { Platform } from './platform.ts'

export type { BrowserSignIn } from './platform.ts'

let platform: Promise<Platform | undefined> | undefined

/** The platform of the shell that the page runs in, made by the first call. A browser has none and loads none. */
export async function shellPlatform(onNewer?: () => void): Promise<Platform | undefined> {
  if (!shellKind) return
  platform ??= import('./native/open.ts').then(({ openNativePlatform }) => openNativePlatform(onNewer))
  return platform
}
