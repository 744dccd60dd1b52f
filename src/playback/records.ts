import type { MessageParams } from '#core/api/errors.ts'
import type { PlaybackMarker } from '#core/api/records.ts'
import type { MediaCaps } from '#core/media/records.ts'

/** A text of the server: a key of the `server` catalogue and its parameters. */
export interface ServerMessage {
  message_key: string
  params?: MessageParams
}

/**
 * How the media is delivered: the file itself, HLS at one rendition, adaptive HLS, converted music,
 * or the one simple stream of the lite front end.
 */
export type PlaybackMode = 'direct' | 'hls_engine' | 'hls_rendvik' | 'audio_transcode' | 'progressive'

/** Asks for a plan. Whatever is absent is the server's choice. */
export interface PlaybackStartRequest {
  device: MediaCaps
  start_s?: number
  /** The id of a version, or `auto` for the server's choice. */
  version_id?: string
  device_name?: string
  bandwidth_bps?: number
  audio_index?: number
  /** At most two, the main one first; an empty list turns subtitles off. */
  subtitle_indexes?: number[]
  audio_langs?: string[]
  subtitle_langs?: string[]
  /** Never a reason to convert by itself: the height of a picture that is converted anyway. */
  rendition_height?: number
  force_transcode?: true
  prefer_original?: true
  lite?: true
}

export interface PlanAudioTrack {
  index: number
  codec: string
  channels?: number
  title?: string
  /** `und` when undetermined. */
  language?: string
  /** `in_stream`: the adaptive stream carries it, so that it can change without a new plan. */
  delivery: string
  selected: boolean
}

export interface PlanSubtitleTrack {
  index: number
  codec: string
  /** `text`, or another value for pictures. */
  kind: string
  /** `sidecar`: a text file at `url`; `burned`: drawn into the picture; otherwise not shown now. */
  delivery: string
  /** `vtt`, `srt` or `ass`. */
  format: string
  forced: boolean
  default: boolean
  selected: boolean
  /** Empty when there is no file. */
  url: string
  language?: string
  title?: string
}

/** One size in which the picture can come. */
export interface PlanRendition {
  height: number
  width?: number
  bitrate_bps: number
  /** `original`, or a label such as `720p`. */
  quality: string
  /** Preferred as a label. */
  resolution_class?: string
}

export type VersionRole = 'original' | 'optimized' | 'edition'
export type VersionOrigin = 'engine' | 'sidecar' | 'prepared'

/** One of the files behind an item. */
export interface PlanVersion {
  id: string
  role: VersionRole
  label?: string
  resolution_class?: string
  /** Absent for standard range. */
  video_range?: 'hdr10' | 'hlg' | 'dolby_vision' | 'dolby_vision_hdr10'
  origin: VersionOrigin
  size_bytes?: number
  needs_transcode: boolean
}

/** How an item plays: the answer of a start, or made on the device for a downloaded copy. */
export interface PlaybackPlan {
  item_id: string
  session_id: string
  mode: PlaybackMode
  reason: ServerMessage
  /** What forced a conversion. */
  causes: ServerMessage[]
  /** A path under the server's base, or the address of a stored copy. */
  url: string
  /** 0 or absent when unknown. */
  duration_s?: number
  start_s: number
  /** Counted from the arrival of the answer; goes before `expires_at`. */
  expires_in_s?: number
  expires_at?: string
  markers: PlaybackMarker[]
  /** How long before the end the credits of this season usually begin. */
  season_credits_offset_s?: number
  audio_tracks: PlanAudioTrack[]
  subtitle_tracks: PlanSubtitleTrack[]
  /** What plays now. */
  rendition?: PlanRendition
  /** What a converted stream can be. */
  renditions?: PlanRendition[]
  /** Names the heights, before `renditions`. */
  ladder?: PlanRendition[]
  /** The picture is the original's, only the sound is converted. */
  original_audio_converted?: boolean
  versions?: PlanVersion[]
  version_id?: string
  /** What the viewer chose; absent while the server chooses. */
  version_choice?: string
  /** Local plans: where watching the stored copy stopped. */
  resume_from?: number
}

export interface PlaybackProgress {
  session_id: string
  position_s: number
  /** 0 when unknown. */
  duration_s: number
  paused: boolean
  /** The moment of the report, ISO 8601. The lite front end leaves it out. */
  at?: string
  /** Only while the viewer watches privately. */
  private?: true
}

/** A session that never played is closed with its id alone. */
export interface PlaybackStop {
  session_id: string
  position_s?: number
  at?: string
}

export interface RememberedTrack {
  index: number
  /** Two or three lower-case letters. */
  language?: string
}

/** The tracks a viewer chose for an item. */
export interface RememberedTracks {
  /** In the order of the choice; empty when subtitles are off. */
  subtitles: RememberedTrack[]
  audio?: RememberedTrack
}

/** A video, and where it goes on. */
export interface HandoffChoice {
  id: string
  title: string
  /** In seconds. */
  position: number
}
