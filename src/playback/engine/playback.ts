import type { Message } from '#core/api/errors.ts'
import type { SubtitleCue } from '#core/media/cues.ts'
import type { MediaCaps } from '#core/media/records.ts'
import type { PlanAudioTrack, PlanSubtitleTrack, PlaybackMode, PlaybackPlan } from '../records.ts'
import type { Media, TimeRange } from './media.ts'
import type { PlaybackApi, TrackChoice } from './plan.ts'
import type { PlaybackPolicy } from './policy.ts'
import type { Quality, QualityOption } from './quality.ts'

/** Names an event of the debug log. Never told an address: it may carry a grant. */
export type Log = (event: string, details?: Record<string, unknown>) => void

/** What a controller needs of the page it plays in. */
export interface PlaybackEnv {
  api: PlaybackApi
  media: Media
  connectivity: {
    online(): boolean
    /** Told `true` when the network returns, `false` when it is lost. */
    subscribe(listener: (online: boolean) => void): () => void
  }
  caps(): Promise<MediaCaps>
  /** Turns an address of a plan into the one to load; may refuse by throwing. */
  mediaUrl(address: string): string
  /** The HTTP status of a media address, 0 without an answer. */
  probeStatus(address: string): Promise<number>
  fetchText(address: string, signal: AbortSignal): Promise<string>
  /** For how long a place is sure without a word from the server; `FRESH_MS` when absent. */
  freshMs?: number
  /** The throughput remembered from earlier, in bits per second. */
  bandwidthHint?(): number | undefined
  deviceName?: string | undefined
  policy?: Partial<PlaybackPolicy>
  log?: Log
}

export interface PlaybackOpenOptions {
  /** Absent lets the server choose, usually where the profile left off. */
  startS?: number | undefined
  autoplay?: boolean
  /** Friends do not see what is watched. */
  private?: boolean
  choice?: TrackChoice
  /** Languages the profile prefers. */
  audioLangs?: readonly string[] | undefined
  subtitleLangs?: readonly string[] | undefined
}

/** What the media itself is doing. */
export type MediaState = 'loading' | 'playing' | 'buffering' | 'paused' | 'ended'

/** `offline` plays on from the buffer; `waiting` has run out of it. */
export type PlaybackStatus = MediaState | 'error' | 'offline' | 'waiting'

export interface PlaybackSnapshot {
  status: PlaybackStatus
  position: number
  /** False while the server has yet to say where to start: the position means nothing then. */
  startKnown: boolean
  /** It plays, or is to as soon as it can. */
  wantsPlay: boolean
  /** 0 when unknown. */
  duration: number
  /** Seconds that were really played since the opening. */
  played: number
  buffered: TimeRange[]
  bufferAhead: number
  mode: PlaybackMode | undefined
  plan: PlaybackPlan | undefined
  qualities: QualityOption[]
  quality: Quality
  /** Of the converted picture on the screen; absent for an original. */
  height: number | undefined
  audioTracks: PlanAudioTrack[]
  audioIndex: number | undefined
  subtitleTracks: PlanSubtitleTrack[]
  subtitleIndex: number | null
  secondaryIndex: number | null
  cues: SubtitleCue[]
  secondaryCues: SubtitleCue[]
  subtitleStatus: 'failed' | 'loading' | undefined
  /** A plan or its media is on its way. */
  switching: boolean
  /** The browser waits for a gesture before it plays. */
  autoplayBlocked: boolean
  error: Message | undefined
}
