import { viewer } from '#core/app/viewer.svelte.ts'
import { perTab } from '#core/plain/storage.ts'

const KEY = 'orvan.playback.reload'
const VALID_MS = 1_800_000

export interface VideoPlayback {
  /** `mini` plays beside the screen that is open. */
  kind: 'video' | 'mini'
  itemId: string
  /** Absent while the server had not yet said where to start. */
  position?: number | undefined
  private: boolean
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

/** Where and for whom it played: anywhere else it does not come back. */
const place = () => ({ path: location.pathname, account: viewer.account, profile: viewer.profile })

/** Keeps what plays for the page that this tab loads next. Throws when the browser keeps nothing. */
export function saveReloadState(playback: PlaybackReloadRecord): void {
  sessionStorage.setItem(KEY, JSON.stringify({ ...playback, ...place(), expires: Date.now() + VALID_MS }))
}

/** There is nothing to come back to. */
export const forgetReloadState = (): void => perTab.set(KEY, null)

/** What played before the reload, once. In the background that is music or the mini player, else the full player. */
export function takeReloadState(background: true): PlaybackReloadRecord | undefined
export function takeReloadState(background: false): VideoPlayback | undefined
export function takeReloadState(background: boolean): PlaybackReloadRecord | undefined {
  try {
    const record = JSON.parse(perTab.get(KEY) ?? 'null')
    if (!record || (record.kind !== 'video') !== background) return
    perTab.set(KEY, null)
    const { path, account, profile } = place()
    const here = record.path === path && record.account === account && (record.profile ?? '') === profile
    const sound = Number.isFinite(record.position) || (record.position === undefined && record.kind !== 'music')
    if (here && sound && record.expires > Date.now()) return record
  } catch {
    // Not written by this application.
  }
  return
}
