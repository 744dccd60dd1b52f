import { router } from './router.svelte.ts'
import { scopeKey } from './scope.ts'

const MOST = 12

export interface RememberedScreen<T = unknown> {
  snapshot: T
  scrollY: number
  requestRevision: number
}

const screens = new Map<string, RememberedScreen>()
const fullKey = (key: string) => `${scopeKey()}|${router.entry}|${key}`

/** Keeps what a screen needs to come back to where it was left, for the entry of the history that shows it. */
export function rememberScreen(key: string, snapshot: unknown, scrollY: number, requestRevision = 0): void {
  const full = fullKey(key)
  screens.delete(full)
  screens.set(full, { snapshot, scrollY, requestRevision })
  const oldest = screens.keys().next().value
  if (screens.size > MOST && oldest !== undefined) screens.delete(oldest)
}

export const recallScreen = <T>(key: string): RememberedScreen<T> | undefined =>
  screens.get(fullKey(key)) as RememberedScreen<T> | undefined

let fromTile = false
let tileTarget: unknown

/** A tile is opening a title; the title page then goes back in history rather than up. */
export function markFromTile(target: unknown): void {
  fromTile = true
  tileTarget = target
}

export function takeTileFlag(): boolean {
  const flag = fromTile
  fromTile = false
  return flag
}

/** Not asked for here, as the way back finds the tile by itself; a name that other code may expect. */
export function takeTileTarget(): unknown {
  const target = tileTarget
  tileTarget = undefined
  return target
}
