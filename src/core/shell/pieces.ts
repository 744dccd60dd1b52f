import { connectivity } from '../app/connectivity.svelte.ts'
import { cacheBust } from '../app/server.ts'
import { features } from './features.ts'

/** Parts of the frame that are loaded on demand. The page names their files too, see build/pieces.ts. */
const pieces = {
  AvatarButton: () => import('./AvatarButton.svelte'),
  BottomNav: () => import('./BottomNav.svelte'),
  SideRail: () => import('./SideRail.svelte'),
  TvLayout: () => import('../tv/TvLayout.svelte'),
  ItemMenu: () => features.itemMenu(),
  DeviceCode: () => features.deviceCode(),
}

export type PieceName = keyof typeof pieces

async function recovery(attempt: number): Promise<typeof import('./recovery.ts')> {
  try {
    return await import('./recovery.ts')
  } catch {
    const hint = document.querySelector<HTMLLinkElement>('link[rel="orvan-recovery"]')
    if (!hint) throw new Error('Missing navigation recovery hint')
    return import(/* @vite-ignore */ cacheBust(hint.href, attempt))
  }
}

/** Loads a piece of the shell; when that fails, once more under addresses that no cache has seen. */
export async function importWithRecovery<T>(name: string, load: () => Promise<T>, attempt = 1): Promise<T> {
  try {
    return await load()
  } catch {
    const hint = document.querySelector<HTMLLinkElement>(`link[rel="orvan-nav"][data-nav="${name}"]`)
    if (!hint) return load()
    return (await recovery(attempt)).recoverNavigation(hint, attempt) as Promise<T>
  }
}

/** Loads a module on demand, its style sheets with it; a load that fails is tried once more. */
export const lazyImport = <T>(load: () => Promise<T>): Promise<T> => load().catch(load)

/** For what stands beside the screens or runs behind them: when its load fails, it comes once the server is back. */
export const loadPatiently = <T>(load: () => Promise<T>): Promise<T> =>
  load().catch((error) => {
    connectivity.reportTimeout(error)
    return new Promise<T>((resolve) => {
      const forget = connectivity.onRecovery(() => {
        forget()
        resolve(loadPatiently(load))
      })
    })
  })

const loading = new Map<string, Promise<unknown>>()
const attempts = new Map<string, number>()

/** A piece of the frame, loaded once; a failed load is forgotten, so that the next call tries again. */
export function navPiece<Name extends PieceName>(name: Name): ReturnType<(typeof pieces)[Name]> {
  let piece = loading.get(name)
  if (!piece) {
    const attempt = (attempts.get(name) ?? 0) + 1
    attempts.set(name, attempt)
    piece = importWithRecovery<unknown>(name, pieces[name], attempt)
    loading.set(name, piece)
    piece.catch(() => loading.delete(name))
  }
  return piece as ReturnType<(typeof pieces)[Name]>
}

/** The sign-in screen of a TV starts with it. */
export const preloadDeviceCode = () => navPiece('DeviceCode')
