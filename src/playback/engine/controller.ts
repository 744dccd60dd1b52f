import type { MediaCaps } from '#core/media/records.ts'
import type { PlaybackPlan } from '../records.ts'
import { beyondHole, bufferAhead } from './buffer.ts'
import { END_MARGIN_S, FilmPlace } from './film-place.ts'
import type { Media, MediaEvent } from './media.ts'
import { type GoingOn, isOriginal, ladderOf, type PlanReason, startRequest } from './plan.ts'
import type { Log, MediaState, PlaybackEnv, PlaybackOpenOptions, PlaybackSnapshot, PlaybackStatus } from './playback.ts'
import { type PlaybackPolicy, playbackPolicy } from './policy.ts'
import { type Quality, qualityChange, qualityOptions } from './quality.ts'
import { Recovery } from './recovery.ts'
import { Reports } from './reports.ts'
import { RenditionStepper } from './stepper.ts'
import { Tracks } from './tracks.ts'

const TICK_MS = 1000
const MAX_TIMER_MS = 86_400_000
/** Whoever looks for a scene jumps more than once. */
const JUMPED_MS = 1000
/** Media that stands still has not reached the next line when its time comes. */
const CUE_MS = 20
/** A larger advance between two time events is a jump. */
const PLAYED_STEP_S = 5
const OFFLINE_BUFFER_S = 0.5
const FALLBACK_CAPS: MediaCaps = { video_codecs: ['h264'], audio_codecs: ['aac'], containers: ['mp4'] }

const round = (value: number) => Math.round(value * 10) / 10
const known = (seconds = 0) => (Number.isFinite(seconds) && seconds > 0 ? seconds : 0)

/**
 * Plays one item from `open` to `close`. It asks for plans, has their media loaded and carries out the commands. The
 * rest is in its parts:
 *
 * - `film-place.ts` knows where the film stands, also while its media is elsewhere or still to come;
 * - `plan.ts` words the request for a plan, `quality.ts` says what a choice of quality means for it;
 * - `tracks.ts` has the chosen sound and subtitles, `sidecars.ts` the subtitle files that are drawn over the picture;
 * - `stepper.ts` changes the size of a converted film when the connection gets slower or faster;
 * - `reports.ts` tells the server where the film is, and knows when the server has to be asked first;
 * - `recovery.ts` decides what a failed start, a media error or a stall means, and when to try again.
 */
export class PlaybackController {
  #env: PlaybackEnv
  #media: Media
  #policy: PlaybackPolicy
  #log: Log
  #place: FilmPlace
  #recovery: Recovery
  #tracks: Tracks
  #reports: Reports | undefined
  #listeners = new Set<(snapshot: PlaybackSnapshot) => void>()
  #undo: (() => void)[] = []

  #itemId = ''
  #options: PlaybackOpenOptions = {}
  #caps = FALLBACK_CAPS
  #plan: PlaybackPlan | undefined
  /** Counts the requests for a plan; what belongs to an older one is dropped. */
  #generation = 0
  #renewal: ReturnType<typeof setTimeout> | undefined
  #cue: ReturnType<typeof setTimeout> | undefined
  #jumped: ReturnType<typeof setTimeout> | undefined
  /** The plan is to be renewed as soon as that interrupts nothing. */
  #stale = false
  #suspended = false
  #closed = false
  #error: PlaybackSnapshot['error']

  #mediaState: MediaState = 'loading'
  #loaded = false
  #wantPlay = true
  #autoplayBlocked = false
  #seeking = false

  #played = 0
  #playedFrom: number | undefined
  #holeAt: number | undefined
  /** Of a piece that no plan has brought: the next one plays without it. */
  #holeS: number | undefined

  #version: string | undefined
  #quality: Quality = 'auto'
  /** Converted only because the viewer chose a quality. */
  #forced = false
  #stepper: RenditionStepper | undefined

  constructor(env: PlaybackEnv) {
    this.#env = env
    this.#media = env.media
    this.#policy = playbackPolicy(env.policy)
    this.#log = env.log ?? (() => {})
    this.#place = new FilmPlace(env.media)
    this.#tracks = new Tracks(env, this.#log, () => this.#emit())
    this.#recovery = new Recovery(
      {
        plan: () => this.#plan,
        position: () => this.#place.now,
        loaded: () => this.#loaded,
        arrived: () => this.#media.buffered().length > 0,
        complete: () => this.#isBufferedToEnd(),
        buffering: () => this.#mediaState === 'buffering',
        native: () => this.#media.native,
        online: () => env.connectivity.online(),
        probe: (plan) => env.probeStatus(env.mediaUrl(plan.url)),
        hold: () => this.#place.hold(),
        replan: (reason) => void this.#replan(reason),
        leaveOut: (seconds) => {
          this.#holeS = seconds
          void this.#replan('hole')
        },
        resume: () => {
          if (this.#media.resumeLoading(this.#place.kept)) this.#restartMedia()
        },
        recoverMedia: (attempt) => {
          this.#place.hold()
          const started = this.#media.recoverMedia(attempt)
          if (started) this.#restartMedia()
          return started
        },
        fail: (error) => {
          this.#error = error
          this.#emit()
        },
        changed: () => this.#emit(),
      },
      this.#policy,
      this.#log,
    )
  }

  /** Settles when the media of the first plan is on its way, or has failed. */
  async open(itemId: string, options: PlaybackOpenOptions = {}): Promise<void> {
    this.#itemId = itemId
    this.#options = options
    this.#tracks.choice = { ...options.choice }
    this.#tracks.languages = options.subtitleLangs ?? []
    this.#wantPlay = options.autoplay !== false
    this.#place.opened(options.startS)
    this.#reports = new Reports(this.#env, itemId, options.private === true)
    // To open a title is not to watch it.
    if (options.startS !== undefined) this.#reports.told.known(options.startS)

    const tick = setInterval(() => this.#tick(), TICK_MS)
    const progress = setInterval(() => {
      if (this.#wantPlay && !this.#media.paused) this.#report()
    }, this.#policy.progressIntervalMs)
    this.#undo = [
      this.#media.subscribe((event) => this.#onMedia(event)),
      this.#env.connectivity.subscribe((online) => this.#onNetwork(online)),
      () => clearInterval(tick),
      () => clearInterval(progress),
      () => clearTimeout(this.#renewal),
      () => clearTimeout(this.#cue),
      () => clearTimeout(this.#jumped),
    ]

    try {
      this.#caps = await this.#env.caps()
    } catch (error) {
      this.#log('caps-failed', { message: String(error) })
    }
    await this.#replan('open')
  }

  /** Ends the session for good; settles when the server has heard of it. `unsaid` keeps where watching stopped. */
  async close(unsaid = false): Promise<void> {
    if (this.#closed) return
    if (unsaid && this.#plan) this.#reports?.discard(this.#plan)
    const ended = unsaid ? undefined : this.#endSession()
    this.#closed = true
    this.#generation++
    this.#tracks.clear()
    this.#recovery.close()
    for (const undo of this.#undo) undo()
    this.#media.destroy()
    this.#listeners.clear()
    await ended
  }

  /** The browser puts the page aside and may bring it back as it is. */
  suspend(): void {
    if (this.#closed || this.#suspended) return
    this.#suspended = true
    this.#wantPlay = false
    this.#media.pause()
    clearTimeout(this.#jumped)
    void this.#endSession()
    this.#emit()
  }

  /** Goes on, paused, where another device has come to since. */
  async restore(): Promise<void> {
    if (!this.#suspended) return
    this.#suspended = false
    this.#place.leftToServer()
    await this.#replan('restore')
  }

  subscribe(listener: (snapshot: PlaybackSnapshot) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Nothing was heard for long: only the server can say where to go on. */
  get placeIsOld(): boolean {
    return this.#reports?.told.isOld === true
  }

  snapshot(): PlaybackSnapshot {
    const plan = this.#plan
    const position = this.#place.now
    return {
      status: this.#status(),
      position,
      startKnown: this.#place.startKnown,
      wantsPlay: this.#wantPlay,
      duration: this.#duration(),
      played: this.#played,
      buffered: this.#media.buffered(),
      bufferAhead: this.#bufferAhead(),
      mode: plan?.mode,
      plan,
      qualities: plan ? qualityOptions(plan, this.#media.levels(), this.#forced) : [],
      quality: this.#quality,
      height: this.#height(),
      audioTracks: plan?.audio_tracks ?? [],
      subtitleTracks: plan?.subtitle_tracks ?? [],
      ...this.#tracks.at(position),
      switching: this.#place.switching,
      autoplayBlocked: this.#autoplayBlocked,
      error: this.#error,
    }
  }

  // Commands

  play(): void {
    this.#wantPlay = true
    this.#autoplayBlocked = false
    if (this.#error) {
      this.#error = undefined
      void this.#replan('retry-error')
      return
    }
    if (this.#mediaState === 'ended') this.seek(0)
    if (this.#stale) void this.#replan('renew')
    else if (this.#mayGoOn()) void this.#startMedia()
    this.#emit()
  }

  pause(): void {
    this.#wantPlay = false
    this.#media.pause()
    this.#report()
    if (this.#stale && !this.#place.switching) void this.#replan('renew')
    this.#emit()
  }

  toggle(): void {
    if (this.#wantPlay && !this.#media.paused) this.pause()
    else this.play()
  }

  seek(seconds: number): void {
    this.#reports?.told.confirmed()
    this.#goTo(seconds)
  }

  skip(delta: number): void {
    if (this.#mayGoOn() && this.#place.startKnown) this.#goTo(this.#place.now + delta)
    else this.#place.skipped(delta)
  }

  #goTo(seconds: number): void {
    const { switching } = this.#place
    const target = this.#place.sought(seconds, this.#duration(), switching || this.#stale)
    this.#stepper?.reset()
    clearTimeout(this.#jumped)
    this.#jumped = setTimeout(() => this.#report(), JUMPED_MS)
    // Seeking on and on, as with a held key, is no stall.
    this.#recovery.watch(false)
    if (this.#mediaState === 'ended') this.#mediaState = this.#wantPlay ? 'buffering' : 'paused'
    if (this.#stale && !switching) {
      void this.#replan('renew')
      return
    }
    // Media that is still to come starts there by itself.
    if (this.#plan && !switching) this.#media.seek(target)
    this.#emit()
  }

  setPrivate(value: boolean): void {
    if (!this.#reports || value === this.#reports.private) return
    this.#reports.private = value
    if (this.#mayGoOn()) this.#report()
  }

  setQuality(choice: Quality): void {
    const plan = this.#plan
    const change = plan && qualityChange(plan, choice, this.#forced)
    if (!change) return
    this.#quality = choice
    this.#forced = change.forced
    if (change.replan) void this.#replan('quality')
    else if (plan.mode === 'hls_rendvik') this.#pinLevel()
    this.#emit()
  }

  /** `auto` leaves the choice of the file to the server. */
  setVersion(id: string): void {
    if (!this.#plan || id === (this.#plan.version_choice ?? 'auto')) return
    this.#version = id
    this.#quality = 'auto'
    this.#forced = false
    void this.#replan('version')
  }

  setAudio(index: number): void {
    const plan = this.#plan
    const place = plan?.audio_tracks.findIndex((track) => track.index === index) ?? -1
    if (!plan || place < 0 || index === this.#tracks.choice.audioIndex) return
    this.#tracks.choice.audioIndex = index
    this.#tracks.remember(this.#itemId, plan)
    const inStream = plan.mode === 'hls_rendvik' && plan.audio_tracks[place]?.delivery === 'in_stream'
    // An element that plays the stream by itself cannot be told which sound to take.
    if (inStream && !this.#media.native) {
      this.#media.setAudioRendition(place)
      const audio_tracks = plan.audio_tracks.map((track) => ({ ...track, selected: track.index === index }))
      this.#plan = { ...plan, audio_tracks }
      this.#emit()
    } else void this.#replan('audio')
  }

  /** The main subtitle, or null for none at all. */
  setSubtitle(index: number | null): void {
    if (this.#plan) this.#chooseSubtitles(this.#plan, this.#tracks.withPrimary(this.#plan, index))
  }

  setSecondarySubtitle(index: number | null): void {
    if (this.#plan) this.#chooseSubtitles(this.#plan, this.#tracks.withSecondary(this.#plan, index))
  }

  retrySubtitles(): void {
    if (this.#plan) this.#tracks.retryFailed(this.#plan)
    this.#emit()
  }

  #chooseSubtitles(plan: PlaybackPlan, indexes: number[] | undefined): void {
    if (!indexes || this.#tracks.isShown(indexes)) return
    const shown = this.#tracks.chooseSubtitles(plan, indexes)
    this.#tracks.remember(this.#itemId, plan)
    if (shown) this.#emit()
    else void this.#replan('subtitle')
  }

  // Plans

  /**
   * The door for all that goes on from where the film stands: after a long silence the server is asked first, and what
   * was wanted follows its answer.
   */
  #mayGoOn(reason: GoingOn = 'viewer-goes-on'): boolean {
    // Without a network there is nobody to ask, and what is there may be seen.
    if (!this.placeIsOld || !this.#env.connectivity.online()) return true
    if (!this.#place.switching) void this.#replan(reason)
    return false
  }

  /** With a `step`, the height of an automatic change: the old plan plays on if the server refuses. */
  async #replan(reason: PlanReason, step?: number): Promise<void> {
    if (this.#closed) return
    const old = this.#plan
    const mayStay = (reason === 'viewer-goes-on' || reason === 'film-goes-on') && this.#loaded && !this.#stale
    const generation = ++this.#generation
    if (old && this.placeIsOld) this.#place.leftToServer()
    const from = this.#place.planAsked()
    const { startKnown } = this.#place
    this.#stale = false
    this.#recovery.cancelRetry()
    this.#emit()
    this.#log('plan', { reason, position: from })

    const otherVersion =
      old !== undefined && this.#version !== undefined && this.#version !== (old.version_choice ?? 'auto')
    const measured = this.#loaded ? this.#media.bandwidthEstimate() : undefined
    const request = startRequest({
      caps: this.#caps,
      startS: startKnown ? from : undefined,
      versionId: this.#version,
      deviceName: this.#env.deviceName,
      bandwidthBps: measured ?? this.#env.bandwidthHint?.(),
      choice: this.#tracks.choice,
      audioLangs: this.#options.audioLangs,
      subtitleLangs: this.#options.subtitleLangs,
      renditionHeight: step ?? (otherVersion ? undefined : this.#wantedHeight()),
      forceTranscode: this.#forced,
      preferOriginal: this.#quality === 'original' && old?.original_audio_converted,
    })

    let plan: PlaybackPlan
    try {
      plan = await this.#env.api.start(this.#itemId, request)
    } catch (error) {
      if (generation === this.#generation) this.#startFailed(error, step !== undefined)
      return
    }
    if (generation !== this.#generation) {
      this.#reports?.discard(plan)
      return
    }
    const stands = this.#standsAt(plan)
    if (stands === 'nowhere') {
      // Somebody may have watched it to its end: it stays where it is, and plays on only for a viewer.
      if (reason === 'film-goes-on') this.pause()
      this.#reports?.watched(from)
    } else if (!startKnown) this.#reports?.told.known(plan.start_s)

    if (mayStay && stands !== 'elsewhere') this.#stay(plan)
    else {
      // Another version has the scene at its own place.
      const isMoved = stands === 'elsewhere' || (otherVersion && stands === 'here')
      await this.#apply(plan, this.#place.planArrived(plan.start_s, this.#duration(plan), isMoved), step)
    }
    // Before the server had answered, nothing could be told.
    if (old && !startKnown) this.#report()
  }

  /** Where the server has the film, seen from here. It has no place for one that is new or was watched to its end. */
  #standsAt(plan: PlaybackPlan): 'here' | 'elsewhere' | 'nowhere' {
    // Whoever has chosen a place, even while the server was asked, goes on there.
    if (this.#place.startKnown || this.#reports?.told.isFromHere(plan.start_s)) return 'here'
    return plan.start_s > 0 ? 'elsewhere' : 'nowhere'
  }

  /** Nobody has watched on elsewhere: the film plays on without loading anew. */
  #stay(plan: PlaybackPlan): void {
    // A stored copy keeps its session.
    if (plan.session_id !== this.#plan?.session_id) this.#reports?.discard(plan)
    this.#oldGoesOn(true)
    // What has ended meanwhile would start over.
    if (this.#wantPlay && !this.#media.ended) void this.#startMedia()
    this.#emit()
  }

  #oldGoesOn(answered: boolean): void {
    const target = this.#place.oldGoesOn(this.#duration(), answered)
    if (this.#loaded && target !== undefined) this.#media.seek(target)
  }

  #startFailed(error: unknown, optional: boolean): void {
    const playing = this.#loaded ? this.#plan?.rendition : undefined
    this.#oldGoesOn(false)
    if (optional && playing) this.#stepper?.switched(playing, performance.now())
    else this.#recovery.startFailed(error)
    this.#emit()
  }

  async #apply(plan: PlaybackPlan, startS: number, step?: number): Promise<void> {
    const generation = this.#generation
    const old = this.#plan
    this.#plan = plan
    this.#error = undefined
    this.#stale = this.#loaded = this.#seeking = false
    this.#playedFrom = this.#holeAt = undefined
    this.#mediaState = 'loading'
    this.#recovery.planApplied()
    this.#tracks.follow(plan)
    this.#followLadder(plan, old, step)
    this.#followQuality(plan)
    this.#scheduleRenewal(plan)
    this.#emit()

    const holeS = this.#holeS
    this.#holeS = undefined
    let failure: unknown
    try {
      const url = this.#env.mediaUrl(plan.url)
      await this.#media.load({ kind: plan.mode === 'direct' ? 'direct' : 'hls', url, startS, holeS })
    } catch (error) {
      failure = error
    }
    if (generation !== this.#generation) return
    const target = this.#place.mediaCame()
    if (failure) {
      this.#error = { key: 'player.error.media' }
      this.#log('load-failed', { message: String(failure) })
    } else {
      if (target !== undefined) this.#media.seek(target)
      if (this.#wantPlay) void this.#startMedia()
      else this.#mediaState = 'paused'
    }
    this.#emit()
  }

  /** The height to go on with; an adaptive stream brings them all. */
  #wantedHeight(): number | undefined {
    const plan = this.#plan
    if (!plan || (plan.mode === 'hls_rendvik' && !isOriginal(plan))) return
    if (typeof this.#quality === 'number') return this.#quality
    return plan.mode === 'hls_engine' && !isOriginal(plan) ? plan.rendition?.height : undefined
  }

  #followLadder(plan: PlaybackPlan, old: PlaybackPlan | undefined, step: number | undefined): void {
    const { rendition } = plan
    if (plan.mode !== 'hls_engine' || !rendition || isOriginal(plan)) {
      this.#stepper = undefined
      return
    }
    if (!this.#stepper || old?.version_id !== plan.version_id) {
      this.#stepper = new RenditionStepper(ladderOf(plan), rendition)
    }
    if (old) this.#stepper.switched(rendition, performance.now(), step)
  }

  /** The server decides in the end what the choice came to. */
  #followQuality(plan: PlaybackPlan): void {
    if (isOriginal(plan)) {
      this.#quality = 'original'
      this.#forced = false
    } else if (this.#quality === 'original') {
      this.#quality = 'auto'
    } else if (this.#quality !== 'auto' && plan.mode === 'hls_engine' && plan.rendition) {
      this.#quality = plan.rendition.height
    }
  }

  /** A plan that is valid for less than the margin, or for an unknown time, is not renewed. */
  #scheduleRenewal({ expires_in_s, expires_at = '' }: PlaybackPlan): void {
    clearTimeout(this.#renewal)
    const validMs = expires_in_s === undefined ? Date.parse(expires_at) - Date.now() : expires_in_s * 1000
    const leftMs = validMs - this.#policy.renewMarginMs
    if (leftMs > 0 && Number.isFinite(leftMs)) this.#renewAt(performance.now() + leftMs)
  }

  #renewAt(due: number): void {
    const left = due - performance.now()
    this.#renewal = setTimeout(
      () => {
        if (left > MAX_TIMER_MS) this.#renewAt(due)
        // A running film is not interrupted: its plan is renewed at the next pause, seek or play.
        else if (this.#wantPlay || this.#place.switching || this.#mediaState === 'ended') this.#stale = true
        else void this.#replan('renew')
      },
      Math.min(left, MAX_TIMER_MS),
    )
  }

  // Media

  async #startMedia(): Promise<void> {
    try {
      await this.#media.play()
    } catch (error) {
      const name = error instanceof Error ? error.name : ''
      // Interrupted by a load, which starts the media itself.
      if (this.#closed || name === 'AbortError') return
      if (name !== 'NotAllowedError') return this.#log('play-failed', { message: String(error) })
      this.#autoplayBlocked = true
      this.#wantPlay = false
      this.#mediaState = 'paused'
      this.#emit()
    }
  }

  /** Media that loads afresh is paused. */
  #restartMedia(): void {
    this.#place.mediaRestarted()
    if (this.#wantPlay) void this.#startMedia()
  }

  #onMedia(event: MediaEvent): void {
    switch (event.type) {
      case 'time':
        this.#onTime()
        break
      case 'playing':
        this.#place.mediaFound()
        this.#mediaState = 'playing'
        this.#recovery.playing()
        break
      case 'waiting':
        this.#mediaState = 'buffering'
        break
      case 'pause':
        this.#onPause()
        break
      case 'play':
        if (this.#mediaState === 'paused') this.#mediaState = 'buffering'
        // Pressed on the browser's own controls, a headset or a lock screen.
        if (!this.#wantPlay && !this.#media.paused) this.play()
        break
      case 'ended':
        this.#mediaState = 'ended'
        this.#report()
        break
      case 'seeking':
        this.#seeking = true
        this.#holeAt = this.#playedFrom = undefined
        this.#stepper?.reset()
        break
      case 'seeked':
        this.#seeking = false
        if (this.#loaded) this.#place.mediaFound()
        break
      case 'loaded':
        this.#loaded = true
        this.#recovery.loaded('loaded')
        if (this.#plan?.mode === 'hls_rendvik') this.#prepareAdaptive(this.#plan)
        break
      case 'loadOk':
        this.#recovery.loaded('load')
        break
      case 'levelSwitched':
        this.#log('level', {
          height: this.#media.levels()[event.level]?.height,
          estimate_bps: Math.round(this.#media.bandwidthEstimate() ?? 0),
          ahead_s: round(this.#bufferAhead()),
          position_s: round(this.#media.position),
        })
        break
      case 'error':
        this.#recovery.mediaError(event)
        break
    }
    this.#emit()
  }

  #onTime(): void {
    const { position, paused } = this.#media
    const far = this.#place.mediaMoved()
    const starting = this.#mediaState === 'buffering' || this.#mediaState === 'loading'
    if (starting && !paused && far) this.#mediaState = 'playing'

    const advance = position - (this.#playedFrom ?? position)
    const counts = this.#mediaState === 'playing' && !this.#seeking && !this.#place.switching
    if (counts && advance > 0 && advance <= PLAYED_STEP_S) this.#played += advance
    this.#playedFrom = position
  }

  #onPause(): void {
    if (!this.#media.paused) return
    if (this.#mediaState !== 'ended') this.#mediaState = 'paused'
    if (!this.#wantPlay || !this.#loaded) return
    // The end of the old media is nobody's wish: the new one plays the last of the film, and the next episode follows.
    if (this.#place.switching && this.#media.ended) return
    // Paused by a media key or by the browser: that counts as the viewer's wish.
    this.#wantPlay = false
    this.#report()
  }

  /** An adaptive stream brings all its sizes and sounds; the choice among them is made here. */
  #prepareAdaptive(plan: PlaybackPlan): void {
    if (this.#quality !== 'auto') this.#pinLevel()
    const place = plan.audio_tracks.findIndex(({ selected }) => selected)
    if (place > 0 && place < this.#media.audioRenditionCount()) this.#media.setAudioRendition(place)
  }

  #pinLevel(): void {
    const levels = this.#media.levels().filter(({ height }) => height === this.#quality)
    const best = levels.sort((a, b) => b.bitrateBps - a.bitrateBps)[0]
    if (this.#quality === 'auto') this.#media.pinLevel(-1)
    else if (best) this.#media.pinLevel(best.index)
  }

  #onNetwork(online: boolean): void {
    if (online) this.#recovery.online()
    else this.#recovery.offline()
    this.#emit()
  }

  // Each second

  #tick(): void {
    if (!this.#plan || this.#place.switching || this.#error) return
    const { failing } = this.#recovery
    if (this.#wantPlay && this.#mediaState !== 'ended' && !failing && !this.#mayGoOn('film-goes-on')) return
    this.#recovery.watch(this.#wantPlay && this.#mediaState === 'buffering' && this.#loaded)
    this.#crossHole()
    this.#stepRendition()
    if (this.#recovery.troubled) this.#emit()
  }

  /** Jumps over a small gap that playback has stood at for two ticks while nothing comes to fill it. */
  #crossHole(): void {
    const { position, paused } = this.#media
    const stuck = this.#wantPlay && this.#mediaState === 'buffering' && !paused && !this.#seeking
    const target = stuck && !this.#media.loadingAt(position) ? beyondHole(this.#media.buffered(), position) : undefined
    if (target === undefined || this.#holeAt !== position) {
      this.#holeAt = target === undefined ? undefined : position
      return
    }
    this.#holeAt = undefined
    this.#log('cross-hole', { from: position, to: target })
    this.#place.jumped(target)
    this.#media.seek(target)
  }

  #stepRendition(): void {
    const { troubled, planOwed } = this.#recovery
    const steady = this.#wantPlay && this.#mediaState === 'playing' && !troubled && !planOwed
    if (!steady || this.#quality !== 'auto') this.#stepper?.reset()
    else this.#followConnection()
  }

  #followConnection(): void {
    const ahead = this.#bufferAhead()
    const rung = this.#stepper?.sample(performance.now(), ahead, this.#media.bandwidthEstimate())
    if (!rung) return
    const direction = rung.height > (this.#plan?.rendition?.height ?? 0) ? 'up' : 'down'
    this.#log('engine-step', { direction, height: rung.height })
    void this.#replan(`step-${direction}`, rung.height)
  }

  // State

  #duration(plan = this.#plan): number {
    return known(plan?.duration_s) || (this.#media.growing ? 0 : known(this.#media.duration))
  }

  #bufferAhead(): number {
    return bufferAhead(this.#media.buffered(), this.#media.position)
  }

  #isBufferedToEnd(): boolean {
    const { position, duration, growing } = this.#media
    const end = (growing ? 0 : known(duration)) || this.#duration()
    return end > 0 && position + this.#bufferAhead() >= end - END_MARGIN_S
  }

  /** Of the converted picture on the screen. */
  #height(): number | undefined {
    const plan = this.#plan
    if (!plan || isOriginal(plan)) return
    if (plan.mode === 'hls_engine') return plan.rendition?.height
    return this.#media.levels()[this.#media.currentLevel()]?.height
  }

  #status(): PlaybackStatus {
    const { cutOff, failing } = this.#recovery
    if (this.#error) return 'error'
    if (this.#place.switching && !failing) return 'loading'
    if (this.#mediaState === 'ended') return 'ended'
    if (cutOff) {
      if (this.#mediaState === 'paused' || !this.#wantPlay) return 'paused'
      return this.#mediaState === 'playing' && this.#bufferAhead() > OFFLINE_BUFFER_S ? 'offline' : 'waiting'
    }
    if (!this.#wantPlay && this.#mediaState !== 'loading') return 'paused'
    return this.#mediaState
  }

  #report(): void {
    if (!this.#plan || this.#closed) return
    const paused = !this.#wantPlay || this.#media.paused
    this.#reports?.progress(this.#plan, { position: this.#place.now, duration: this.#duration(), paused })
  }

  async #endSession(): Promise<void> {
    const progress = { position: this.#place.now, duration: this.#duration() }
    if (this.#plan) await this.#reports?.end(this.#plan, progress)
  }

  #emit(): void {
    if (this.#closed || this.#listeners.size === 0) return
    const snapshot = this.snapshot()
    for (const listener of this.#listeners) listener(snapshot)
    this.#awaitCue(snapshot)
  }

  /** An element tells its time too seldom for lines that come and go. */
  #awaitCue({ status, position }: PlaybackSnapshot): void {
    clearTimeout(this.#cue)
    const next = this.#tracks.nextChange(position)
    if (status !== 'playing' || !Number.isFinite(next)) return
    this.#cue = setTimeout(() => this.#emit(), Math.min(MAX_TIMER_MS, Math.max(CUE_MS, (next - position) * 1000)))
  }
}
