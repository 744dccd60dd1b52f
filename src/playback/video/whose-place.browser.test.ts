/*
 * Checks which position wins when a film was watched here and perhaps on another device too: the
 * place shown here, and the place the server is left with. A real `PlaybackController` runs on
 * fake media, a fake clock and a server reduced to one number, `heard`. Each case is a step before
 * and a step after the moment another device may move that number. Flags shared by the module
 * decide whether the server answers, the network is up and playing is allowed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { answerApi } from '#core/testing/api.ts'
import { PlaybackController } from '../engine/controller.ts'
import { aPlan, FakeMedia } from '../engine/testing.ts'
import { restore } from '../restore.ts'
import { host } from './host.svelte.ts'

/** Where the server has the film, from whatever device it heard last. */
let heard = 0
/**
 * Replaced whenever a player is made, so read it only after opening, or it is the media of an
 * earlier player.
 */
let media = new FakeMedia()
/** A phone starts nothing without a touch. */
let refusesToPlay = false
let isOnline = true
/** Reports get no answer, and nothing keeps them. */
let isSilent = false

function createVideoPlayer() {
  media = new FakeMedia()
  if (refusesToPlay) media.playFailure = new DOMException('', 'NotAllowedError')
  // A report without a position leaves `heard` as it was. While silent it throws before the
  // assignment, so the server keeps its old place.
  const tell = async (_item: string, { position_s = heard }) => {
    if (isSilent) throw new Error('no answer')
    heard = position_s
  }
  const controller = new PlaybackController({
    api: {
      // A start that names no position gets the server's, which is how 3000 from another device
      // arrives here. It ignores `isSilent`, so a film can still be opened while reports fail.
      start: async (_item, { start_s = heard }) => aPlan({ session_id: crypto.randomUUID(), start_s }),
      progress: tell,
      stop: tell,
    },
    media,
    connectivity: { online: () => isOnline, subscribe: () => () => {} },
    caps: async () => ({ video_codecs: [], audio_codecs: [], containers: [] }),
    mediaUrl: (address) => address,
    probeStatus: async () => 206,
    fetchText: async () => '',
  })
  return { controller, media }
}

// Vitest moves this call above the imports; the inner arrow looks up the function only when a
// player is made.
vi.mock('./player.ts', () => ({ createVideoPlayer: () => createVideoPlayer() }))

beforeEach(() => {
  vi.useFakeTimers()
  answerApi({ 'GET /items/film': { id: 'film', kind: 'film', name: 'Lighthouse' } })
  refusesToPlay = isSilent = false
  isOnline = true
  heard = 600
  host.place('mini')
})

// The player is closed while the fake clock it was started under still runs.
afterEach(async () => {
  await host.close()
  vi.useRealTimers()
})

/**
 * The async form also lets waiting promises settle, so `pass(0)` finishes pending work without
 * moving the clock.
 */
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

async function open() {
  host.open('film')
  await pass(0)
}

async function watchTo(seconds: number) {
  await open()
  media.run(600)
  media.moveTo(seconds)
}

/** The device sleeps: its clock goes on, but nothing else does. */
const sleep = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)

async function pause(seconds = 700) {
  await watchTo(seconds)
  host.controller?.pause()
}

/**
 * Silence is set first, so the server never hears of 700 and stays at 600.
 */
function pauseUnheard() {
  isSilent = true
  return pause()
}

/**
 * `persisted` tells a page that is kept whole and may come back (true) from one that is unloaded
 * (false).
 */
const page = (type: string, persisted: boolean) => dispatchEvent(new PageTransitionEvent(type, { persisted }))

/** The browser drops the page as it is, and loads it again when somebody looks at it. */
async function drop() {
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  document.dispatchEvent(new Event('visibilitychange'))
  // Closing only gets rid of the player here; a dropped page would run no such step. What the
  // session storage held on hiding is therefore copied first and put back, for `restore` to find.
  const kept = { ...sessionStorage }
  await host.close()
  Object.assign(sessionStorage, kept)
}

// The film was left at 600 s, and is at 700 s wherever it is watched here. Another device may go on to 3000 s meanwhile.
test.each<[what: string, before: () => unknown, after: () => unknown, alone: number[], overtaken: number[]]>([
  ['opened and left', open, () => {}, [600, 600], [600, 3000]],
  [
    'not started by the browser',
    () => {
      // Read when the player is made, so it must be set before opening.
      refusesToPlay = true
      return open()
    },
    () => {},
    [600, 600],
    [600, 3000],
  ],
  ['paused', pause, () => {}, [700, 700], [700, 3000]],
  [
    'put aside and brought back',
    () => watchTo(700).then(() => page('pagehide', true)),
    () => page('pageshow', true),
    [700, 700],
    [3000, 3000],
  ],
  [
    'moved just before it was put aside',
    async () => {
      await watchTo(700)
      // No time passes between the move and the page being put aside, yet 900 must be kept. If
      // 3000 is heard afterwards, the second that follows must not bring a late report of 900 over
      // it.
      host.controller?.seek(900)
      page('pagehide', true)
    },
    () => pass(1).then(() => page('pageshow', true)),
    [900, 900],
    [3000, 3000],
  ],
  ['reloaded', () => watchTo(700).then(() => page('pagehide', false)), restore, [700, 700], [700, 3000]],
  ['dropped and opened later', () => watchTo(700).then(drop), () => pass(300).then(restore), [700, 700], [3000, 3000]],
  ['playing on a device that falls asleep', () => watchTo(700), () => sleep(60), [700, 600], [700, 3000]],
  [
    'playing on a device that has slept',
    () => watchTo(700),
    async () => {
      sleep(60)
      // This second lets timers run after the jump of the clock. Without it, as in the case
      // before, the film still shows 700 and closing leaves the server's place alone.
      await pass(1)
    },
    [700, 700],
    [3000, 3000],
  ],
  [
    'playing when the network goes for an hour',
    async () => {
      await watchTo(700)
      isOnline = false
      isSilent = true
      await pass(10)
    },
    async () => {
      sleep(60)
      await pass(10)
      isOnline = true
      isSilent = false
      await pass(1)
    },
    [700, 700],
    [3000, 3000],
  ],
  [
    'paused while the server is silent, and played on much later',
    pauseUnheard,
    () => {
      // The server still says 600 when nobody else watched, but the unheard 700 wins and is
      // reported. Only a place that changed elsewhere, 3000, replaces it.
      isSilent = false
      sleep(60)
      host.controller?.play()
    },
    [700, 700],
    [3000, 3000],
  ],
  [
    'paused while the server is silent, and closed much later',
    pauseUnheard,
    () => {
      // Closing after so long does not send the late 700: the server stays at 600, or at 3000.
      isSilent = false
      sleep(60)
    },
    [700, 600],
    [700, 3000],
  ],
  [
    'wound back after a long pause',
    pause,
    () => {
      sleep(60)
      // The skip counts from the place taken over, not from the one on the screen: 3000 - 10 =
      // 2990, and 700 - 10 = 690 when nobody else watched.
      host.controller?.skip(-10)
      host.controller?.play()
    },
    [690, 690],
    [2990, 2990],
  ],
  [
    'made private after a long pause',
    pause,
    () => {
      sleep(60)
      host.setPrivate(true)
    },
    [700, 700],
    [3000, 3000],
  ],
  [
    'seen in another version after a long pause',
    pause,
    () => {
      sleep(60)
      host.controller?.setVersion('director')
    },
    [700, 700],
    [3000, 3000],
  ],
  [
    'reloaded while it is paused, and then hidden by another screen',
    pause,
    async () => {
      // Unlike the next case, no long pause comes before the reload, so 700 stays on the screen
      // even when the server has 3000, and hiding the film does not overwrite that 3000.
      page('pagehide', false)
      await restore()
      await pass(0)
      host.hide()
    },
    [700, 700],
    [700, 3000],
  ],
  [
    'reloaded after a long pause',
    pause,
    () => {
      sleep(60)
      page('pagehide', false)
      return restore()
    },
    [700, 700],
    [3000, 3000],
  ],
  [
    'opened and then moved',
    open,
    async () => {
      // A move made by the viewer right after opening beats the other device: 900 replaces 3000 on
      // the server.
      host.controller?.seek(900)
      await pass(1)
    },
    [900, 900],
    [900, 900],
  ],
])('a film that is %s stands where it was watched last', async (_, before, after, alone, overtaken) => {
  for (const [elsewhere, expected] of [
    [undefined, alone],
    [3000, overtaken],
  ] as const) {
    // Both rounds run inside one test, so `beforeEach` does not come between them. The place is
    // reset here; a case that sets `isSilent` or `isOnline` must set it back in its own second
    // step.
    heard = 600
    await before()
    await pass(0)
    heard = elsewhere ?? heard
    await after()
    await pass(0)
    // Read before closing, because closing may still send a last report and so change `heard`.
    const here = host.position
    await host.close()
    expect([here, heard]).toEqual(expected)
  }
})
