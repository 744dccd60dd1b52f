import { PLAYBACK_KEY as KEY } from '#core/app/reload.ts'
import { router } from '#core/app/router.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { perTab } from '#core/plain/storage.ts'

/** By then the server knows where it stands, and another device may have gone on. */
const PLACE_VALID_MS = 60_000
/** What plays beside a screen nobody expects back later. */
const BACKGROUND_VALID_MS = 1_800_000

export interface VideoPlayback {
  /** `mini` plays beside the screen that is open. */
  kind: 'video' | 'mini'
  itemId: string
  /** Absent while that is the server's to say. */
  position?: number | undefined
  private: boolean
  playing: boolean
}

export interface MusicPlayback {
  kind: 'music'
  itemId: string
  position: number
  entryId: string
  playing: boolean
  /** The items of a queue that only this device knows, in its order. */
  localItems?: string[]
}

export type PlaybackReloadRecord = VideoPlayback | MusicPlayback

type Kept = PlaybackReloadRecord & ReturnType<typeof place> & { at: number }

/** Where and for whom it played: anywhere else it does not come back. */
const place = () => ({ path: location.pathname, account: viewer.account, profile: viewer.profile })

/** Keeps what plays for the page that this tab loads next. Throws when the browser keeps nothing. */
export function saveReloadState(playback: PlaybackReloadRecord): void {
  sessionStorage.setItem(KEY, JSON.stringify({ ...playback, ...place(), at: Date.now() }))
}

/** There is nothing to come back to. */
export const forgetReloadState = (): void => perTab.set(KEY, null)

/** Whoever has gone elsewhere with this tab opens the title anew when they come back to it. */
function readKept(): Kept | undefined {
  try {
    const kept: Kept | null = JSON.parse(perTab.get(KEY) ?? 'null')
    if (kept?.path === router.landing) return kept
  } catch {
    // Not written by this application.
  }
  forgetReloadState()
  return
}

function isHere(kept: Kept): boolean {
  const { path, account, profile } = place()
  return kept.path === path && kept.account === account && kept.profile === profile
}

/** What played before the reload, once. In the background that is music or the mini player, else the full player. */
export function takeReloadState(background: true): PlaybackReloadRecord | undefined
export function takeReloadState(background: false): VideoPlayback | undefined
export function takeReloadState(background: boolean): PlaybackReloadRecord | undefined {
  const kept = readKept()
  if (!kept || (kept.kind !== 'video') !== background) return
  forgetReloadState()
  const age = Date.now() - kept.at
  if (!isHere(kept) || (background && age >= BACKGROUND_VALID_MS)) return
  if (kept.kind === 'music') return kept
  return { ...kept, position: age < PLACE_VALID_MS ? kept.position : undefined }
}
