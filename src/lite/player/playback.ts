import type { NowPlayingInfo } from '#core/hub/messages.ts'
import type { RemoteCommand } from '#playback/messages.ts'
import { ToldPlace } from '#playback/told-place.ts'
import { listen } from '../dom.ts'
import type { StartResult } from '../host.ts'
import type { Translate } from '../i18n.ts'
import { createTimer, every, type Scope, type Timer } from '../scope.ts'
import { alerts } from '../server/alerts.ts'
import { canPlay } from './caps.ts'
import type { Overlay } from './overlay.ts'
import { openSession, type Session, type StartRecord } from './session.ts'
import { Timeline } from './timeline.ts'

const START_MS = 10_000
const TICK_MS = 10_000
const STALLED_TICKS = 4
const FAILURE_MS = 3000

interface Surroundings {
  root: string
  t: Translate
  /** Ended by `onStop`. */
  scope: Scope
  overlay: Overlay
  /** The first call counts. */
  settle(result: StartResult): void
  onChange(): void
  /** `saved` is absent when nothing has played. */
  onStop(saved: Promise<void> | undefined): void
}

/** One title, from asking for its plan to its stop. */
export class Playback {
  #record: StartRecord
  #env: Surroundings
  #video: HTMLVideoElement
  #timeline: Timeline
  #startTimer: Timer
  #session: Session | undefined
  #told = new ToldPlace()
  /** Until there is a stream, the video cannot hold this wish itself. */
  #startsPaused: boolean
  /** What is to happen once the server has said where the film stands. */
  #waiting: (() => void)[] | undefined
  #hasStarted = false
  /** The present stream shows nothing yet. */
  #isLoading = true
  /** Until somebody presses a key, browsers play only without sound. */
  #isSilenced = false
  #isSaved = true
  #isFailing = false
  #stalls = 0
  #lastTick = -1

  constructor(record: StartRecord, env: Surroundings) {
    this.#record = record
    this.#env = env
    this.#video = env.overlay.video
    this.#startsPaused = record.paused === true
    this.#timeline = new Timeline(env.scope, this.#video, record.position_s, () => this.#afterReload())
    this.#startTimer = createTimer(env.scope)
    this.#startTimer.set(START_MS, () => this.#fail())
    this.#showHint()
    void this.#open()
  }

  get #duration(): number {
    return this.#session?.plan.duration_s ?? 0
  }

  get #isPaused(): boolean {
    return this.#session ? this.#video.paused : this.#startsPaused
  }

  now(): NowPlayingInfo {
    const { audio_index, sub_indexes } = this.#session?.tracks ?? this.#record
    return {
      item_id: this.#record.item_id,
      media: 'video',
      state: this.#isPaused ? 'paused' : 'playing',
      position_s: this.#timeline.position,
      duration_s: this.#duration,
      volume: this.#video.volume,
      muted: this.#video.muted,
      audio_index,
      sub_indexes,
      ...(this.#record.private === true && { private: true }),
    }
  }

  command({ action, position_s, delta_s, volume, muted }: RemoteCommand): void {
    if (action === 'stop') this.stop()
    else if (action === 'play' || action === 'pause') this.#setPaused(action === 'pause')
    else if (action === 'toggle') this.#setPaused(!this.#isPaused)
    else if (action === 'seek' && position_s !== undefined) {
      this.#told.confirmed()
      this.#seek(position_s)
    } else if (action === 'skip' && delta_s !== undefined) {
      this.#goOn(() => this.#seek(this.#timeline.target + delta_s))
    } else if (action === 'volume') this.#setVolume(volume, muted)
  }

  /** What a key or a tap asks for. */
  press(command: RemoteCommand): void {
    const { action } = command
    if (this.#isSilenced && (action === 'toggle' || action === 'play')) this.#setVolume(undefined, false)
    // While the picture is black, people press OK again to start the film, not to pause it.
    else if (action !== 'toggle' || !this.#isLoading) this.command(command)
  }

  stop(position = this.#timeline.target): void {
    if (!this.#env.scope.live()) return
    this.#env.settle('failed')
    const closed = this.#session?.close(this.#isNews(position, 'paused') ? position : undefined)
    this.#env.onStop(this.#hasStarted ? closed : undefined)
  }

  async #open(): Promise<void> {
    const { root, scope, settle } = this.#env
    const session = await openSession(root, this.#record)
    if (typeof session === 'string') {
      if (session === 'updating' && scope.live()) alerts.showServerUpdating()
      settle(session)
      return this.stop()
    }
    if (!scope.live()) return session.close()
    this.#session = session
    const { plan } = session
    if (plan.mode.startsWith('hls') && !canPlay('application/vnd.apple.mpegurl')) return this.#fail()

    this.#follow()
    this.#timeline.load(root + plan.url, plan)
    this.#showTime()
    every(scope, TICK_MS, () => this.#tick())
    if (!this.#startsPaused) void this.#play(() => this.#fail())
  }

  #follow(): void {
    const on = (type: string, task: () => void) => this.#env.scope.own(listen(this.#video, type, task))
    on('canplay', () => this.#video.paused && this.#ready())
    on('playing', () => this.#ready())
    for (const type of ['play', 'pause', 'seeked']) {
      on(type, () => {
        this.#env.overlay.wake()
        this.#report()
      })
    }
    // A headset or a lock screen starts the video without a command, and is a viewer all the same.
    on('play', () => this.#goOn(() => {}))
    on('timeupdate', () => this.#showTime())
    on('ended', () => this.stop())
    on('error', () => this.#fail())
  }

  #ready(): void {
    this.#startTimer.clear()
    this.#isLoading = false
    this.#showHint()
    if (this.#hasStarted) return
    this.#hasStarted = true
    this.#env.overlay.wake()
    this.#env.settle(undefined)
    this.#report()
  }

  async #play(onRefused: () => void): Promise<void> {
    try {
      await this.#video.play()
    } catch (error) {
      const { name } = error as Error
      // A pause or the next stream came in between.
      if (name === 'AbortError' || !this.#env.scope.live()) return
      if (name !== 'NotAllowedError' || this.#video.muted) return onRefused()
      this.#video.muted = true
      this.#isSilenced = true
      this.#showHint()
      return this.#play(onRefused)
    }
  }

  #setPaused(paused: boolean): void {
    if (!this.#session) this.#startsPaused = paused
    else if (paused) {
      const pause = () => this.#video.pause()
      pause()
      this.#waiting?.push(pause)
    } else this.#goOn(() => this.#resume())
  }

  #resume(): void {
    // A new stream plays once it is there.
    if (this.#timeline.target === this.#timeline.position) void this.#play(() => this.#fail())
  }

  /**
   * The door for all that goes on from where the film stands: after a long silence the server is asked first. Without a
   * task, it just plays on.
   */
  #goOn(task?: () => void): void {
    if (this.#waiting) {
      if (task) this.#waiting.push(task)
    } else if (!this.#session || !this.#told.isOld) task?.()
    else void this.#ask(this.#session, task ? [task] : [])
  }

  async #ask(session: Session, tasks: (() => void)[]): Promise<void> {
    this.#waiting = tasks
    const place = await session.place()
    if (!this.#env.scope.live()) return
    this.#waiting = undefined
    if (place !== undefined) {
      const isOvertaken = !this.#told.isFromHere(place)
      this.#told.known(place)
      if (isOvertaken && place > 0) this.#seek(place)
      else if (isOvertaken) {
        // Watched to its end elsewhere, it plays on only for a viewer; that it stands still here would undo the mark.
        this.#told.known(this.#timeline.position, 'paused')
        if (tasks.length === 0) this.#video.pause()
      }
    }
    for (const task of tasks) task()
  }

  #setVolume(volume = this.#video.volume, muted = this.#video.muted): void {
    const wasPaused = this.#video.paused
    this.#video.volume = volume
    this.#video.muted = muted
    this.#isSilenced &&= muted
    this.#showHint()
    // Where nobody has pressed a key yet, a browser stops the film when another device turns its sound on.
    if (this.#video.paused && !wasPaused) void this.#play(() => this.#fail())
    this.#env.onChange()
  }

  #seek(target: number): void {
    if (this.#duration > 0 && target >= this.#duration) this.stop(this.#duration)
    else {
      this.#timeline.seek(Math.max(0, target))
      this.#showTime()
    }
  }

  #afterReload(): void {
    this.#isLoading = true
    this.#showHint()
    this.#stalls = 0
    this.#startTimer.set(START_MS, () => this.stop())
    void this.#play(() => this.stop())
  }

  /** Says what matters most now. */
  #showHint(): void {
    const { overlay, t } = this.#env
    if (this.#isFailing) overlay.setHint(t('liteplay.error'))
    else if (this.#isSilenced) overlay.setHint(t('liteplay.unmute'))
    else if (this.#isLoading) overlay.setHint(t('liteplay.loading'))
    else overlay.setHint(this.#isSaved ? '' : t('liteplay.progress'))
  }

  #showTime(): void {
    this.#env.overlay.showTime(this.#timeline.target, this.#duration)
  }

  #tick(): void {
    const { position } = this.#timeline
    const isFrozen = !this.#isLoading && !this.#video.paused && position === this.#lastTick
    this.#stalls = isFrozen ? this.#stalls + 1 : 0
    this.#lastTick = position
    if (this.#stalls >= STALLED_TICKS) this.#fail()
    else this.#report()
    if (!this.#video.paused) this.#goOn()
  }

  /** What never played must not move the place where the viewer left off, nor what may be older than the server's. */
  #isNews(position: number, state: string): boolean {
    return this.#hasStarted && !this.#told.isOld && !this.#told.has(position, state)
  }

  #report(): void {
    const { position } = this.#timeline
    const { paused } = this.#video
    const state = paused ? 'paused' : 'playing'
    if (this.#session && this.#isNews(position, state)) {
      const heard = this.#session.report(position, paused)
      void this.#told.tell(heard, position, state)
      void heard.then((isSaved) => {
        this.#isSaved = isSaved
        this.#showHint()
      })
    }
    this.#env.onChange()
  }

  #fail(): void {
    if (this.#isFailing) return
    this.#isFailing = true
    void alerts.confirmLoss()
    if (this.#hasStarted) {
      this.#showHint()
      createTimer(this.#env.scope).set(FAILURE_MS, () => this.stop())
    } else this.stop()
  }
}
