import { ApiError, createPageClient } from '#core/api/client.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { createChain } from '#core/plain/chain.ts'
import { setMusicFlag } from '#core/shell/music-presence.svelte.ts'
import { musicDismissed, musicState, setMusicDismissed } from '../music-state.svelte.ts'
import { musicApi } from './api.ts'
import type { MusicQueue, QueuePatch } from './records.ts'

/*
 * The queue of the server as this page follows it. Every change raises its version, and a change made for another
 * version is refused.
 */

// --- Writing

interface PositionWrite {
  patch: QueuePatch
  keepalive: boolean
  sent?: Promise<unknown>
}

const writes = createChain()
/** The last in line, while that is a position which has not left yet. */
let waiting: PositionWrite | undefined

/** One write after another, or this page's own writes would refuse each other. Nothing is written for another viewer. */
function inTurn<T>(write: () => Promise<T>): Promise<T | undefined> {
  const isCurrent = viewer.asking()
  waiting = undefined
  return writes(() => (isCurrent() ? write() : undefined))
}

async function sendPatch(patch: QueuePatch, keepalive: boolean): Promise<void> {
  const { version } = await musicApi().patch(patch, keepalive)
  // Any other number: somebody else's change came between, and the hub tells of it.
  if (version === musicState.version + 1) musicState.saved(version)
}

/** Positions that wait go as one, the newest: a slow server must not let them pile up in front of a change. */
function writePosition(patch: QueuePatch, keepalive: boolean): Promise<unknown> | undefined {
  if (waiting) {
    waiting.patch = { ...waiting.patch, ...patch }
    waiting.keepalive ||= keepalive
    return waiting.sent
  }
  const own: PositionWrite = { patch, keepalive }
  void writes.soFar().then(() => {
    if (waiting === own) waiting = undefined
  })
  own.sent = inTurn(() => sendPatch(own.patch, own.keepalive))
  waiting = own
  return own.sent
}

/** Settings on their way to the server; an answer that left before them must not undo them. */
const unsaved = { shuffle: 0, repeat: 0 }

/** Position and settings; whether the server has them. A write that fails is not missed: the next one says more. */
export async function writeQueue(patch: QueuePatch, keepalive = false): Promise<boolean> {
  if (musicState.local) return false
  const settings = (['shuffle', 'repeat'] as const).filter((name) => patch[name] !== undefined)
  for (const name of settings) unsaved[name]++
  try {
    await (settings.length > 0 ? inTurn(() => sendPatch(patch, keepalive)) : writePosition(patch, keepalive))
    return true
  } catch {
    return false
  } finally {
    for (const name of settings) unsaved[name]--
  }
}

/** Takes over what the server says, but for settings that are on their way there. */
export function acceptQueue(queue: MusicQueue): void {
  const older = queue.version < musicState.version
  musicState.applyQueue({
    ...queue,
    shuffle: older || unsaved.shuffle ? musicState.shuffle : queue.shuffle,
    repeat: older || unsaved.repeat ? musicState.repeat : queue.repeat,
  })
  if (wanted > queue.version) void readNewer()
}

/** Never waits for a lost server: the other writes stand in line behind it. */
let impatient: ReturnType<typeof musicApi> | undefined
export const readQueue = (): Promise<MusicQueue> => {
  impatient ??= musicApi(createPageClient(false))
  return impatient.queue()
}

export const isOutdated = (error: unknown): boolean =>
  error instanceof ApiError && (error.status === 409 || error.status === 412)

interface Change {
  send(version: number): Promise<MusicQueue>
  /** It names an entry and its place, which mean the same only in the same order. */
  sameOrder?: boolean
  /** Called with the answer, or with the queue as another device left it. */
  take(queue: MusicQueue, done: boolean): void
}

/** Changes what is in the queue; false when another device was first and the change was given up. */
export async function changeQueue({ send, sameOrder = false, take }: Change): Promise<boolean> {
  const order = () => musicState.entries.map(({ id }) => id).join()
  const done = await inTurn(async () => {
    musicState.setConflict(false)
    const before = order()
    for (let tries = 1, { version } = musicState; ; tries++) {
      try {
        take(await send(version), true)
        return true
      } catch (error) {
        if (!isOutdated(error)) throw error
      }
      try {
        const fresh = await readQueue()
        take(fresh, false)
        version = fresh.version
      } catch (error) {
        console.error('music: the queue could not be read', error)
        return false
      }
      if (tries === 2 || (sameOrder && order() !== before)) {
        musicState.setConflict(true)
        return false
      }
    }
  })
  return done === true
}

/** Withdraws the offer to go on, once everything before it is written and if `stands` still says so. */
export const dismissQueue = (stands: () => boolean): Promise<MusicQueue | undefined> =>
  inTurn(async () => (stands() ? musicApi().dismiss(musicState.version) : undefined))

// --- Following other devices

type Follow = (queue: MusicQueue) => void

/** Without a player there is nothing to disturb. */
const justShow: Follow = (queue) => {
  acceptQueue(queue)
  if (queue.resume_here !== true) musicState.offerBar(false)
}

let follow = justShow

/** The player decides what a change elsewhere means for what it plays. */
export const onQueueChange = (fn: Follow): void => {
  follow = fn
}

let wanted = 0
let forced = false
let reading = false

const isDue = () => musicState.loaded && !musicState.local && (forced || wanted > musicState.version)

async function readNewer(): Promise<void> {
  if (reading) return
  reading = true
  try {
    if (!musicState.loaded) await loadMusicQueue()
    for (let reads = 0; reads < 3 && isDue(); reads++) {
      // The change may be this page's own, and its answer on the way.
      await writes.soFar()
      if (!isDue()) return
      forced = false
      const isCurrent = viewer.asking()
      const queue = await musicApi().queue()
      if (!isCurrent() || musicState.local || queue.version <= musicState.version) return
      follow(queue)
      musicState.setConflict(false)
    }
  } catch {
    // The next notice reads again.
  } finally {
    reading = false
  }
}

/** The hub tells of a change, this page's own included. */
export function queueChanged(version: number): void {
  wanted = Math.max(wanted, version)
  void readNewer()
}

/** Changes may have been missed. */
export function refreshMusicQueue(): void {
  if (musicState.loaded) {
    forced = true
    void readNewer()
  } else if (asked) void loadMusicQueue()
}

// --- The first load

let first: Promise<void> | undefined
/** Somebody wants the queue of this viewer. */
let asked = false

async function load(): Promise<void> {
  const isCurrent = viewer.asking()
  let queue = await musicApi().queue()
  if (isCurrent() && queue.current_id && queue.current_id === musicDismissed()) {
    if (queue.resume_here) queue = await dismissLate(queue)
    else setMusicDismissed()
  }
  if (!isCurrent() || musicState.loaded) return
  musicState.applyQueue(queue)
  musicState.offerBar(queue.resume_here === true && musicState.active)
  setMusicFlag(musicState.bar)
}

/** The bar was closed, but the server has not heard of it. */
async function dismissLate(queue: MusicQueue): Promise<MusicQueue> {
  try {
    const answer = await musicApi().dismiss(queue.version)
    if (musicDismissed() === queue.current_id) setMusicDismissed()
    return answer
  } catch {
    return { ...queue, resume_here: false }
  }
}

/** Reads the queue once per viewer; always resolves, and a load that failed is forgotten. */
export function loadMusicQueue(): Promise<void> {
  asked = true
  if (first) return first
  const own = load().catch(() => {
    if (first === own) first = undefined
  })
  first = own
  return own
}

/** Somebody else's queue will be read. */
export function forgetQueue(): void {
  first = undefined
  asked = false
  wanted = 0
  forced = false
}
