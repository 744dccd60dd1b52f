/** What a device can decode. Only the three lists are always known. */
export interface MediaCaps {
  video_codecs: string[]
  audio_codecs: string[]
  containers: string[]
  /** The largest picture worth sending, in pixels. */
  max_width?: number
  max_height?: number
  /** Dynamic ranges that the screen shows too: `hdr10`, `hlg`, `dolby_vision`. */
  hdr?: string[]
  max_audio_channels?: number
}
