import { ApiError, type Message } from '#core/api/errors.ts'
import type { PlaybackPlan } from '../records.ts'
import type { MediaErrorEvent } from './media.ts'
import type { Remedy } from './plan.ts'
import type { Log } from './playback.ts'
import type { PlaybackPolicy } from './policy.ts'

const START_RETRIES = 8
const MAX_SERVER_WAIT_S = 30
/** The address of the media is no longer valid, or never was. */
const GONE = [403, 404, 410]
/** Media that is gone again this near and this soon has a hole there; its address has not just expired. */
const SAME_PLACE_S = 2
const SOON_MS = 60_000
const HOLES_APART_S = 30
/** The device may be wrong about having no network. */
const LOADS_WHILE_OFFLINE = 3

/** The playback that is kept alive. */
export interface Playback {
  plan(): PlaybackPlan | undefined
  position(): number
  /** The media of the plan has loaded. */
  loaded(): boolean
  /** There is something of it to play. */
  arrived(): boolean
  /** Everything up to its end is buffered. */
  complete(): boolean
  buffering(): boolean
  /** The element loads the address itself. */
  native(): boolean
  online(): boolean
  /** The status of the media's address, 0 without an answer. */
  probe(plan: PlaybackPlan): Promise<number>
  /** Keeps the position while the media may lose it. */
  hold(): void
  replan(reason: Remedy): void
  /** Like `replan`, but the film goes on without the piece that is missing there. */
  leaveOut(seconds: number): void
  /** Loads again from the held position. */
  resume(): void
  /** False when the media cannot be recovered. */
  recoverMedia(attempt: number): boolean
  fail(error: Message): void
  changed(): void
}

/** A proxy's page instead of the server's own refusal, or a server that asks for patience. */
const isPassing = ({ status, code }: ApiError) => status === 429 || (status >= 500 && code === 'unexpected_response')

/** Decides what a failed start, a media error or a stall means, and when to try again. */
export class Recovery {
  #playback: Playback
  #policy: PlaybackPolicy
  #log: Log

  /** Loading fails, and a retry is on its way. */
  #failing = false
  /** The network was lost or failed; the buffer may still play. */
  #degraded = false
  /** The trouble is an answer of the server, so the network is not to blame. */
  #answered = false
  /** The next retry has to ask for a new plan. */
  #planOwed = false
  #closed = false

  #retry: ReturnType<typeof setTimeout> | undefined
  #attempt = 0
  #startRetries = 0
  #mediaRecoveries = 0
  #rebuilds = 0
  #loadsWhileOffline = 0
  /** Where and when the media was last gone, and how many new plans in a row have failed there. */
  #lastGone: { position: number; at: number; repeats: number } | undefined

  /** The last piece that the film went on without. */
  #holeS = Number.NEGATIVE_INFINITY

  #stalledSince: number | undefined
  #stallStage = 0

  constructor(playback: Playback, policy: PlaybackPolicy, log: Log) {
    this.#playback = playback
    this.#policy = policy
    this.#log = log
  }

  get failing(): boolean {
    return this.#failing
  }
  get troubled(): boolean {
    return this.#failing || this.#degraded
  }
  get cutOff(): boolean {
    return this.troubled && !this.#answered
  }
  get planOwed(): boolean {
    return this.#planOwed
  }

  cancelRetry(): void {
    clearTimeout(this.#retry)
  }

  close(): void {
    this.#closed = true
    this.cancelRetry()
  }

  planApplied(): void {
    this.#planOwed = false
    this.#startRetries = 0
    this.#mediaRecoveries = 0
    if (!this.troubled) this.#attempt = 0
  }

  playing(): void {
    this.#rebuilds = 0
  }

  startFailed(error: unknown): void {
    const refusal = error instanceof ApiError ? error : undefined
    if (refusal?.status === 0) {
      this.#answered = false
      this.#failing = true
      this.#planOwed = true
      this.#schedule()
    } else if (refusal && isPassing(refusal) && this.#startRetries < START_RETRIES) {
      this.#startRetries++
      this.#log('plan-retry', { status: refusal.status, attempt: this.#startRetries })
      this.#planOwed = true
      if (!this.#playback.loaded()) this.#failing = true
      const wait = refusal.status === 429 ? Number(refusal.params.retry_after_s) : 0
      this.#schedule(Math.min(wait || 0, MAX_SERVER_WAIT_S) * 1000)
    } else {
      const shown = refusal ? { key: refusal.messageKey, params: refusal.params } : { key: 'player.error.plan' }
      this.#log('plan-failed', { error: shown.key })
      this.#giveUp(shown)
    }
  }

  mediaError({ kind, fatal, status, detail, pieceS }: MediaErrorEvent): void {
    this.#log('media-error', { kind, fatal, status, detail })
    const gone = status !== undefined && GONE.includes(status)
    if (kind === 'network') {
      this.#loadsWhileOffline = 0
      this.#degrade(gone)
    }
    if (!fatal) return
    if (kind === 'network') {
      this.#failing = true
      if (gone) this.#gone({ pieceS })
      else this.#schedule()
    } else if (this.#playback.native()) void this.#classify()
    else this.#mediaFailed(detail)
  }

  /** Some of the media arrived. */
  loaded(via: string): void {
    if (!this.troubled) return
    if (!this.#playback.online() && ++this.#loadsWhileOffline < LOADS_WHILE_OFFLINE) return
    this.#loadsWhileOffline = 0
    this.#log('recovered', { via, attempts: this.#attempt, position: this.#playback.position() })
    this.#failing = this.#degraded = this.#answered = false
    // What arrived belongs to the old plan: the one that the viewer's choice waits for is still to come.
    if (this.#planOwed) return
    this.#attempt = 0
    this.cancelRetry()
  }

  offline(): void {
    this.#log('offline')
    this.#loadsWhileOffline = 0
    this.#degrade()
  }

  online(): void {
    this.#log('online')
    if (this.#failing || (this.#degraded && this.#playback.buffering())) this.#retryNow('online')
    // No load is left that could end the trouble.
    else if (this.#playback.complete()) this.loaded('online')
  }

  /** Told once a second whether playback stands still although it should run; the cheapest remedy comes first. */
  watch(stalled: boolean): void {
    if (!stalled || this.troubled) {
      this.#stalledSince = undefined
      this.#stallStage = 0
      return
    }
    this.#stalledSince ??= performance.now()
    const stage = Math.floor((performance.now() - this.#stalledSince) / this.#policy.stallStepMs)
    if (stage <= this.#stallStage) return
    this.#stallStage = stage
    this.#log('watchdog', { stage, position: this.#playback.position() })
    if (stage > 2) {
      this.#stalledSince = undefined
      if (this.#mayRebuild()) this.#playback.replan('watchdog')
    } else if (stage === 1 || !this.#playback.recoverMedia(1)) {
      this.#playback.hold()
      this.#playback.resume()
    }
  }

  /** From here on it is the viewer who tries again. */
  #giveUp(error: Message): void {
    this.cancelRetry()
    this.#failing = this.#degraded = this.#answered = this.#planOwed = false
    this.#playback.fail(error)
  }

  #degrade(answered = false): void {
    if (!this.troubled) this.#playback.hold()
    this.#answered = answered
    this.#degraded = true
  }

  #schedule(minimum = 0): void {
    this.cancelRetry()
    const { recoverBaseMs, recoverMaxMs } = this.#policy
    const delay = Math.max(minimum, Math.min(recoverBaseMs * 2 ** this.#attempt, recoverMaxMs))
    this.#attempt++
    this.#log('retry-scheduled', { attempt: this.#attempt, delay_ms: delay })
    this.#retry = setTimeout(() => this.#retryNow('timer'), delay)
  }

  #retryNow(reason: string): void {
    this.cancelRetry()
    this.#log('retry', { reason, attempt: this.#attempt, gone: this.#planOwed })
    if (this.#planOwed || !this.#playback.loaded()) {
      this.#planOwed = false
      this.#playback.replan('retry')
    } else if (this.#playback.native()) void this.#retryNative()
    else this.#playback.resume()
  }

  /** The first time a new plan may simply be due. When its media is missing too, the file may be, or a piece of it. */
  #gone({ atOnce = false, pieceS }: { atOnce?: boolean; pieceS?: number | undefined } = {}): void {
    const last = this.#lastGone
    const [position, at] = [this.#playback.position(), performance.now()]
    const again = last && Math.abs(position - last.position) < SAME_PLACE_S && at - last.at < SOON_MS
    // Not counted as rebuilds: what lies before a hole plays, and that starts their count again.
    const repeats = again ? last.repeats + 1 : 0
    if (repeats > this.#policy.rebuilds) {
      this.#lastGone = undefined
      const apart = Math.abs((pieceS ?? Number.NaN) - this.#holeS)
      // Where more than one piece is missing, the rest of the film may be.
      if (pieceS !== undefined && this.#playback.arrived() && (apart === 0 || apart > HOLES_APART_S)) {
        this.#holeS = pieceS
        this.#playback.leaveOut(pieceS)
      } else this.#giveUp({ key: 'player.error.media' })
      return
    }
    this.#lastGone = { position, at, repeats }
    const missing = last !== undefined && !this.#playback.arrived()
    if (missing && !this.#mayRebuild()) return
    this.#answered = true
    this.#planOwed = true
    if (atOnce && !missing) this.#retryNow('gone')
    else this.#schedule()
  }

  #mediaFailed(detail: string): void {
    const attempt = this.#mediaRecoveries + 1
    if (attempt <= this.#policy.mediaRecoveries && this.#playback.recoverMedia(attempt)) {
      this.#mediaRecoveries = attempt
      this.#log('recover-media', { attempt })
    } else if (this.#mayRebuild()) this.#playback.replan(`rebuild ${detail}`)
  }

  /** Counts the new plans that were to help since playback last ran; after the last one the error is shown. */
  #mayRebuild(): boolean {
    const may = this.#rebuilds < this.#policy.rebuilds
    if (may) this.#rebuilds++
    else this.#giveUp({ key: 'player.error.media' })
    return may
  }

  /** The status of the plan's address, unless another plan plays by then. */
  async #probe(): Promise<number | undefined> {
    const plan = this.#playback.plan()
    if (!plan) return
    const status = await this.#playback.probe(plan)
    return this.#closed || this.#playback.plan()?.session_id !== plan.session_id ? undefined : status
  }

  /** An element does not say why it gave up. */
  async #classify(): Promise<void> {
    const status = await this.#probe()
    if (status === undefined) return
    if (status === 0) {
      this.#degrade()
      this.#failing = true
      this.#schedule()
    } else if (GONE.includes(status)) {
      this.#failing = true
      this.#gone({ atOnce: true })
    } else this.#mediaFailed('native')
    this.#playback.changed()
  }

  async #retryNative(): Promise<void> {
    const status = await this.#probe()
    if (status === undefined) return
    this.#failing = true
    if (GONE.includes(status)) this.#gone({ atOnce: true })
    else {
      if (status > 0) this.#playback.resume()
      // The next piece that arrives calls this off.
      this.#schedule()
    }
    this.#playback.changed()
  }
}
