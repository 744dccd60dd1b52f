import { setMusicFlag } from '#core/shell/music-presence.svelte.ts'
import type { DownloadRecord } from '#offline/records.ts'
import type { PlaybackApi } from '../../engine/plan.ts'
import { type MusicState, musicDismissed, setMusicDismissed } from '../../music-state.svelte.ts'
import { musicApi } from '../api.ts'
import type { QueueWatch } from '../queue-watch.ts'
import type { MusicPlayOptions, MusicQueue, QueueContinuation, QueueSource } from '../records.ts'
import { isOutdated, type ServerQueue } from '../server-queue.ts'
import { type Arrangement, QueueChanges } from './changes.ts'
import { Commands } from './commands.ts'
import { MediaControls } from './controls.ts'
import { Follower } from './follow.ts'
import { LocalQueue } from './local.ts'
import { neighbour } from './order.ts'
import { Plans } from './plans.ts'
import { Player } from './player.ts'
import { Preload } from './preload.ts'
import { Replacement } from './replacement.ts'
import { Reports } from './reports.ts'
import { Slots } from './slots.ts'
import { Stalls } from './stalls.ts'
import { SoundLock } from './unlock.ts'

/** Whoever goes back later than this hears the track again. */
const RESTART_S = 3

/** What the music player needs of the page it plays in. */
export interface MusicEnv {
  /** What every view shows of it. */
  state: Readonly<MusicState>
  queue: ServerQueue
  /** Tells what other devices do to the queue. */
  watch: QueueWatch
  api: PlaybackApi
  /** Like `api`, for what is not urgent: a failure there does not count as a lost server. */
  quietApi: PlaybackApi
}

/**
 * The music player. It carries out the commands and leaves the rest to its parts, which know only those of their own
 * line and of the lines before it:
 *
 * - `commands.ts` tells which command is the latest, so that older work gives way;
 * - `plans.ts` asks the server how to play a track, `unlock.ts` the browser whether it may sound;
 * - `slots.ts` has the two elements: one plays, one holds the next track (`slot.ts`);
 * - `reports.ts` tells the server where the music is, and after a long silence asks it first;
 * - `preload.ts` gets the next track ready, `stalls.ts` lowers the bit rate of the current one;
 * - `controls.ts` has the operating system's media controls;
 * - `player.ts` plays one entry after another, `recovery.ts` decides what follows when one does not play;
 * - `follow.ts` decides what a changed queue means for what plays, `changes.ts` arranges the server's queue;
 * - `local.ts` has a queue of downloads, which `adoption.ts` hands over to the server;
 * - `replacement.ts` puts other music in the place of all that.
 */
export class MusicEngine {
  #env: MusicEnv
  #commands = new Commands()
  #slots: Slots
  #reports: Reports
  #preload: Preload
  #controls: MediaControls
  #player: Player
  #follower: Follower
  #changes: QueueChanges
  #local: LocalQueue
  #replacement: Replacement

  constructor(env: MusicEnv) {
    const { state, queue, api } = env
    const commands = this.#commands
    const plans = new Plans(api, env.quietApi)
    const lock = new SoundLock()
    const slots = new Slots(state, { plans, lock })
    const reports = new Reports({ state, queue, slots, api, catchUp: () => follower.catchUp() })
    const preload = new Preload({ state, slots, plans })
    const stalls = new Stalls({ state, slots, plans, commands })
    const controls = new MediaControls(state, {
      play: () => void this.resume(),
      pause: () => this.pause(),
      previous: () => this.previous(),
      next: () => this.next(),
      stop: () => this.pause(),
      seekTo: (seconds) => this.seek(seconds),
      seekBy: (seconds) => void reports.goOn(() => this.seek(slots.current.position + seconds)),
    })
    const player = new Player({
      state,
      queue,
      commands,
      plans,
      lock,
      slots,
      reports,
      preload,
      stalls,
      controls,
    })
    const follower: Follower = new Follower({ state, queue, player, preload, reports, controls })
    const changes = new QueueChanges({ state, queue, player, follower })
    const local = new LocalQueue({ state, queue, slots, preload, controls, player, reports, follower, changes })

    this.#env = env
    this.#slots = slots
    this.#reports = reports
    this.#preload = preload
    this.#controls = controls
    this.#player = player
    this.#follower = follower
    this.#changes = changes
    this.#local = local
    this.#replacement = new Replacement({ state, queue, player, reports, follower, local })
  }

  /** Takes its place in the page, and begins to listen; answers how to stop. */
  init(): () => void {
    const stops = [
      this.#player.listen(),
      this.#reports.listen(),
      this.#follower.listen(this.#env.watch),
      this.#local.listen(),
    ]
    return () => {
      this.reset()
      for (const stop of stops) stop()
    }
  }

  // What plays

  play(source: QueueSource, options?: MusicPlayOptions): Promise<void> {
    return this.#replacement.play(source, options)
  }

  playDownloaded(records: readonly DownloadRecord[], options?: MusicPlayOptions): Promise<void> {
    return this.#local.play(records, options)
  }

  continueQueue(sent: QueueContinuation): Promise<void> {
    return this.#replacement.continueQueue(sent)
  }

  async jumpTo(entryId: string): Promise<void> {
    const entry = this.#env.state.entries.find(({ id }) => id === entryId)
    if (!entry) return
    this.#reports.told.confirmed()
    this.#player.takeOver()
    await this.#player.goTo(entry, true)
  }

  next(): void {
    const { state } = this.#env
    void this.#reports.goOn(() => {
      const entry = neighbour(state, 1)
      if (entry) void this.#player.goTo(entry, state.wanted)
      else this.#player.finish()
    })
  }

  previous(): void {
    const { state } = this.#env
    void this.#reports.goOn(() => {
      const entry = this.#slots.current.position > RESTART_S ? undefined : neighbour(state, -1)
      if (entry) void this.#player.goTo(entry, state.wanted)
      else this.seek(0)
    })
  }

  // How it plays

  async toggle(): Promise<void> {
    if (this.#env.state.playing) this.pause()
    else await this.resume()
  }

  async resume(): Promise<void> {
    const isStillWanted = this.#player.takeOver()
    await this.#reports.goOn(() => isStillWanted() && this.#resume())
  }

  async #resume(): Promise<void> {
    const { state } = this.#env
    const entry = state.current
    if (!entry) return
    const { entryId, plan, element } = this.#slots.current
    if (entryId !== entry.id || !plan || element.error) return this.#player.start(entry, state.position)
    state.resumed()
    await this.#player.sound(this.#commands.begin())
  }

  pause(): void {
    this.#player.giveUp()
    this.#commands.begin()
    this.#env.state.halted()
    this.#slots.current.element.pause()
    this.#controls.show('paused')
    void this.#reports.send()
  }

  seek(seconds: number): void {
    const target = Number.isFinite(seconds) ? Math.max(0, seconds) : 0
    this.#reports.told.confirmed()
    const { state } = this.#env
    const { current } = this.#slots
    const entry = state.current
    state.movedTo(target)
    if (!entry || !current.plan) return
    if (current.converted && !current.buffered(target)) {
      void this.#player.start(entry, target, state.wanted)
      return
    }
    current.element.currentTime = target - current.offset
    void this.#reports.send()
  }

  setVolume(volume: number, muted?: boolean): void {
    this.#env.state.setVolume(volume, muted)
    this.#slots.followVolume()
  }

  async cycleRepeat(): Promise<void> {
    const { state, queue } = this.#env
    const { repeat: before } = state
    const repeat = before === 'off' ? 'all' : before === 'all' ? 'one' : 'off'
    state.arranged({ repeat })
    this.#preload.soon()
    await queue.write({ repeat })
  }

  // The queue

  get #arrangement(): Arrangement {
    return this.#env.state.local ? this.#local : this.#changes
  }

  addNext(source: QueueSource): Promise<void> {
    return this.#arrangement.add(source, 'next')
  }
  addToEnd(source: QueueSource): Promise<void> {
    return this.#arrangement.add(source, 'end')
  }
  move(entryId: string, to: number): Promise<void> {
    return this.#arrangement.move(entryId, to)
  }
  remove(entryId: string): Promise<void> {
    return this.#arrangement.remove(entryId)
  }
  clear(): Promise<void> {
    return this.#arrangement.clear()
  }
  setShuffle(on: boolean): Promise<void> {
    return this.#arrangement.shuffle(on)
  }

  // Giving way

  /** Music waits for a video, and does not go on by itself afterwards. */
  hold(on: boolean): void {
    const { state } = this.#env
    // A later request may have come while this one waited for the player.
    if (on !== state.held) return
    if (on) {
      this.pause()
      this.#controls.giveAway()
    } else if (state.bar) {
      this.#controls.take(state.current)
      this.#controls.show('paused')
    }
  }

  /** Playback moved elsewhere; it can go on here from the same place. */
  async stop(): Promise<void> {
    const { state } = this.#env
    const { current } = this.#slots
    const position = current.plan ? current.position : state.position
    const isLatest = this.#commands.begin()
    current.element.pause()
    await this.#reports.send()
    if (!isLatest()) return
    this.#player.silence()
    state.movedTo(position)
    this.#controls.show('paused')
  }

  /** Closes the music bar: the music ends here, and no device offers to go on with it. */
  async dismiss(): Promise<void> {
    const { state, queue } = this.#env
    const { current: entry, local } = state
    if (!entry) return
    const { plan, position: played } = this.#slots.current
    const position = plan ? played : state.position
    void this.#reports.send()
    setMusicFlag(false)
    this.#player.halt()
    this.#controls.release()
    state.closed(position)
    if (local) return

    const isLatest = this.#commands.noneSince()
    setMusicDismissed(entry.id)
    let answer: MusicQueue | undefined
    try {
      answer = await queue.dismiss(isLatest)
    } catch (error) {
      if (!isOutdated(error)) throw error
      const fresh = await queue.read()
      if (!isLatest() || !fresh.resume_here || fresh.current_id !== entry.id) return
      answer = await musicApi().dismiss(fresh.version)
    }
    if (!answer) return
    if (musicDismissed() === entry.id) setMusicDismissed()
    if (isLatest() && answer.version >= state.version) queue.accept(answer)
  }

  /** The music belonged to somebody else. */
  reset(): void {
    this.#local.leave()
    this.#player.halt()
    this.#controls.release()
  }
}
