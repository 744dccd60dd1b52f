import { hasNoAnswer } from '#core/api/errors.ts'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { closeVideo } from '#core/app/video.svelte.ts'
import { DeadlineError, withDeadline } from '#core/plain/deadline.ts'
import { setMusicFlag } from '#core/shell/music-presence.svelte.ts'
import { type MusicState, musicDismissed, setMusicDismissed } from '../../music-state.svelte.ts'
import type { QueueEntry } from '../records.ts'
import type { ServerQueue } from '../server-queue.ts'
import { Commands } from './commands.ts'
import type { MediaControls } from './controls.ts'
import { openSource } from './copies.ts'
import { neighbour } from './order.ts'
import type { Plans } from './plans.ts'
import type { Preload } from './preload.ts'
import { Recovery } from './recovery.ts'
import type { Reports } from './reports.ts'
import type { MusicSlot } from './slot.ts'
import type { Slots } from './slots.ts'
import type { Stalls } from './stalls.ts'
import type { SoundLock } from './unlock.ts'

const TICK_MS = 1000
const START_MS = 10_000
/** The last breath of a track. */
const LAST_S = 0.3
const CUE_MS = 15

interface Parts {
  state: Readonly<MusicState>
  queue: ServerQueue
  commands: Commands
  plans: Plans
  lock: SoundLock
  slots: Slots
  reports: Reports
  preload: Preload
  stalls: Stalls
  controls: MediaControls
}

/** Plays one entry of the queue after another. */
export class Player {
  #parts: Parts
  #recovery: Recovery
  #takeOvers = new Commands()
  #cue: ReturnType<typeof setTimeout> | undefined

  constructor(parts: Parts) {
    const { state, commands } = parts
    this.#parts = parts
    this.#recovery = new Recovery({
      state,
      commands,
      start: (entry, from, play) => this.start(entry, from, play),
      goTo: (entry, play) => this.goTo(entry, play),
    })
  }

  /** Brings the elements into the page and follows them and the network; answers how to stop. */
  listen(): () => void {
    const { slots } = this.#parts
    const host = document.createElement('div')
    host.id = 'music-host'
    host.hidden = true
    host.append(...slots.elements)
    document.body.append(host)
    const listening = new AbortController()
    for (const slot of [slots.current, slots.next]) this.#follow(slot, listening.signal)
    const deafen = connectivity.onRecovery(() => this.#networkReturned())
    const timer = setInterval(() => this.#tick(), TICK_MS)
    return () => {
      clearInterval(timer)
      deafen()
      listening.abort()
      host.remove()
    }
  }

  // Tracks

  /** Somebody wants music now: it takes the sound from a video. Tells later whether nobody has done so since. */
  takeOver(): () => boolean {
    const { state, lock, slots } = this.#parts
    lock.open(slots.elements)
    this.#recovery.forget()
    if (state.held) {
      state.hold(false)
      closeVideo()
    }
    return this.#takeOvers.begin()
  }

  /** Whoever wanted music does not any more. */
  giveUp(): void {
    this.#takeOvers.begin()
  }

  async start(entry: QueueEntry, from = 0, play = true): Promise<void> {
    const { state, commands, slots, preload, stalls, controls } = this.#parts
    const isLatest = commands.begin()
    const aloud = play && !state.held
    stalls.end()
    this.#recovery.interrupted()
    state.started(entry, from, aloud)
    controls.take(entry)
    if (aloud) dispatchEvent(new Event('orvan:music-play'))
    if (slots.next.entryId === entry.id && slots.next.ready && from === 0) return this.#handOver(aloud)

    const slot = slots.current
    const token = slot.begin(entry)
    const isWanted = () => isLatest() && token === slot.token
    const epoch = connectivity.recovered
    state.loadedAhead(0)
    try {
      if (!(await this.#load(slot, entry, from, isWanted))) return
    } catch (error) {
      if (!isWanted()) return
      // The network returned before this was known to have failed, and nothing else will take it up.
      if (hasNoAnswer(error) && epoch !== connectivity.recovered) return this.start(entry, from, play)
      return this.#recovery.startFailed(error, entry, aloud)
    }
    slots.showQuality()
    preload.soon()
    if (aloud) await this.sound(isLatest)
  }

  /** False when it is not wanted any more. */
  async #load(slot: MusicSlot, entry: QueueEntry, from: number, isWanted: () => boolean): Promise<boolean> {
    const { state, plans, lock } = this.#parts
    const { id } = entry.item
    const opened = openSource(state, id, () => plans.ask(id, { from, cancelled: () => !isWanted() }))
    const [source] = await Promise.all([opened, lock.untilClipLoaded()])
    if (!isWanted()) {
      plans.drop(id, source)
      return false
    }
    slot.take(source)
    slot.stream(from)
    return true
  }

  /** Lets the current slot sound. A browser may refuse, and then the music is simply paused. */
  async sound(isLatest: () => boolean): Promise<void> {
    const { state, slots } = this.#parts
    const { element } = slots.current
    const started = element.play()
    try {
      await withDeadline(() => started, START_MS)
    } catch (error) {
      // A damaged file tells of it by an event of its own.
      if (!isLatest() || element.error) return
      state.halted(error instanceof DeadlineError ? 'failed' : undefined)
      element.pause()
    }
  }

  /** Makes an entry the current one, here and on the server. */
  goTo(entry: QueueEntry, play: boolean): Promise<void> {
    this.#parts.reports.movedOn(entry.id, 0)
    return this.start(entry, 0, play)
  }

  /** The next track waits in memory, and its slot takes over. */
  async #handOver(play: boolean): Promise<void> {
    const { commands, slots, preload, stalls } = this.#parts
    const isLatest = commands.begin()
    const old = slots.current
    slots.swap()
    slots.current.ready = false
    const sounding = play ? this.sound(isLatest) : undefined
    // At its very end it sounds on while the new one begins.
    if (!(old.rest < LAST_S)) old.element.pause()
    old.entryId = ''
    slots.showQuality()
    this.#noteDuration()
    stalls.overcome()
    this.#recovery.forget()
    const { token } = old
    setTimeout(
      () => {
        if (token === old.token) old.clear()
        preload.soon()
      },
      2 * LAST_S * 1000,
    )
    await sounding
  }

  /** The queue has played to its end and stands ready to begin again. */
  finish(): void {
    const { state, slots, reports, controls } = this.#parts
    const { current } = slots
    state.halted()
    state.movedTo(0)
    // The session ends here, and the address of a stream with it.
    if (!current.stored) current.clear()
    else {
      current.element.pause()
      current.element.currentTime = 0
    }
    controls.show('paused')
    reports.movedOn(state.currentId, 0)
  }

  /** Empties both slots. */
  silence(): void {
    const { state, commands, slots, stalls } = this.#parts
    commands.begin()
    stalls.end()
    slots.clear()
    state.silenced()
  }

  /** Nothing is left to play, or somebody else plays it. */
  halt(): void {
    const { state, controls } = this.#parts
    this.silence()
    state.over()
    controls.showTrack()
    controls.show('none')
  }

  // What the elements tell

  #follow(slot: MusicSlot, signal: AbortSignal): void {
    const { state, slots, preload, stalls, controls } = this.#parts
    const { element } = slot
    const on = (type: string, react: () => unknown) => {
      const listener = () => {
        // Without a plan it is only the silence that unlocks the sound.
        if (slot === slots.current && slot.plan) react()
      }
      element.addEventListener(type, listener, { signal })
    }
    on('ended', () => this.#ended())
    on('timeupdate', () => {
      state.movedTo(slot.position)
      slots.measureAhead()
      this.#publishPosition()
      this.#cueNext()
    })
    on('progress', () => slots.measureAhead())
    on('durationchange', () => this.#noteDuration())
    on('canplay', () => preload.soon())
    on('playing', () => {
      if (!element.paused && state.playing && !state.held) this.#sounding()
    })
    on('pause', () => {
      if (element.ended || !element.paused) return
      stalls.end()
      // Browsers also pause what did not load, and nobody has asked for that.
      if (!element.error) state.halted()
      controls.show('paused')
    })
    on('waiting', () => {
      if (!state.playing) return
      state.waiting()
      this.#recovery.interrupted()
      stalls.begin()
    })
    on('error', () => this.#recovery.mediaFailed(element.src))
  }

  /** An element takes a moment to sound, and only tells that it has ended: the next track is cued in just before. */
  #cueNext(): void {
    const { state, slots } = this.#parts
    const { current, next } = slots
    if (!next.ready || next.entryId !== neighbour(state, 1, true)?.id || !(current.rest < 2 * LAST_S)) return
    const { token } = current
    clearTimeout(this.#cue)
    this.#cue = setTimeout(
      () => {
        if (current === slots.current && token === current.token && current.rest < LAST_S) this.#ended()
      },
      current.rest * 1000 - CUE_MS,
    )
  }

  #ended(): void {
    const { state, commands, slots } = this.#parts
    if (!state.playing || state.held) return
    const entry = neighbour(state, 1, true)
    const { current } = slots
    if (!entry) this.finish()
    else if (entry.id !== state.currentId) void this.goTo(entry, true)
    else if (current.converted) void this.start(entry)
    else {
      current.element.currentTime = 0
      void this.sound(commands.begin())
    }
  }

  #sounding(): void {
    const { state, reports, stalls, controls } = this.#parts
    state.sounding()
    if (!state.local) {
      if (musicDismissed() === state.currentId) setMusicDismissed()
      setMusicFlag(true)
    }
    stalls.end()
    this.#recovery.playing()
    controls.show('playing')
    this.#noteDuration()
    void reports.send(true)
  }

  #noteDuration(): void {
    const { state, slots } = this.#parts
    const { converted, plan, element } = slots.current
    const duration = (converted && plan?.duration_s) || element.duration
    if (Number.isFinite(duration) && duration > 0) state.movedTo(state.position, duration)
    this.#publishPosition()
  }

  #publishPosition(): void {
    const { slots, controls } = this.#parts
    controls.showPosition(slots.current.element.playbackRate)
  }

  #networkReturned(): void {
    const { state, preload, reports } = this.#parts
    if (state.local) return
    void reports.goOn(() => {
      const { current, error, held, position, wanted } = state
      if (current && error === 'offline' && !held) void this.start(current, position, wanted)
      else preload.soon()
    })
  }

  #tick(): void {
    const { state, reports, stalls } = this.#parts
    if (!state.playing) return
    const now = performance.now()
    stalls.tick(now)
    this.#recovery.tick(now)
    reports.tick()
  }
}
