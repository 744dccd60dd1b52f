/*
 * Puts one HTML media element behind the Media interface, fed either by an HlsStream or by its own
 * loading of an address. load() chooses between the two, and from then on the presence of #stream
 * decides how seeking, recovery and error reports work. Events of the element and of the stream
 * reach subscribers through the same #emit. Loading waits for a library import, so a counter tells
 * a load that has been overtaken to stop. destroy() removes the element listeners for good, so an
 * adapter is not used again after it.
 */
import { DEFAULT_DEADLINE_MS, withDeadline } from '#core/plain/deadline.ts'
import type { HlsStream } from './hls/stream.ts'
import type { ElementEvent, Media, MediaEvent, MediaLevel, MediaLoadRequest, TimeRange } from './media.ts'
import type { PlaybackPolicy } from './policy.ts'

const HLS_TYPE = 'application/vnd.apple.mpegurl'

const elementEvents: Record<string, ElementEvent> = {
  timeupdate: 'time',
  play: 'play',
  playing: 'playing',
  waiting: 'waiting',
  pause: 'pause',
  seeking: 'seeking',
  seeked: 'seeked',
  ended: 'ended',
}

/**
 * iPhones offer ManagedMediaSource without the plain MediaSource, so either name counts.
 */
const hasMediaSource = () => 'MediaSource' in window || 'ManagedMediaSource' in window

let library: Promise<typeof import('./hls/stream.ts')> | undefined

/** The HLS library, loaded once per page; a load that failed is tried again by the next caller. */
function loadLibrary() {
  // The handler that clears the variable runs after this assignment, because a promise rejects
  // asynchronously; the reset is therefore not overwritten.
  library ??= withDeadline(() => import('./hls/stream.ts')).catch((error) => {
    library = undefined
    throw error
  })
  return library
}

/** Fetches it before the plan says whether it is needed: for most films it is. */
export function warmLibrary(): void {
  // The empty catch only prevents an unhandled rejection. load() calls loadLibrary() itself and
  // meets a failure there.
  if (hasMediaSource()) loadLibrary().catch(() => {})
}

/** Plays media on an element: through the HLS library, or as the element can by itself. */
export class MediaAdapter implements Media {
  #element: HTMLMediaElement
  #policy: PlaybackPolicy
  #probeStatus: (url: string) => Promise<unknown>
  #listeners = new Set<(event: MediaEvent) => void>()
  /**
   * Its one signal takes all element listeners off in destroy().
   */
  #undo = new AbortController()

  /**
   * Grows with each load and with destroy(), so a load that comes back from an await can tell
   * whether it is still the current one.
   */
  #loads = 0
  #url = ''
  #stream: HlsStream | undefined
  /** Where to start once the element knows its media. */
  #pendingStart: number | undefined
  #soughtS = 0
  #soughtAgain = false
  #silence: ReturnType<typeof setTimeout> | undefined

  /** `probeStatus` asks for the status of an address that fell silent, which finds out whether the server is lost. */
  constructor(element: HTMLMediaElement, policy: PlaybackPolicy, probeStatus: (url: string) => Promise<unknown>) {
    this.#element = element
    this.#policy = policy
    this.#probeStatus = probeStatus
    const on = (types: string[], listener: (event: Event) => void) => {
      for (const type of types) element.addEventListener(type, listener, { signal: this.#undo.signal })
    }
    on(['canplay', 'playing', 'pause', 'error', 'ended'], () => clearTimeout(this.#silence))
    on(['waiting'], () => this.#watchSilence())
    on(['loadedmetadata'], () => this.#onMetadata())
    // Progress of the element counts as a successful load only when the element does the fetching
    // itself.
    on(['progress'], () => {
      if (this.native) this.#emit({ type: 'loadOk' })
    })
    on(['error'], () => this.#onError())
    on(['seeking'], () => {
      this.#soughtS = element.currentTime
    })
    on(Object.keys(elementEvents), ({ type }) => {
      // A seeked that ended at 0 by mistake is swallowed here; subscribers hear of the one that
      // follows the repeated seek.
      if (type === 'seeked' && this.#seekAgain()) return
      const event = elementEvents[type]
      // An element that gives up pauses itself; nobody asked for that.
      if (event && !(type === 'pause' && element.error)) this.#emit({ type: event })
    })
    warmLibrary()
  }

  get position(): number {
    return this.#element.currentTime
  }
  get duration(): number {
    return this.#element.duration
  }
  get paused(): boolean {
    return this.#element.paused
  }
  get ended(): boolean {
    return this.#element.ended
  }
  get growing(): boolean {
    return this.#stream?.growing ?? false
  }
  /**
   * Also true before the first load and while load() still waits for the library.
   */
  get native(): boolean {
    return !this.#stream
  }

  buffered(): TimeRange[] {
    const { buffered } = this.#element
    return Array.from({ length: buffered.length }, (_, index) => [buffered.start(index), buffered.end(index)])
  }

  async load(request: MediaLoadRequest): Promise<void> {
    this.#tearDown()
    const load = ++this.#loads
    this.#url = request.url
    if (request.kind === 'hls') {
      if (hasMediaSource()) {
        const { HlsStream, isSupported } = await loadLibrary()
        // Another load or destroy() came during the import; going on would attach a second stream
        // to the element.
        if (load !== this.#loads) return
        if (isSupported()) {
          this.#stream = new HlsStream(this.#element, request, this.#policy, (event) => this.#emit(event))
          return
        }
      }
      if (!this.#element.canPlayType(HLS_TYPE)) throw new Error('this browser plays no HLS')
    }
    this.#loadElement(request.startS)
  }

  play(): Promise<void> {
    return this.#element.play()
  }

  pause(): void {
    this.#element.pause()
  }

  seek(seconds: number): void {
    // Before the metadata is there, a seek only replaces the start: a load at 2400 followed by
    // seek(60) begins at 60.
    if (this.#stream) this.#stream.seek(seconds)
    else if (this.#pendingStart !== undefined) this.#pendingStart = seconds
    else this.#element.currentTime = seconds
  }

  levels(): MediaLevel[] {
    return this.#stream?.levels() ?? []
  }
  currentLevel(): number {
    return this.#stream?.currentLevel() ?? -1
  }
  pinLevel(index: number): void {
    this.#stream?.pinLevel(index)
  }
  bandwidthEstimate(): number | undefined {
    return this.#stream?.bandwidthEstimate()
  }
  audioRenditionCount(): number {
    return this.#stream?.audioRenditionCount() ?? 0
  }
  setAudioRendition(position: number): void {
    this.#stream?.setAudioRendition(position)
  }
  loadingAt(seconds: number): boolean {
    return this.#stream?.loadingAt(seconds) ?? false
  }

  /**
   * True means that the element was loaded anew, which also pauses it, so the caller has to start
   * playback again.
   */
  resumeLoading(seconds: number): boolean {
    this.#stream?.resumeLoading(seconds)
    if (this.native) this.#loadElement(seconds)
    return this.native
  }

  recoverMedia(attempt: number): boolean {
    this.#stream?.recoverMedia(attempt)
    return !this.native
  }

  subscribe(listener: (event: MediaEvent) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  destroy(): void {
    this.#loads++
    this.#undo.abort()
    this.#listeners.clear()
    this.#tearDown()
    this.#element.removeAttribute('src')
    this.#element.load()
  }

  #tearDown(): void {
    clearTimeout(this.#silence)
    this.#stream?.destroy()
    this.#stream = undefined
    this.#pendingStart = undefined
  }

  #loadElement(startS: number): void {
    this.#pendingStart = startS
    this.#element.src = this.#url
    this.#watchSilence()
    this.#element.load()
  }

  #onMetadata(): void {
    // A start of 0 is skipped along with undefined, since fresh media already stands at its
    // beginning.
    if (this.#pendingStart) this.#element.currentTime = this.#pendingStart
    this.#pendingStart = undefined
    if (this.native) this.#emit({ type: 'loaded' })
  }

  /** Paused on its way, Chromium's element gets there and says that it stands at 0, until it is sent there once more. */
  #seekAgain(): boolean {
    const { paused, currentTime } = this.#element
    // After a seek to 50 that ends at 0 while paused, this becomes true and 50 is set again. At
    // the next seeked the negated flag makes it false whatever the position, so there is one
    // repetition and no loop.
    this.#soughtAgain = !this.#soughtAgain && paused && currentTime === 0 && this.#soughtS > 0
    if (this.#soughtAgain) this.#element.currentTime = this.#soughtS
    return this.#soughtAgain
  }

  /** The element itself cannot tell a slow server from a lost one. */
  #watchSilence(): void {
    clearTimeout(this.#silence)
    // The address is read when the timer fires. A later waiting event starts the time afresh, and
    // events such as canplay, pause or error cancel it.
    if (this.#isRemote()) this.#silence = setTimeout(() => void this.#probeStatus(this.#url), DEFAULT_DEADLINE_MS)
  }

  #isRemote(): boolean {
    return this.native && /^https?:/.test(this.#url)
  }

  #onError(): void {
    const { error } = this.#element
    if (this.#isRemote()) void this.#probeStatus(this.#url)
    // With a stream, errors of the element are not passed on from here. An aborted load is no
    // failure either.
    if (!this.native || !error || error.code === MediaError.MEDIA_ERR_ABORTED) return
    const kind = error.code === MediaError.MEDIA_ERR_NETWORK ? 'network' : 'media'
    this.#emit({ type: 'error', kind, fatal: true, detail: `media error ${error.code}` })
  }

  #emit(event: MediaEvent): void {
    for (const listener of this.#listeners) listener(event)
  }
}
