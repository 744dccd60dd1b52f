import { profileState } from '#core/app/profiles.svelte.ts'
import { reloadHooks } from '#core/app/reload.ts'
import { router } from '#core/app/router.svelte.ts'
import { withAppName } from '#core/app/title.svelte.ts'
import { noteWatched, onCloseVideo, setOpenVideo } from '#core/app/video.svelte.ts'
import { i18n, translate } from '#core/i18n/i18n.svelte.ts'
import { car } from '#core/tv/car.svelte.ts'
import { playPath } from '#core/ui/text.ts'
import { createLibraryApi } from '#library/api/library.ts'
import type { LibraryItemDetail } from '#library/records.ts'
import type { PlaybackController } from '../engine/controller.ts'
import type { TrackChoice } from '../engine/plan.ts'
import type { PlaybackSnapshot } from '../engine/playback.ts'
import { mediaSessionMetadata, mediaSessionState } from '../music/media-session.ts'
import { setMediaTitle, videoTitle } from '../music/media-title.ts'
import { holdMusic } from '../music.ts'
import { forgetReloadState, saveReloadState, type VideoPlayback } from '../reload-state.ts'
import { rememberBandwidth } from './bandwidth.ts'
import { EpisodeRow, type NextCardState } from './episode-row.svelte.ts'
import { type EpisodeNeighbour, episodeKicker, findNeighbours } from './neighbours.ts'
import { type Dock, PictureBox } from './picture-box.ts'
import { createVideoPlayer, type VideoPlayer } from './player.ts'
import { playerVolume } from './volume.svelte.ts'

export interface OpenVideoOptions {
  private?: boolean | undefined
  choice?: TrackChoice | undefined
  autoplay?: boolean | undefined
}

const PLAYING = ['playing', 'buffering', 'waiting', 'offline']

/** Empty for a title that is not on this device. */
async function storedTitle(itemId: string): Promise<string> {
  const manager = await import('#offline/offline.svelte.ts').catch(() => undefined)
  await manager?.offline.start()
  return manager?.offline.findCopy(itemId)?.title ?? ''
}

/**
 * Owns the one video of the page: it goes on while people move between the full player, the mini player and the
 * rest of the application. Only the host writes its fields; `navigate` is the player screen's.
 */
class VideoHost {
  snap = $state.raw<PlaybackSnapshot>()
  itemId = $state('')
  item = $state.raw<LibraryItemDetail>()
  /** An episode led here, so this is one too; known before the item is read. */
  #fromEpisode = $state(false)
  /** Of an item that could not be read, as its download has it. */
  #storedTitle = $state('')
  /** Where it was opened; absent when that is left to the server. */
  #startS = $state<number>()
  /** It was opened to play at once. */
  #autoplay = $state(true)
  placement = $state<'full' | 'mini'>('full')
  level = $state.raw({ volume: 1, muted: false })
  /** Friends do not see what is watched. */
  private = $state(false)
  /** The operating system's media controls steer this video. */
  ownsSession = $state(false)

  readonly title = $derived(this.item?.name ?? this.#storedTitle)
  readonly episode = $derived(this.item ? this.item.kind === 'episode' : this.#fromEpisode)
  readonly kicker = $derived(this.item?.kind === 'episode' ? episodeKicker(this.item) : '')
  /** Absent until the server has said where to start. */
  readonly position = $derived.by(() => {
    if (!this.snap) return this.#startS
    return this.snap.startKnown ? this.snap.position : undefined
  })
  /** Where watching stopped before; absent until the item is read. */
  readonly resumePoint = $derived(this.item && (this.item.watch?.watched ? 0 : (this.item.watch?.position_s ?? 0)))
  /** It plays, or will as soon as it can. */
  readonly playing = $derived(PLAYING.includes(this.snap?.status ?? ''))
  /** Nobody has paused it, whatever it waits for. */
  readonly #wantsPlay = $derived(this.snap?.wantsPlay ?? this.#autoplay)
  readonly sessionState: MediaSessionPlaybackState = $derived(
    this.playing ? 'playing' : this.snap?.status === 'paused' ? 'paused' : 'none',
  )

  /** Takes the player screen to another title; it opens it there. */
  navigate: ((itemId: string) => void) | undefined

  #picture: PictureBox | undefined
  #dock: Dock | undefined
  #player = $state.raw<VideoPlayer>()
  #undo: (() => void)[] = []
  /** Settles when the sessions of earlier titles have ended. */
  #closing: Promise<unknown> = Promise.resolve()
  /** Answers for an older one are dropped. */
  #generation = 0

  #episodes = new EpisodeRow({
    snap: () => this.snap,
    play: () => this.controller?.play(),
    pause: () => this.controller?.pause(),
    go: (itemId) => (this.navigate ? this.navigate(itemId) : this.open(itemId)),
  })

  constructor() {
    onCloseVideo({ close: (unsaid) => void this.close(unsaid), leave: () => this.leave() })
    reloadHooks.video = () => this.saveForReload()
    $effect.root(() => this.#follow())
  }

  get controller(): PlaybackController | undefined {
    return this.#player?.controller
  }

  /** Where it is opened again after it was closed. */
  get #returnS(): number | undefined {
    return this.controller?.placeIsOld ? undefined : this.position
  }

  /** Made once, and never moved to another place of the page: that would interrupt it. */
  element(): HTMLVideoElement {
    if (!this.#picture) {
      this.#picture = new PictureBox()
      const { video } = this.#picture
      video.volume = playerVolume.level
      const follow = () => {
        this.level = { volume: video.volume, muted: video.muted }
      }
      video.addEventListener('volumechange', follow)
      follow()
    }
    return this.#picture.video
  }

  // Titles

  /** Without a start the server says where to begin. A title that is open already just goes on. */
  open(itemId: string, startS?: number, { private: hidden, choice, autoplay = true }: OpenVideoOptions = {}): void {
    if (car.driving || itemId === this.itemId) return
    const fromEpisode = this.#episodes.open(itemId)
    if (!fromEpisode) this.private = hidden === true
    this.#closing = this.#stop()

    const element = this.element()
    const player = createVideoPlayer(element)
    this.#player = player
    this.itemId = itemId
    this.#startS = startS
    this.#autoplay = autoplay
    this.#fromEpisode = fromEpisode
    this.#layOut()
    this.#picture?.show()
    setOpenVideo(itemId)
    this.#listen(player.controller)

    const generation = ++this.#generation
    const held = holdMusic(true)
    const own = () => {
      if (generation === this.#generation) this.ownsSession = true
    }
    if (held) void held.then(own)
    else own()

    const { audio_langs, sub_langs } = profileState.current ?? {}
    void this.#closing.then(() => {
      if (generation !== this.#generation) return
      return player.controller.open(itemId, {
        startS,
        choice,
        autoplay,
        private: this.private,
        audioLangs: audio_langs,
        subtitleLangs: sub_langs,
      })
    })
    void this.#load(itemId, generation)
  }

  /** Settles when the server knows where watching stopped; with `unsaid` it is not told. */
  close(unsaid = false): Promise<unknown> {
    this.#generation++
    this.private = false
    this.#closing = this.#stop(unsaid)
    this.#picture?.remove()
    this.#dock = undefined
    return this.#closing
  }

  /** Like `close`, for somebody who may want it back: answers how it is opened there again. */
  async leave(): Promise<() => void> {
    const { itemId, private: hidden } = this
    const startS = this.#returnS
    if (!itemId) return () => {}
    await this.close()
    return () => {
      if (!this.itemId) this.open(itemId, startS, { private: hidden, autoplay: false })
    }
  }

  #stop(unsaid = false): Promise<unknown> {
    const player = this.#player
    if (!player) return this.#closing
    for (const undo of this.#undo) undo()
    forgetReloadState()
    rememberBandwidth(player.media.bandwidthEstimate())
    const closed = Promise.allSettled([this.#closing, player.controller.close(unsaid)])
    void closed.then(noteWatched)
    this.#player = undefined
    this.itemId = ''
    this.snap = this.item = this.#startS = undefined
    this.#storedTitle = ''
    this.#fromEpisode = false
    this.#episodes.clear()
    setOpenVideo()
    // Before the music goes on, which then takes them over.
    if (this.ownsSession) clearMediaControls()
    this.ownsSession = false
    void holdMusic(false)
    return closed
  }

  #listen(controller: PlaybackController): void {
    const onHide = ({ persisted }: PageTransitionEvent) => {
      if (persisted) controller.suspend()
      else this.#endForReload()
    }
    const onShow = ({ persisted }: PageTransitionEvent) => {
      if (persisted) void controller.restore()
    }
    addEventListener('pagehide', onHide)
    addEventListener('pageshow', onShow)
    // A browser may drop a page that nobody sees without telling it.
    const onSeen = () => (document.hidden ? keep(this.#forReload()) : forgetReloadState())
    document.addEventListener('visibilitychange', onSeen)
    const timer = setInterval(() => this.#tick(), 1000)
    this.#undo = [
      controller.subscribe((snap) => {
        const wanted = this.#wantsPlay
        this.snap = snap
        // Phones pause what nobody sees.
        if (document.hidden && wanted !== snap.wantsPlay) keep(this.#forReload())
        this.#episodes.sync()
      }),
      () => removeEventListener('pagehide', onHide),
      () => removeEventListener('pageshow', onShow),
      () => document.removeEventListener('visibilitychange', onSeen),
      () => clearInterval(timer),
    ]
  }

  /** What surrounds the picture; the title plays without it too. */
  async #load(itemId: string, generation: number): Promise<void> {
    const library = createLibraryApi()
    const current = () => generation === this.#generation
    // Not only after a failure: without a network the request waits for its return.
    void storedTitle(itemId).then((title) => {
      if (current()) this.#storedTitle = title
    })
    try {
      const item = await library.item(itemId)
      if (!current()) return
      this.item = item
      setOpenVideo(itemId, [item.series_id, item.season_id])
      const neighbours = await findNeighbours(item, library.children)
      if (current()) this.#episodes.found(neighbours)
    } catch {
      // Then it has no neighbours, and only a download has a name.
    }
  }

  // The picture

  /** Over the whole window, or in the place that the mini player keeps for it; without one it waits unseen. */
  place(placement: 'full' | 'mini', dock?: Dock): void {
    this.placement = placement
    this.#dock = dock
    this.#layOut()
  }

  /** Another screen needs the whole page. */
  hide(): void {
    this.place('mini')
    this.pause()
  }

  /** Nobody watches any more: what has ended does not go on with the next episode either. */
  pause(): void {
    this.controller?.pause()
    if (this.snap?.status === 'ended') this.cancelNext()
  }

  #layOut(): void {
    this.#picture?.layOut(this.placement === 'full' ? 'full' : this.#dock)
  }

  // Viewer

  setPrivate(on: boolean): void {
    this.private = on
    this.controller?.setPrivate(on)
  }

  // Episodes

  get next(): EpisodeNeighbour | undefined {
    return this.#episodes.next
  }
  get previous(): EpisodeNeighbour | undefined {
    return this.#episodes.previous
  }
  get card(): NextCardState {
    return this.#episodes.card
  }

  advance(auto: boolean): void {
    this.#episodes.advance(auto)
  }
  goPrevious(): void {
    this.#episodes.goPrevious()
  }
  cancelNext(): void {
    this.#episodes.cancelNext()
  }
  touched(): void {
    this.#episodes.touched()
  }
  stillWatching(): void {
    this.#episodes.stillWatching()
  }

  /** Each second. */
  #tick(): void {
    this.#episodes.tick()
    // What is kept for a page that is dropped has to follow what plays on unseen.
    if (document.hidden && this.playing) keep(this.#forReload())
  }

  // The page around it

  /** Keeps what plays for the page after a reload, and ends it here. */
  saveForReload(): void {
    const { itemId, placement, private: hidden } = this
    const position = this.#returnS
    if (!itemId || this.#endForReload()) return
    // The address can tell the place, but not that it was private.
    if (placement === 'full' && !hidden && position !== undefined)
      history.replaceState(history.state, '', router.href(`${playPath(itemId)}?t=${position}`))
  }

  /** Like `saveForReload`, when there is no time left for the address; false when the browser keeps nothing. */
  #endForReload(): boolean {
    const playback = this.#forReload()
    // First, as it forgets what was kept.
    void this.close()
    return keep(playback)
  }

  #forReload(): VideoPlayback {
    const { itemId, placement, private: hidden } = this
    const kind = placement === 'mini' ? 'mini' : 'video'
    return { kind, itemId, position: this.#returnS, private: hidden, playing: this.#wantsPlay }
  }

  /** Keeps the page's title, the system's media controls and the name of the picture in step. */
  #follow(): void {
    $effect(() => {
      const name = this.itemId && (this.item ? videoTitle(this.item) : this.title)
      setMediaTitle('video', name ? withAppName(name) : undefined)
    })
    $effect(() => {
      if (!this.ownsSession) return
      const { title, item } = this
      mediaSessionMetadata(title ? { title, artist: item?.series_name, image: item?.image?.ref } : undefined)
    })
    $effect(() => {
      if (this.ownsSession) mediaSessionState(this.sessionState)
    })
    $effect(() => {
      if (!this.ownsSession) return
      bindMediaKey('previoustrack', this.previous && (() => this.goPrevious()))
      bindMediaKey('nexttrack', this.next && (() => this.advance(false)))
    })
    $effect(() => {
      void i18n.locale
      if (this.itemId) this.#picture?.box.setAttribute('aria-label', translate('screen.player'))
    })
  }
}

/** False when the browser keeps nothing. */
function keep(playback: VideoPlayback): boolean {
  try {
    saveReloadState(playback)
    return true
  } catch {
    return false
  }
}

function bindMediaKey(action: MediaSessionAction, handler?: () => void): void {
  try {
    navigator.mediaSession?.setActionHandler(action, handler ?? null)
  } catch {
    // A browser refuses the actions it does not know.
  }
}

function clearMediaControls(): void {
  bindMediaKey('previoustrack')
  bindMediaKey('nexttrack')
  mediaSessionMetadata()
  mediaSessionState('none')
}

export const host = new VideoHost()
