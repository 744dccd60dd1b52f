/*
 * Test doubles for a playback controller: media that is moved by hand, and a server whose answers
 * are listed beforehand. `setUp` wires both into a real controller, opens an item and hands back
 * the arrays in which requests are recorded, together with a `state` that the fakes read at each
 * call. Tests then emit media events, change that state or let time pass, and look at what was
 * recorded. Time is vitest's fake clock, so a test has to switch on fake timers before it calls
 * `setUp`.
 */
import { vi } from 'vitest'
import { ApiError } from '#core/api/errors.ts'
import type { PlaybackPlan, PlaybackStartRequest } from '../records.ts'
import { PlaybackController } from './controller.ts'
import type { Media, MediaEvent, MediaLevel, MediaLoadRequest, TimeRange } from './media.ts'
import type { PlaybackEnv, PlaybackOpenOptions } from './playback.ts'

/** Media that does what the test says, and nothing by itself. */
export class FakeMedia implements Media {
  position = 0
  duration = Number.NaN
  paused = true
  ended = false
  growing = false
  ranges: TimeRange[] = []
  fragmentsAt: number | undefined
  estimate: number | undefined
  sizes: MediaLevel[] = []
  level = 0
  sounds = 0
  /** Then there is no recovery, and every reload starts it afresh. */
  native = false
  /**
   * When set, `play` rejects with this, stays paused and records no call.
   */
  playFailure: Error | undefined
  loads: MediaLoadRequest[] = []
  /**
   * Commands in the order they came, as text such as `seek 12` or `level 1`. Loads are kept in
   * `loads`, and `pause` leaves no trace here.
   */
  calls: string[] = []
  #listener: ((event: MediaEvent) => void) | undefined

  /**
   * An event without details can be given by its name alone; `error` and `levelSwitched` need the
   * full object.
   */
  emit(...events: (MediaEvent | Exclude<MediaEvent['type'], 'error' | 'levelSwitched'>)[]): void {
    for (const event of events) this.#listener?.(typeof event === 'string' ? { type: event } : event)
  }
  /** The media has loaded and plays from where it was to start. */
  run(position = this.position): void {
    // `paused` is already false when `time` and `playing` are emitted, so a listener that reads
    // the media then finds it running.
    this.emit('loaded')
    this.paused = false
    this.moveTo(position)
    this.emit('playing')
  }
  moveTo(position: number): void {
    this.position = position
    // Five seconds behind and twenty ahead are buffered, never from below zero: position 3 gives 0
    // to 23.
    this.ranges = [[Math.max(0, position - 5), position + 20]]
    this.emit('time')
  }
  /**
   * Each such error is fatal. `status` and `pieceS` stay undefined unless the test gives them.
   */
  fails(kind: 'network' | 'media', status?: number, pieceS?: number): void {
    this.emit({ type: 'error', kind, fatal: true, status, pieceS, detail: 'test' })
  }

  buffered = () => this.ranges
  async load(request: MediaLoadRequest): Promise<void> {
    this.loads.push(request)
    // Once a direct file was loaded this stays true, also for later loads of another kind.
    this.native ||= request.kind === 'direct'
    // A load leaves the media paused at its start with nothing buffered, and emits nothing: the
    // test calls `run` when it is to play.
    this.ranges = []
    this.position = request.startS
    this.paused = true
  }
  async play(): Promise<void> {
    if (this.playFailure) throw this.playFailure
    this.paused = false
    this.calls.push('play')
  }
  pause(): void {
    this.paused = true
  }
  seek(seconds: number): void {
    this.position = seconds
    this.calls.push(`seek ${seconds}`)
  }
  levels = () => this.sizes
  currentLevel = () => this.level
  pinLevel = (index: number) => void this.calls.push(`level ${index}`)
  bandwidthEstimate = () => this.estimate
  audioRenditionCount = () => this.sounds
  setAudioRendition = (position: number) => void this.calls.push(`audio ${position}`)
  /**
   * Without `fragmentsAt` nothing counts as loading; with it, every place from there on does.
   */
  loadingAt = (seconds: number) => this.fragmentsAt !== undefined && this.fragmentsAt <= seconds
  resumeLoading(seconds: number): boolean {
    this.calls.push(`resume ${seconds}`)
    // Native media starts afresh: paused and back at 0, so whoever called has to seek and play
    // again. The answer true tells of that.
    if (this.native) {
      this.paused = true
      this.position = 0
    }
    return this.native
  }
  recoverMedia(attempt: number): boolean {
    if (!this.native) this.calls.push(`recover ${attempt}`)
    // False for native media, which has no recovery; nothing is recorded then.
    return !this.native
  }
  subscribe(listener: (event: MediaEvent) => void): () => void {
    // There is one place for a listener, and a second subscription replaces the first.
    this.#listener = listener
    return () => {
      this.#listener = undefined
    }
  }
  destroy = () => void this.calls.push('destroy')
}

/**
 * A film of one hour without tracks or markers. Fields that are given replace these whole, with no
 * deeper merge.
 */
export const aPlan = (plan: Partial<PlaybackPlan> = {}): PlaybackPlan => ({
  item_id: 'film',
  session_id: '',
  mode: 'hls_rendvik',
  reason: { message_key: 'playback.reason.adaptive' },
  causes: [],
  url: '/m/film',
  duration_s: 3600,
  start_s: 0,
  markers: [],
  audio_tracks: [],
  subtitle_tracks: [],
  ...plan,
})

/**
 * An error as the server's refusal would give it, to be listed among the answers of `setUp`.
 */
export const refused = (status: number, code: string, params = {}) =>
  new ApiError({ status, code, messageKey: `error.${code}`, params })

/**
 * Part of a plan is filled up by `aPlan`, an Error is thrown, and a promise keeps the start
 * waiting until the test settles it.
 */
type Answer = Partial<PlaybackPlan> | Error | Promise<Partial<PlaybackPlan>>

/** A controller over fake media, and a server that answers one start after the other; the last answer stays. */
export async function setUp(answers: Answer[], options?: PlaybackOpenOptions, more: Partial<PlaybackEnv> = {}) {
  const media = new FakeMedia()
  const starts: PlaybackStartRequest[] = []
  const sent: [call: string, body: Record<string, unknown>, keepalive?: boolean][] = []
  const events: string[] = []
  // `heard` is what a progress report is answered with; a promise there holds the answer back.
  const state = { online: true, status: 206, heard: true as boolean | Promise<boolean> }
  let tell: (online: boolean) => void = () => {}
  const controller = new PlaybackController({
    api: {
      async start(_item, request) {
        // Copied, so that later changes to the request do not alter what was recorded.
        starts.push(structuredClone(request))
        const session_id = `session ${starts.length}`
        // With two answers the first start takes one, and the second and all later starts get the
        // other.
        const answer = await (answers.length > 1 ? answers.shift() : answers[0])
        if (answer instanceof Error) throw answer
        // The session number counts starts, refused ones included. A plan starts where the request
        // asked, unless the answer says otherwise.
        return aPlan({ session_id, start_s: request.start_s ?? 0, ...answer })
      },
      async progress(_item, body, keepalive) {
        sent.push(['progress', { ...body }, keepalive])
        return state.heard
      },
      stop: async (_item, body, keepalive) => void sent.push(['stop', { ...body }, keepalive]),
      remember: async (_item, body) => void sent.push(['remember', { ...body }]),
    },
    media,
    connectivity: {
      online: () => state.online,
      subscribe(listener) {
        tell = listener
        return () => {}
      },
    },
    caps: async () => ({ video_codecs: ['h264'], audio_codecs: ['aac'], containers: ['mp4'] }),
    mediaUrl: (address) => `https://server${address}`,
    probeStatus: async () => state.status,
    fetchText: async () => 'WEBVTT',
    log: (event) => events.push(event),
    ...more,
  })
  const network = (online: boolean) => {
    // Set before the listener is told, since it may ask `online()` at once.
    state.online = online
    tell(online)
  }
  // Not awaited, because an answer may be a promise that the test settles only later. The pass of
  // zero seconds lets everything run that is already due.
  void controller.open('film', options)
  await pass(0)
  return { controller, media, starts, sent, events, state, network, show: () => controller.snapshot() }
}

/** Lets that much time pass, and everything that was due in it happen. */
export const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)
