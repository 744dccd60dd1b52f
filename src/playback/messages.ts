import type { NowPlayingInfo } from '#core/hub/messages.ts'

/* What devices of an account say to one another over the hub. */

const ACTIONS = ['play', 'pause', 'toggle', 'seek', 'skip', 'volume', 'next', 'previous', 'stop'] as const

export interface RemoteCommand {
  action: (typeof ACTIONS)[number]
  /** `seek`: where to. */
  position_s?: number | undefined
  /** `skip`: how far; negative goes back. */
  delta_s?: number | undefined
  /** `volume`: from 0 to 1. */
  volume?: number | undefined
  muted?: boolean | undefined
}

/** What another device is to go on with. */
export interface Handoff
  extends Pick<
    NowPlayingInfo,
    'item_id' | 'media' | 'position_s' | 'audio_index' | 'sub_indexes' | 'private' | 'queue_item_ids' | 'queue_index'
  > {
  /** It waits there for somebody to press Play. */
  paused?: boolean
  /** Of the sender's queue on the server. */
  queue_version?: number
}

const REASONS = [
  'nothing',
  'declined',
  'busy',
  'updating',
  'unsupported',
  'failed',
  'timeout',
  'offline',
  'not_allowed',
  'video_while_driving',
] as const

/** Why playback did not move to another device. */
export type HandoffReason = (typeof REASONS)[number]

/** Another device's answer may hold anything. */
export const handoffReason = (value: unknown): HandoffReason => REASONS.find((reason) => reason === value) ?? 'failed'

const REFUSALS: Partial<Record<string, HandoffReason>> = {
  target_offline: 'offline',
  invalid_target: 'offline',
  not_allowed: 'not_allowed',
  video_while_driving: 'video_while_driving',
}

/** What the server's refusal to pass an offer on means. */
export const refusalReason = (code: unknown): HandoffReason => REFUSALS[String(code)] ?? 'failed'

type Fields = Record<string, unknown>

const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {})
/** A usable number, whatever came over the wire. */
export const finite = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined

/** Reads another device's command: a media element does not forgive a number that is none. */
export function readCommand(value: unknown): RemoteCommand | undefined {
  const given = fieldsOf(value)
  const action = ACTIONS.find((each) => each === given.action)
  const volume = finite(given.volume)
  return (
    action && {
      action,
      position_s: finite(given.position_s),
      delta_s: finite(given.delta_s),
      volume: volume === undefined ? undefined : Math.min(1, Math.max(0, volume)),
      muted: typeof given.muted === 'boolean' ? given.muted : undefined,
    }
  )
}

/** Reads an offered hand-off; nothing when it names nothing to play. */
export function readHandoff(value: unknown): Handoff | undefined {
  const given = fieldsOf(value)
  const { item_id, media, position_s } = given
  if (typeof item_id !== 'string' || !item_id || (media !== 'video' && media !== 'audio')) return
  return { ...given, item_id, media, position_s: Math.max(0, finite(position_s) ?? 0) }
}

export const MAX_QUEUE = 500

/** The stretch of a long queue that is told to others, around the current track. */
export function queueWindow<T>(queue: readonly T[], index: number): { part: readonly T[]; index: number } {
  const from = Math.max(0, Math.min(index - MAX_QUEUE / 2, queue.length - MAX_QUEUE))
  return { part: queue.slice(from, from + MAX_QUEUE), index: index - from }
}

/** Where another device is by now, `heardAt` being when it last told. */
export function estimatedPosition(
  { state, position_s, duration_s = Number.POSITIVE_INFINITY, rate = 1 }: NowPlayingInfo,
  heardAt: number,
  now = performance.now(),
): number {
  if (state !== 'playing') return position_s
  return Math.min(duration_s, position_s + (Math.max(0, now - heardAt) / 1000) * rate)
}
