import { ApiError } from '#core/api/client.ts'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { closeVideo } from '#core/app/video.svelte.ts'
import { probeMediaStatus } from '#core/media/server-media.ts'
import { DeadlineError, withDeadline } from '#core/plain/deadline.ts'
import { setMusicFlag } from '#core/shell/music-presence.svelte.ts'
import { localTrackPlan } from '../../local-queue.ts'
import { musicDismissed, musicState, setMusicDismissed } from '../../music-state.svelte.ts'
import { mediaSessionActions, mediaSessionPosition, mediaSessionState, mediaSessionTrack } from '../media-session.ts'
import { serverQueue } from '../queue.ts'
import type { QueueEntry } from '../records.ts'
import { openCopy } from './copies.ts'
import { isCutOff, neighbour } from './order.ts'
import { planTrack, stopSession } from './plans.ts'
import { preloadSoon } from './preload.ts'
import { showQuality } from './quality.ts'
import { queuePlace, report, reportWhenDue } from './reports.ts'
import { measureAhead, newCommand, noCommandSince, slots, swapSlots } from './slots.ts'
import { beginStall, endStall, forgetLowering, lowerWhenStalled } from './stalls.ts'
import { unlockSound, untilClipLoaded } from './unlock.ts'

const TICK_MS = 1000
const START_MS = 10_000
const MAX_SKIPS = 3
/** Whoever goes back later than this hears the track again. */
const RESTART_S = 3
/** The last breath of a track. */
const LAST_S = 0.3
const CUE_MS = 15
/** A track that has played this long does not just pretend to. */
const STEADY_MS = 10_000

/** Tracks skipped or started again in a row. */
let skips = 0
let playingSince: number | undefined

// --- The system's media controls: a video has them while it holds the music

let unbind: (() => void) | undefined

function bindSession(): void {
  unbind ??= mediaSessionActions({
    play: () => void resume(),
    pause,
    previous,
    next,
    stop: pause,
    seekTo: seek,
    seekBy: (seconds) => seek(slots.current.position + seconds),
  })
}

export function releaseSession(): void {
  unbind?.()
  unbind = undefined
}

const showState = (state: MediaSessionPlaybackState) => musicState.held || mediaSessionState(state)

function publishPosition(): void {
  const { held, duration, position } = musicState
  if (!held) mediaSessionPosition(duration, position, slots.current.element.playbackRate)
}

/** Music waits for a video, and does not go on by itself afterwards. */
export function hold(on: boolean): void {
  // A later request may have come while this one waited for the player.
  if (on !== musicState.held) return
  if (on) {
    pause()
    releaseSession()
    mediaSessionState('none')
  } else if (musicState.bar) {
    bindSession()
    mediaSessionTrack(musicState.current)
    mediaSessionState('paused')
  }
}

// --- Tracks

/** Lets the current slot sound. A browser may refuse, and then the music is simply paused. */
async function sound(isLatest: () => boolean): Promise<void> {
  const { element } = slots.current
  const started = element.play()
  try {
    await withDeadline(() => started, START_MS)
  } catch (error) {
    // A damaged file tells of it by an event of its own.
    if (!isLatest() || element.error) return
    musicState.halted(error instanceof DeadlineError ? 'failed' : undefined)
    element.pause()
  }
}

export async function start(entry: QueueEntry, from = 0, play = true): Promise<void> {
  const isLatest = newCommand()
  const { held, local } = musicState
  const aloud = play && !held
  endStall()
  playingSince = undefined
  musicState.started(entry, from, aloud)
  if (!held) {
    bindSession()
    mediaSessionTrack(entry)
  }
  if (aloud) dispatchEvent(new Event('orvan:music-play'))
  if (slots.next.entryId === entry.id && slots.next.ready && from === 0) return handOver(aloud)

  const slot = slots.current
  const token = slot.begin(entry)
  musicState.loadedAhead(0)
  const isWanted = () => isLatest() && token === slot.token
  const { id } = entry.item
  try {
    if (local) {
      const [copy] = await Promise.all([openCopy(id), untilClipLoaded()])
      if (!isWanted()) return copy.release()
      slot.playCopy(copy, localTrackPlan(copy), from)
    } else {
      const [plan] = await Promise.all([planTrack(id, { from, cancelled: () => !isWanted() }), untilClipLoaded()])
      if (!isWanted()) return stopSession(id, plan)
      slot.openPlan(plan)
      slot.stream(from)
    }
  } catch (error) {
    if (isLatest()) await failed(error, entry, aloud)
    return
  }
  showQuality(slot)
  preloadSoon()
  if (aloud) await sound(isLatest)
}

/** Makes an entry the current one, here and on the server. */
export function goTo(entry: QueueEntry, play: boolean): Promise<void> {
  void queuePlace.tell(serverQueue.write({ current_id: entry.id, position_s: 0 }), 0, entry.id)
  return start(entry, 0, play)
}

/** The next track waits in memory, and its slot takes over. */
async function handOver(play: boolean): Promise<void> {
  const isLatest = newCommand()
  const old = slots.current
  swapSlots()
  const { current } = slots
  current.ready = false
  const sounding = play ? sound(isLatest) : undefined
  // At its very end it sounds on while the new one begins.
  if (!(old.rest < LAST_S)) old.element.pause()
  old.entryId = ''
  showQuality(current)
  noteDuration()
  forgetLowering()
  skips = 0
  const { token } = old
  setTimeout(
    () => {
      if (token === old.token) old.clear()
      preloadSoon()
    },
    2 * LAST_S * 1000,
  )
  await sounding
}

async function failed(error: unknown, entry: QueueEntry, play: boolean): Promise<void> {
  if (error instanceof ApiError && error.status === 503) {
    if (error.code.startsWith('server_busy')) return musicState.halted('busy')
    if (error.code === 'updating') return musicState.halted('updating')
  }
  if (isCutOff()) return musicState.halted('offline')
  const other = neighbour(1)
  const reachable = musicState.local || !connectivity.unreachable
  if (!reachable || skips >= MAX_SKIPS || !other || other.id === entry.id) return musicState.halted('failed')
  skips++
  return goTo(other, play)
}

// --- What the elements tell

let cue: ReturnType<typeof setTimeout> | undefined

/** An element takes a moment to sound, and only tells that it has ended: the next track is cued in just before. */
function cueNext(): void {
  const { current, next } = slots
  if (!next.ready || next.entryId !== neighbour(1, true)?.id || !(current.rest < 2 * LAST_S)) return
  const { token } = current
  clearTimeout(cue)
  cue = setTimeout(
    () => {
      if (current === slots.current && token === current.token && current.rest < LAST_S) ended()
    },
    current.rest * 1000 - CUE_MS,
  )
}

function ended(): void {
  if (!musicState.playing || musicState.held) return
  const entry = neighbour(1, true)
  const { current } = slots
  if (!entry) finish()
  else if (entry.id !== musicState.currentId) void goTo(entry, true)
  else if (current.converted) void start(entry)
  else {
    current.element.currentTime = 0
    void sound(newCommand())
  }
}

/** The queue has played to its end and stands ready to begin again. */
function finish(): void {
  const { current } = slots
  musicState.halted()
  musicState.movedTo(0)
  // The session ends here, and the address of a stream with it.
  if (!current.stored) current.clear()
  else {
    current.element.pause()
    current.element.currentTime = 0
  }
  showState('paused')
  void serverQueue.write({ position_s: 0 })
}

function noteDuration(): void {
  const { converted, plan, element } = slots.current
  const duration = (converted && plan?.duration_s) || element.duration
  if (Number.isFinite(duration) && duration > 0) musicState.movedTo(musicState.position, duration)
  publishPosition()
}

function onPlaying(): void {
  musicState.sounding()
  if (!musicState.local) {
    if (musicDismissed() === musicState.currentId) setMusicDismissed()
    setMusicFlag(true)
  }
  endStall()
  playingSince = performance.now()
  showState('playing')
  noteDuration()
  report(true)
}

async function onError(): Promise<void> {
  const entry = musicState.current
  if (!entry) return
  const { wanted: play } = musicState
  if (musicState.local) return failed(new Error('the stored track did not play'), entry, play)
  if (connectivity.offline) return musicState.halted('offline')
  const isLatest = noCommandSince()
  const { src } = slots.current.element
  const epoch = connectivity.recovered
  if (src.startsWith('http') && (await probeMediaStatus(src)) === 0) await connectivity.confirmLoss(epoch)
  if (!isLatest()) return
  if (connectivity.unreachable || skips >= MAX_SKIPS) return musicState.halted('failed')
  skips++
  return start(entry, musicState.position, play)
}

for (const slot of [slots.current, slots.next]) {
  const { element } = slot
  const on = (type: string, react: () => unknown) =>
    element.addEventListener(type, () => {
      // Without a plan it is only the silence that unlocks the sound.
      if (slot === slots.current && slot.plan) react()
    })
  on('ended', ended)
  on('timeupdate', () => {
    musicState.movedTo(slot.position)
    measureAhead()
    publishPosition()
    cueNext()
  })
  on('progress', measureAhead)
  on('durationchange', noteDuration)
  on('canplay', () => preloadSoon())
  on('playing', () => {
    if (!element.paused && musicState.playing && !musicState.held) onPlaying()
  })
  on('pause', () => {
    if (element.ended || !element.paused) return
    endStall()
    musicState.halted()
    showState('paused')
  })
  on('waiting', () => {
    if (!musicState.playing) return
    musicState.waiting()
    playingSince = undefined
    beginStall()
  })
  on('error', onError)
}

connectivity.onRecovery(() => {
  const { current, error, held, local, position, wanted } = musicState
  if (local) return
  if (current && error === 'offline' && !held) void start(current, position, wanted)
  else preloadSoon()
})

const host = document.createElement('div')
host.id = 'music-host'
host.hidden = true
host.append(slots.current.element, slots.next.element)
document.body.append(host)

setInterval(() => {
  if (!musicState.playing) return
  const now = performance.now()
  lowerWhenStalled(now)
  if (playingSince !== undefined && now - playingSince >= STEADY_MS) skips = 0
  reportWhenDue(now)
}, TICK_MS)

// --- Commands

let takeOvers = 0

/** Somebody wants music now: it takes the sound from a video. Tells later whether nobody has done so since. */
export function takeOver(): () => boolean {
  unlockSound([slots.current.element, slots.next.element])
  skips = 0
  if (musicState.held) {
    musicState.hold(false)
    closeVideo()
  }
  const mine = ++takeOvers
  return () => mine === takeOvers
}

export async function resume(): Promise<void> {
  takeOver()
  const entry = musicState.current
  if (!entry) return
  const { entryId, plan, element } = slots.current
  if (entryId !== entry.id || !plan || element.error) return start(entry, musicState.position)
  musicState.resumed()
  await sound(newCommand())
}

export function pause(): void {
  newCommand()
  musicState.halted()
  slots.current.element.pause()
  showState('paused')
  report()
}

export const toggle = async (): Promise<void> => (musicState.playing ? pause() : resume())

export function next(): void {
  const entry = neighbour(1)
  if (entry) void goTo(entry, musicState.wanted)
  else finish()
}

export function previous(): void {
  const entry = slots.current.position > RESTART_S ? undefined : neighbour(-1)
  if (entry) void goTo(entry, musicState.wanted)
  else seek(0)
}

export function seek(seconds: number): void {
  const target = Number.isFinite(seconds) ? Math.max(0, seconds) : 0
  const { current } = slots
  const entry = musicState.current
  musicState.movedTo(target)
  if (!entry || !current.plan) return
  if (current.converted && !current.buffered(target)) return void start(entry, target, musicState.wanted)
  current.element.currentTime = target - current.offset
  report()
}

export async function jumpTo(entryId: string): Promise<void> {
  const entry = musicState.entries.find(({ id }) => id === entryId)
  if (!entry) return
  takeOver()
  await goTo(entry, true)
}

export function setVolume(volume: number, muted?: boolean): void {
  musicState.setVolume(volume, muted)
  slots.current.setVolume()
  slots.next.setVolume()
}

/** Empties both slots. */
export function silence(): void {
  newCommand()
  endStall()
  slots.current.clear()
  slots.next.clear()
  musicState.silenced()
}

/** Nothing is left to play, or somebody else plays it. */
export function halt(): void {
  silence()
  musicState.over()
  if (musicState.held) return
  mediaSessionTrack()
  mediaSessionState('none')
}

/** Playback moved elsewhere; it can go on here from the same place. */
export async function stop(): Promise<void> {
  const { current } = slots
  const entry = musicState.current
  const position = current.plan ? current.position : musicState.position
  const isLatest = newCommand()
  current.element.pause()
  if (entry) await serverQueue.write({ current_id: entry.id, position_s: position })
  if (!isLatest()) return
  silence()
  musicState.movedTo(position)
  showState('paused')
}
