/** Nobody is sent nearer to the end, so that the last pictures are seen. */
export const END_MARGIN_S = 0.5
const MOVED_S = 0.1

/** Where the film stands. The methods are what can happen to it; a `duration` of 0 is unknown. */
export class FilmPlace {
  #media: { readonly position: number }
  /** Counts while the media does not stand where it should. */
  #kept = 0
  /** The media has got to its place, and tells it from now on. */
  #found = false
  #switching = false
  /** The viewer has gone to a place that no media was sent to yet. */
  #seekOwed = false
  /** What is skipped before the server has said where to start is added to that; then it is absent. */
  #skipped: number | undefined = 0
  /** Where the plan, and then its media, was asked to start. */
  #asked = 0
  #lastSeen = 0

  constructor(media: { readonly position: number }) {
    this.#media = media
  }

  get now(): number {
    return this.#tells ? this.#media.position : this.#kept
  }
  get kept(): number {
    return this.#kept
  }
  get startKnown(): boolean {
    return this.#skipped === undefined
  }
  /** A plan or its media is on its way. */
  get switching(): boolean {
    return this.#switching
  }
  get #tells(): boolean {
    return this.#found && !this.#switching && !this.#seekOwed
  }

  /** Without a start, the server chooses it. */
  opened(startS?: number): void {
    this.#kept = startS ?? 0
    this.#skipped = startS === undefined ? 0 : undefined
  }

  /** Another device may have gone on since: only the server can say where it stands. */
  leftToServer(): void {
    this.hold()
    this.#skipped ??= 0
  }

  /** Only while the start is unknown; later, a skip is a seek from `now`. */
  skipped(delta: number): void {
    if (this.#skipped !== undefined) this.#skipped += delta
  }

  /** Answers where to. With `planFirst`, the media that is there now is not sent. */
  sought(seconds: number, duration: number, planFirst: boolean): number {
    this.#skipped = undefined
    this.#seekOwed = planFirst
    this.#kept = within(seconds, duration)
    return this.#kept
  }

  /** Over a hole in the media. */
  jumped(seconds: number): void {
    this.#kept = this.#lastSeen = seconds
  }

  /** The media may lose its place: `kept` will still hold it. */
  hold(): void {
    this.#kept = this.now
  }

  /** Answers where the plan is to start. */
  planAsked(): number {
    this.#asked = this.#kept = this.now
    this.#switching = true
    return this.#asked
  }

  /** Answers where its media is to start. With `elsewhere`, it goes on from another place than that of the old one. */
  planArrived(startS: number, duration: number, elsewhere: boolean): number {
    if (this.#kept === this.#asked) {
      // The old media has played on meanwhile.
      const reached = this.#found && !this.#seekOwed ? Math.max(this.#kept, this.#media.position) : this.#kept
      this.#kept = within((elsewhere ? startS : reached) + (this.#skipped ?? 0), duration)
    }
    this.#skipped = undefined
    this.#found = false
    this.#asked = this.#kept
    return this.#kept
  }

  /** The old media goes on, as the server has `answered` or not. Answers where to send it, if it is not there. */
  oldGoesOn(duration: number, answered: boolean): number | undefined {
    this.#switching = false
    const { now } = this
    const isAway = !this.#found || this.#seekOwed || !!this.#skipped
    // As long as nothing has been there, only the server can say from where to count.
    if (this.#found || answered) {
      if (this.#skipped) this.#kept = within(now + this.#skipped, duration)
      this.#skipped = undefined
    }
    this.#seekOwed = false
    return isAway ? this.#kept : undefined
  }

  /** Media is there for the plan, or cannot be. Answers where to send it, if the viewer has gone on meanwhile. */
  mediaCame(): number | undefined {
    this.#switching = this.#seekOwed = false
    this.#lastSeen = this.#kept
    return this.#kept === this.#asked ? undefined : this.#kept
  }

  /** It stands at 0 until it has found its place again. */
  mediaRestarted(): void {
    this.#found = false
  }

  /** It plays, or has ended a seek. */
  mediaFound(): void {
    this.#found = true
  }

  /** Answers whether it got so far that it must be playing. */
  mediaMoved(): boolean {
    const { position } = this.#media
    if (this.#tells) this.#kept = position
    const far = Math.abs(position - this.#lastSeen) > MOVED_S
    this.#lastSeen = position
    return far
  }
}

function within(seconds: number, duration: number): number {
  const last = duration - END_MARGIN_S
  return Math.max(0, last > 0 ? Math.min(seconds, last) : seconds)
}
