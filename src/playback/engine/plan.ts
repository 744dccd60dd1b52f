import type { MediaCaps } from '#core/media/records.ts'
import type {
  PlanRendition,
  PlaybackPlan,
  PlaybackProgress,
  PlaybackStartRequest,
  PlaybackStop,
  RememberedTracks,
} from '../records.ts'

/**
 * Who plans the playback and hears of its progress: the server, a public link, or the device for its
 * own copies. Failures are `ApiError`s. `keepalive` finishes a request although the page is left.
 */
export interface PlaybackApi {
  start(itemId: string, request: PlaybackStartRequest): Promise<PlaybackPlan>
  /** Answers `false` when the server did not hear of it, and `kept` when it is to hear later. */
  progress(itemId: string, progress: PlaybackProgress, keepalive?: boolean): Promise<unknown>
  stop(itemId: string, stop: PlaybackStop, keepalive?: boolean): Promise<unknown>
  /** Absent where no choice of tracks is kept. */
  remember?(itemId: string, tracks: RememberedTracks): Promise<unknown>
}

/** After a long silence only the place is asked for: what is loaded plays on if the film still stands there. */
export type GoingOn =
  /** A viewer wants to go on. */
  | 'viewer-goes-on'
  /** Nobody has touched it, as on a device that has slept: a film that was watched to its end elsewhere stops. */
  | 'film-goes-on'

/** The viewer wants something else than what is loaded. */
type Wish = 'open' | 'quality' | 'version' | 'audio' | 'subtitle'

/** What is loaded has ended or failed, or soon will. */
export type Remedy = 'renew' | 'restore' | 'retry' | 'retry-error' | 'watchdog' | 'hole' | `rebuild ${string}`

/** Why a plan is asked for, in the words of the debug log. A step follows the connection. */
export type PlanReason = GoingOn | Wish | Remedy | `step-${'up' | 'down'}`

/** What the next start asks for; absent while nothing was chosen. */
export interface TrackChoice {
  audioIndex?: number | undefined
  /** The main one first; empty for none. */
  subtitleIndexes?: number[] | undefined
}

export interface StartInput {
  caps: MediaCaps
  /** Absent lets the server choose. */
  startS?: number | undefined
  versionId?: string | undefined
  deviceName?: string | undefined
  bandwidthBps?: number | undefined
  choice: TrackChoice
  audioLangs?: readonly string[] | undefined
  subtitleLangs?: readonly string[] | undefined
  renditionHeight?: number | undefined
  forceTranscode?: boolean | undefined
  preferOriginal?: boolean | undefined
}

const languages = (codes: readonly string[] | undefined) => (codes?.length ? codes.slice(0, 8) : undefined)

export function startRequest(input: StartInput): PlaybackStartRequest {
  const { startS, bandwidthBps = 0, choice } = input
  return {
    device: input.caps,
    start_s: startS === undefined ? undefined : Math.max(0, Math.round(startS * 1000) / 1000),
    version_id: input.versionId || undefined,
    device_name: input.deviceName?.slice(0, 64) || undefined,
    bandwidth_bps: bandwidthBps > 0 ? Math.round(bandwidthBps) : undefined,
    audio_index: choice.audioIndex,
    subtitle_indexes: choice.subtitleIndexes?.slice(0, 2),
    audio_langs: languages(input.audioLangs),
    subtitle_langs: languages(input.subtitleLangs),
    rendition_height: input.renditionHeight,
    force_transcode: input.forceTranscode || undefined,
    prefer_original: input.preferOriginal || undefined,
  }
}

/** Whether the picture is the file's own, not a converted one. */
export const isOriginal = (plan: PlaybackPlan): boolean =>
  plan.mode === 'direct' || plan.rendition?.quality === 'original'

/** What a converted stream of the item can be, and is, from the highest to the lowest. */
export function ladderOf(plan: PlaybackPlan): PlanRendition[] {
  const { rendition, renditions: rungs = [] } = plan
  const missing = rendition && !isOriginal(plan) && rungs.every(({ height }) => height !== rendition.height)
  return [...rungs, ...(missing ? [rendition] : [])].sort((a, b) => b.height - a.height)
}

const remembered = (index: number, language: string | undefined) =>
  language && /^[a-z]{2,3}$/.test(language) ? { index, language } : { index }

/** The choice as the server keeps it for the item. */
export function rememberedTracks(plan: PlaybackPlan, subtitles: number[], audio?: number): RememberedTracks {
  const languageOf = (tracks: { index: number; language?: string }[], index: number) =>
    tracks.find((track) => track.index === index)?.language
  return {
    subtitles: subtitles.map((index) => remembered(index, languageOf(plan.subtitle_tracks, index))),
    audio: audio === undefined ? undefined : remembered(audio, languageOf(plan.audio_tracks, audio)),
  }
}
