/** One frame of the hub, in both directions. */
export interface HubMessage {
  type: string
  /** Named by senders who expect an answer or a refusal. */
  id?: string
  /** On answers and refusals: the `id` they belong to. */
  re?: string
  data?: Record<string, unknown>
}

export type HubStatus = 'stopped' | 'connecting' | 'open' | 'waiting' | 'signedOut'

/** What a device plays, as it tells the account's other devices. */
export interface NowPlayingInfo {
  item_id: string
  media: 'video' | 'audio'
  state: 'playing' | 'paused' | 'buffering' | 'ended'
  position_s: number
  duration_s?: number
  volume?: number
  muted?: boolean
  /** Playback speed, 1 when absent. */
  rate?: number
  /** Video: the chosen audio track and the shown subtitles, the main one first. */
  audio_index?: number
  sub_indexes?: number[]
  /** Video: friends do not see that it is watched, wherever it goes on. */
  private?: true
  /** Audio: a stretch of the queue in play order, and the current track's place in it. */
  queue_item_ids?: string[]
  queue_index?: number
}

export interface DevicePresence {
  device_id: string
  online: boolean
  now_playing?: NowPlayingInfo
}
