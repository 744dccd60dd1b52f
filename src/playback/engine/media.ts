export interface MediaLoadRequest {
  /** A file that the element reads itself, or an HLS stream. */
  kind: 'direct' | 'hls'
  url: string
  /** In seconds; 0 is the start of the media. */
  startS: number
  /** A moment of a piece that is missing in the stream, which then plays without it. */
  holeS?: number | undefined
}

/** One size of an adaptive stream. */
export interface MediaLevel {
  index: number
  width: number
  height: number
  bitrateBps: number
}

export interface MediaErrorEvent {
  type: 'error'
  kind: 'network' | 'media' | 'other'
  /** Playback has stopped. */
  fatal: boolean
  /** The HTTP status of the failed request. */
  status?: number | undefined
  /** The middle of the piece of picture that did not come, in seconds. */
  pieceS?: number | undefined
  detail: string
}

/** The element's own events of these names; `time` is its time update. */
export type ElementEvent = 'time' | 'play' | 'playing' | 'waiting' | 'pause' | 'seeking' | 'seeked' | 'ended'

export type MediaEvent =
  /** `loaded`: the media is known; `loadOk`: some more of it arrived. */
  { type: ElementEvent | 'loaded' | 'loadOk' } | { type: 'levelSwitched'; level: number } | MediaErrorEvent

export type TimeRange = [start: number, end: number]

/** What the controller needs of whatever plays the media. */
export interface Media {
  readonly position: number
  readonly duration: number
  readonly paused: boolean
  /** It stands at its end, where it has paused itself. */
  readonly ended: boolean
  /** The end of the stream is not known yet. */
  readonly growing: boolean
  /** The element reads the address itself, and does not say what went wrong with it. */
  readonly native: boolean
  buffered(): TimeRange[]

  /** Replaces what was loaded before; rejects when this cannot be played here. */
  load(request: MediaLoadRequest): Promise<void>
  play(): Promise<void>
  pause(): void
  seek(seconds: number): void

  levels(): MediaLevel[]
  currentLevel(): number
  /** -1 leaves the choice to the stream. */
  pinLevel(index: number): void
  /** Bits per second, once something was measured. */
  bandwidthEstimate(): number | undefined
  audioRenditionCount(): number
  setAudioRendition(position: number): void

  /** Whether what belongs at that position, or before it, is on its way. */
  loadingAt(seconds: number): boolean
  /** Goes on loading from there. True when the media had to start afresh, which leaves it paused. */
  resumeLoading(seconds: number): boolean
  /** False when there is nothing that could recover. */
  recoverMedia(attempt: number): boolean

  subscribe(listener: (event: MediaEvent) => void): () => void
  destroy(): void
}
