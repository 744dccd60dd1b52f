import { features } from './features.ts'
import { importWithRecovery } from './loading.svelte.ts'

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
