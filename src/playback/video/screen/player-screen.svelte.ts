import { tick, untrack } from 'svelte'
import { loadProfiles } from '#accounts/api/profiles.ts'
import type { PlaybackMarker } from '#core/api/records.ts'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { hints } from '#core/hints/hints.svelte.ts'
import { car } from '#core/tv/car.svelte.ts'
import { device } from '#core/tv/device.ts'
import { focus } from '#core/tv/focus.ts'
import { mediaKeyAction, tvKeyAction } from '#core/tv/keys.ts'
import { playPath } from '#core/ui/text.ts'
import { musicState } from '../../music-state.svelte.ts'
import { takeReloadState } from '../../reload-state.ts'
import { host } from '../host.svelte.ts'
import { markerAt, markerEnd } from '../markers.ts'
import { playerVolume, VOLUME_STEP } from '../volume.svelte.ts'
import { controlsAutoHide } from './auto-hide.ts'
import { toggleFullscreen } from './fullscreen.ts'
import { input } from './input.ts'
import { type PlayerAction, playerKeyAction } from './keys.ts'

const STUCK_MS = 15_000
const NOTE_MS = 1200
const UNMUTED_LEVEL = 0.25
const BUSY = ['loading', 'buffering', 'waiting']
/** A key that is held down goes on with these; the others it does once. */
const REPEATABLE: PlayerAction[] = ['back10', 'forward10', 'volumeUp', 'volumeDown']

export type PlayerMenuName = 'quality' | 'tracks'

const inside = (target: EventTarget | null, selector: string) =>
  target instanceof Element ? target.closest(selector) : null

/** What the history keeps of a film that was private; the next profile comes back to it in public. */
const privateMark = (itemId: string) => `${viewer.profile}/${itemId}`

/** What the full player shows besides the picture, and what every key does. Create it with its component. */
export class PlayerScreen {
  /** The controls show. */
  visible = $state(true)
  menu = $state<PlayerMenuName>()
  volumeOpen = $state(false)
  seeking = $state(false)
  /** "Volume 40%", shown for a moment. */
  note = $state('')
  /** It has been busy for so long that people want a way out. */
  stuck = $state(false)

  /** Empty once another screen takes over. */
  readonly itemId = $derived(router.route.id === 'player' ? (router.match.params.id ?? '') : '')
  readonly status = $derived(host.snap?.status ?? 'loading')
  /** It goes on by itself once the network is back. */
  readonly waiting = $derived(this.status === 'waiting')
  readonly playing = $derived(host.playing && !this.waiting && !connectivity.unreachable)
  /** A player whose title went to another device waits for nothing. */
  readonly busy = $derived(host.itemId !== '' && (BUSY.includes(this.status) || host.snap?.switching === true))
  /** It does not go on by itself. */
  readonly failed = $derived(
    (this.stuck && !this.waiting) || (this.status === 'error' && host.snap?.error !== undefined),
  )
  readonly skip: PlaybackMarker | undefined = $derived.by(() => {
    const marker = markerAt(host.snap?.plan?.markers ?? [], host.snap?.position ?? 0)
    return host.card.up || (marker?.kind === 'credits' && host.next) ? undefined : marker
  })
  /** Nothing else wants attention. */
  readonly hintMoment = $derived(
    !car.driving && !this.menu && !host.card.up && !host.card.still && this.status === 'playing',
  )

  #hide = controlsAutoHide({
    show: (visible) => {
      this.visible = visible
    },
    state: () => ({
      playing: this.playing,
      menuOpen: this.menu !== undefined,
      volumeOpen: this.volumeOpen,
      seeking: this.seeking,
    }),
    held: () => hints.showing !== undefined || this.#isFocused(),
    touch: input.touch,
  })
  readonly #position = $derived(host.snap?.position)
  #noteTimer: ReturnType<typeof setTimeout> | undefined

  constructor() {
    $effect(() => this.#mount())
    $effect(() => {
      const { itemId } = this
      if (itemId && !car.driving) untrack(() => this.#open(itemId))
    })
    $effect(() => {
      const { itemId } = this
      // The address tells where to open a title; a reload goes on from where that has come to.
      if (itemId && itemId === host.itemId && router.query.has('t')) untrack(() => router.go(playPath(itemId), true))
    })
    $effect(() => {
      // After a drive, or back from another address, the film is as private as it was.
      if (this.itemId && this.itemId === host.itemId)
        history.replaceState(
          { ...history.state, orvanPrivate: host.private ? privateMark(host.itemId) : undefined },
          '',
        )
    })
    $effect(() => {
      // What loads again after the network is back has its own time.
      void [this.itemId, this.waiting]
      this.stuck = false
      if (!this.busy) return
      // Whoever holds the key to seek is not stuck.
      void this.#position
      const timer = setTimeout(() => {
        this.stuck = true
        void connectivity.confirmLoss(connectivity.recovered)
        this.reveal()
      }, STUCK_MS)
      return () => clearTimeout(timer)
    })
    $effect(() => {
      // Once the picture moves again, the controls go without a hand on them.
      void this.playing
      if (input.touch) void [this.visible, this.menu, this.volumeOpen, this.seeking]
      untrack(() => this.#hide.sync(this.visible))
    })
    $effect(() => {
      if (connectivity.unreachable) untrack(() => (this.menu ? this.closeMenu() : this.reveal()))
    })
    $effect(() => {
      // The music bar takes the place of a video that is over.
      if (this.itemId && this.status === 'ended' && musicState.bar && !host.card.up) untrack(() => this.close())
    })
  }

  #mount(): () => void {
    return untrack(() => {
      const forgetBack = focus.pushBack(() => {
        if (this.menu) this.closeMenu()
        else if (this.stuck || this.status === 'error') this.close()
        else this.fold()
        return true
      })
      host.navigate = (itemId) => router.go(playPath(itemId), true)
      // Subtitles look as they were last made to look, on whatever device.
      void loadProfiles().catch(() => {})
      this.reveal()
      if (device.tv) this.#focusSoon('player:toggle')
      return () => {
        forgetBack()
        host.navigate = undefined
        this.#hide.stop()
        clearTimeout(this.#noteTimer)
        if (document.fullscreenElement) document.exitFullscreen().catch(() => {})
        const status = host.snap?.status
        if (status === 'error' || status === 'ended') void host.close()
        // The mini player may have taken the picture already.
        else if (host.itemId && host.placement === 'full') host.place('mini')
      }
    })
  }

  #open(itemId: string): void {
    const t = router.query.get('t')
    const start = t === null ? undefined : Number(t) || 0
    // "Watch" means it, also where the film stands still in the mini player. Back and Forward show it as it is.
    if (itemId === host.itemId && host.placement === 'mini' && !router.returning) {
      host.touched()
      if (start !== undefined) host.controller?.seek(start)
      host.controller?.play()
    }
    host.place('full')
    const saved = takeReloadState(false)
    // An address that tells a place was asked for since: that of a film that plays has none.
    if (saved?.itemId === itemId)
      host.open(itemId, start ?? saved.position, { private: saved.private, autoplay: saved.playing })
    else host.open(itemId, start, { private: history.state?.orvanPrivate === privateMark(itemId) })
  }

  // Leaving

  close(): void {
    void host.close()
    router.back()
  }

  /** The video goes on in the mini player. */
  fold(): void {
    hints.dismiss('fold_player')
    router.back()
  }

  // Controls

  reveal(): void {
    this.#hide.reveal()
  }

  toggleControls(): void {
    this.#hide.toggle(this.visible)
  }

  openMenu(menu: PlayerMenuName): void {
    if (menu === 'tracks') hints.dismiss('dual_subtitles')
    this.#hide.stop()
    this.menu = menu
  }

  closeMenu(): void {
    this.menu = undefined
    this.reveal()
  }

  /** On a TV something always has the focus, so it says nothing there. */
  #isFocused(): boolean {
    const { activeElement } = document
    return !device.tv && activeElement?.matches(':focus-visible') === true && this.#isControl(activeElement)
  }

  #isControl = (target: EventTarget | null) => inside(target, '[data-player-controls]') !== null

  // Actions

  act(action: PlayerAction): void {
    const { controller, episode } = host
    if (!controller) return
    const actions: Record<PlayerAction, () => void> = {
      toggle: () => {
        controller.toggle()
        this.reveal()
      },
      play: () => controller.play(),
      pause: () => controller.pause(),
      back10: () => controller.skip(-10),
      forward10: () => controller.skip(10),
      previous: () => (episode ? host.goPrevious() : controller.skip(-10)),
      next: () => (episode ? host.advance(false) : controller.skip(10)),
      fullscreen: () => void toggleFullscreen(host.element()),
      mute: () => this.#mute(),
      volumeUp: () => this.#step(VOLUME_STEP),
      volumeDown: () => this.#step(-VOLUME_STEP),
      subtitles: () => this.#nextSubtitle(),
    }
    actions[action]()
  }

  #mute(): void {
    const { volume, muted } = host.element()
    if (muted && input.volumeSettable && volume === 0) this.setVolume(UNMUTED_LEVEL)
    else host.element().muted = !muted
  }

  #step(change: number): void {
    const { volume, muted } = host.element()
    this.setVolume((muted ? 0 : volume) + change)
    this.note = String(Math.round(playerVolume.level * 100))
    clearTimeout(this.#noteTimer)
    this.#noteTimer = setTimeout(() => {
      this.note = ''
    }, NOTE_MS)
  }

  setVolume(level: number): void {
    if (!input.volumeSettable) return
    playerVolume.level = level
    const element = host.element()
    element.volume = playerVolume.level
    element.muted = playerVolume.level === 0
  }

  /** Off, then one track after the other. */
  #nextSubtitle(): void {
    const { subtitleTracks = [], subtitleIndex = null } = host.snap ?? {}
    const choices = [null, ...subtitleTracks.map(({ index }) => index)]
    host.controller?.setSubtitle(choices[(choices.indexOf(subtitleIndex) + 1) % choices.length] ?? null)
  }

  skipMarker(): void {
    if (!this.skip) return
    hints.dismiss('skip_pill')
    host.controller?.seek(markerEnd(this.skip))
  }

  // Keys

  /** Hears every key of the page before anything else does. */
  onKey = (event: KeyboardEvent): void => {
    if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return
    host.touched()
    const stop = device.tv && mediaKeyAction(event) === 'stop'
    // Menus and whatever else lies over the player keep their keys.
    if (!stop && document.querySelector('dialog[open]')) return
    // A hidden control has no keys: the first one brings it back.
    if (!this.visible && this.#isControl(event.target)) {
      ;(event.target as HTMLElement).blur()
      event.stopPropagation()
    }
    const command = stop ? () => this.close() : this.#commandOf(event)
    if (!command) {
      this.reveal()
      return
    }
    event.preventDefault()
    event.stopImmediatePropagation()
    command()
  }

  /** What a key does here; nothing when it belongs to the control that has the focus. */
  #commandOf(event: KeyboardEvent): (() => void) | undefined {
    const { key } = event
    const target = document.activeElement
    if (!device.tv && key === 'Escape') {
      return this.stuck || this.status === 'error' ? () => this.close() : undefined
    }
    if (key.startsWith('Arrow') && inside(target, '[data-volume-slider]')) return

    const hidden = !this.visible
    const inExtras = inside(target, '[data-player-extras]') !== null
    const onSlider = inside(target, '[role="slider"]') !== null
    const onButton = (key === ' ' || key === 'Enter') && inside(target, 'button') !== null
    // On the timeline OK has nothing to press.
    const pauses = device.tv && !hidden && onSlider && tvKeyAction(event) === 'select'
    const seek = !device.tv || ((hidden || onSlider) && !inExtras)
    const action = pauses ? 'toggle' : playerKeyAction(event, { seek, volume: input.volumeSlider })
    const forEpisodes = (key === 'P' || key === 'N') && !host.episode
    if (action && !onButton && !forEpisodes) {
      return () => {
        if (!event.repeat || REPEATABLE.includes(action)) this.act(action)
        if (key === 'ArrowRight' && event.repeat) hints.dismiss('skip_30')
        this.reveal()
        // So that the next press goes on seeking, now that the arrows move the focus.
        if (device.tv && hidden && !inExtras)
          this.#focusSoon(key.startsWith('Arrow') ? 'player:timeline' : 'player:toggle')
      }
    }
    return device.tv && hidden ? this.#wakeUpBy(key, onButton) : undefined
  }

  /** On a TV without controls, OK takes what is on offer; otherwise it and the arrows bring the controls back. */
  #wakeUpBy(key: string, onButton: boolean): (() => void) | undefined {
    const { up, atBoundary, still } = host.card
    if (key === 'Enter' && !onButton && !still) {
      if (atBoundary) return () => host.advance(false)
      if (this.skip) return () => this.skipMarker()
    }
    const wakes = key === 'ArrowUp' || key === 'ArrowDown' || (key === 'Enter' && (!onButton || (up && !atBoundary)))
    if (!wakes) return
    return () => {
      this.reveal()
      this.#focusSoon('player:toggle')
    }
  }

  /** Controls that were hidden take the focus once the page has drawn them. */
  #focusSoon(id: string): void {
    void tick().then(() => focus.focusItem(id) || focus.focusGroup('player'))
  }
}
