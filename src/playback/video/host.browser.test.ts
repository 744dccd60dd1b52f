/*
 * Drives the one shared `host` through opening, closing, docking, following episodes and reloads,
 * with a fake player behind it. Tests push snapshots in with `latest().show(...)`, let faked
 * seconds pass, and then read the host's fields or the calls that the fake has recorded. The host
 * is a module-level object that outlives a test, so the hooks have to close it and put its
 * placement back. Its one-second tick drives the countdowns, which is why the clock is faked
 * before anything is opened.
 */
import { flushSync } from 'svelte'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { reloadHooks } from '#core/app/reload.ts'
import { openVideo } from '#core/app/video.svelte.ts'
import { answerApi } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { watchAs } from '#core/testing/viewer.ts'
import type { LibraryItem } from '#library/records.ts'
import { loadHost, localHandoff, stopHere } from '../devices/here.svelte.ts'
import { musicState } from '../music-state.svelte.ts'
import { saveReloadState, takeReloadState } from '../reload-state.ts'
import { restore } from '../restore.ts'
import { host } from './host.svelte.ts'
import { latest, players } from './testing.ts'

// Vitest hoists this above the imports, so the host makes its players from the same module that
// `latest` and `players` come from here.
vi.mock('./player.ts', () => import('./testing.ts'))

const season = { id: 's1', kind: 'season', name: '', season_number: 1 }
/**
 * Each was left at 402 s, a number that no snapshot here uses: where a test reads 402, it came
 * from the item and not from the player.
 */
const episodes = [1, 2, 3, 4, 5, 6].map(
  (episode_number): LibraryItem => ({
    id: `e${episode_number}`,
    kind: 'episode',
    name: `Episode ${episode_number}`,
    series_name: 'The Lighthouse',
    series_id: 'series',
    season_id: 's1',
    season_number: 1,
    episode_number,
    watch: { watched: false, position_s: 402 },
  }),
)

// The host starts its interval in `open`, not when it is imported, so faking the timers here is
// early enough to catch it.
beforeEach(() => {
  vi.useFakeTimers()
  answerApi({
    ...Object.fromEntries(episodes.map((item) => [`GET /items/${item.id}`, item])),
    'GET /items/s1/children': { items: episodes },
    'GET /items/series/children': { items: [season] },
  })
})

// `close` leaves `navigate` and the placement alone, so both are reset by hand. It runs before the
// real timers return, because the interval to be cleared belongs to the fake clock.
afterEach(async () => {
  host.navigate = undefined
  host.place('full')
  await host.close()
  vi.useRealTimers()
  players.length = 0
})

/**
 * Neighbours are the last thing that the host loads for a title, so once one is there the item has
 * been read too. The first episode has no previous one, hence either will do.
 */
const settle = () => vi.waitFor(() => expect(host.next ?? host.previous).toBeDefined())
/**
 * The async form also lets promises settle between timers; `pass(0)` is used for that alone.
 */
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

/** The credits of the open episode roll until the next one starts. */
async function watchToTheEnd() {
  // Without its neighbours the episode has nothing to go on to, and the countdown would lead
  // nowhere.
  await settle()
  const { itemId } = host
  latest().show({ position: 575 })
  // Ten ticks of one second use up a countdown that begins at 10.
  await pass(10)
  expect(host.itemId).not.toBe(itemId)
}

describe('titles', () => {
  it('the next start waits until the session before has ended', async () => {
    const heard = deferred()
    host.open('e1')
    const first = latest()
    // Holds the end of the first session open. The host chains the next start to it, so
    // `second.opened` has to stay empty until `heard` resolves.
    first.closes = heard.promise
    host.open('e3', 30, { private: true })
    const second = latest()
    // The same title again is a no-op: no third player is made, and the start stays 30 instead of
    // becoming 99.
    host.open('e3', 99)
    await pass(1)
    expect([players.length, first.calls, second.opened]).toEqual([2, ['close'], undefined])
    heard.resolve()
    await pass(0)
    expect(second.opened).toEqual(['e3', expect.objectContaining({ startS: 30, private: true })])
    expect([openVideo.itemId, musicState.held]).toEqual(['e3', true])
  })

  it('stops every clock that it has started, or the countdown of the next one would run twice as fast', async () => {
    // Spied on after the clock was faked, so these wrap the fake functions that the host is going
    // to call.
    const [started, stopped] = [vi.spyOn(window, 'setInterval'), vi.spyOn(window, 'clearInterval')]
    host.open('e1')
    await settle()
    await host.close()
    // Turns each returned timer id into an argument list, the shape in which `clearInterval` calls
    // are recorded. The check for an empty list keeps the last expectation from passing when no
    // clock was started at all.
    const clocks = started.mock.results.map(({ value }) => [value])
    expect(clocks).not.toEqual([])
    expect(stopped.mock.calls).toEqual(expect.arrayContaining(clocks))
  })

  it('a title that was closed again is never started', async () => {
    host.open('e1')
    // Not awaited, so it comes before the queued start of the player. It raises the generation,
    // and the start finds itself outdated and gives up.
    void host.close()
    await pass(1)
    expect([latest().opened, host.itemId, openVideo.itemId, musicState.held]).toEqual([undefined, '', undefined, false])
  })

  it('is not handed on from its start while the server has yet to say where it goes on', async () => {
    await loadHost()
    host.open('e1')
    // With `startKnown` false the host's position is undefined, although the snapshot says 0.
    // Handing on that 0 would lose the place; once the item is read, its 402 can be used.
    latest().show({ status: 'loading', position: 0, startKnown: false })
    expect(localHandoff()).toBeUndefined()
    await settle()
    expect(localHandoff()?.handoff.position_s).toBe(402)
  })

  it('is handed on from where another device has come to during a long pause', async () => {
    await loadHost()
    host.open('e1')
    latest().show({ status: 'paused', position: 30 })
    // A place marked as old must not be returned to, so the 30 of the snapshot gives way to the
    // 402 of the item.
    Object.assign(latest().player.controller, { placeIsOld: true })
    const here = localHandoff()
    if (here) await stopHere(here)
    expect(here?.handoff.position_s).toBe(402)
  })

  it('names what plays, and takes the name back', async () => {
    const before = document.title
    host.open('e2')
    await settle()
    // The page title and the media metadata are written by effects, which have not run yet at this
    // point; `kicker` is derived and would be right without it.
    flushSync()
    expect(host.kicker).toBe('The Lighthouse · S1 E2')
    expect(document.title).toContain('The Lighthouse · S1E2 · Episode 2')
    expect(navigator.mediaSession.metadata?.title).toBe('Episode 2')
    void host.close()
    flushSync()
    expect([document.title, navigator.mediaSession.metadata]).toEqual([before, null])
  })

  it('the picture stays one element, whatever is opened and wherever it is', async () => {
    const element = host.element()
    host.open('e1')
    const box = element.parentElement
    expect(box?.getBoundingClientRect().width).toBe(innerWidth)
    // `open` does not touch the placement, so the second title appears in this same dock.
    host.place('mini', { left: 10, top: 20, width: 76, height: 46 })
    host.open('e2')
    expect([host.element(), element.parentElement]).toEqual([element, box])
    expect([host.placement, box?.style.left, box?.style.width]).toEqual(['mini', '10px', '76px'])
    // Goes to the mini place without a dock, which leaves the picture unseen but still in the
    // page, and pauses the player.
    host.hide()
    expect([box?.style.visibility, latest().calls]).toEqual(['hidden', ['pause']])
    void host.close()
    expect(element.isConnected).toBe(false)
  })
})

describe('episodes', () => {
  it('do not follow one that has ended once something else has the sound', async () => {
    host.open('e1')
    await settle()
    latest().show({ status: 'ended', position: 600 })
    await pass(5)
    expect(host.card.remaining).toBe(5)
    // An ended title has nothing left to pause, so here `pause` has to cancel the countdown, which
    // stood at 5 after five ticks.
    host.pause()
    await pass(20)
    expect([host.itemId, host.card.up]).toEqual(['e1', false])
  })

  it('follow one another, as privately as the first, until somebody has to say that they are there', async () => {
    host.open('e1', undefined, { private: true })
    // Three episodes start by themselves: e2, e3 and e4. The host opens them without options, so
    // the privacy has to carry over from e1.
    while (host.itemId !== 'e4') await watchToTheEnd()
    expect(latest().opened?.[1].private).toBe(true)
    await settle()
    latest().show({ position: 575 })
    await pass(20)
    expect([host.itemId, host.card.still, latest().calls]).toEqual(['e4', true, ['pause']])
    // A touch alone does not answer the question once it is up; that takes `stillWatching`, which
    // starts a new countdown at 10 and plays again.
    latest().show({ position: 585, status: 'paused' })
    host.touched()
    await pass(5)
    expect(host.card.still).toBe(true)

    host.stillWatching()
    expect([host.card.still, host.card.remaining, latest().calls.at(-1)]).toEqual([false, 10, 'play'])
    latest().show({ position: 580 })
    await pass(10)
    expect(host.itemId).toBe('e5')
  })

  it('a touch starts the count again', async () => {
    host.open('e1')
    // Without the touches the run would stop at e4, as in the test before; with them the fourth
    // start in a row still happens.
    for (const id of ['e2', 'e3', 'e4']) {
      await watchToTheEnd()
      expect(host.itemId).toBe(id)
      host.touched()
    }
    await watchToTheEnd()
    expect(host.itemId).toBe('e5')
  })

  it('the countdown stands still while the picture does', async () => {
    host.open('e1')
    await settle()
    latest().show({ position: 575 })
    await pass(4)
    // Four ticks took the countdown from 10 to 6, and thirty more seconds of a paused picture must
    // leave it there.
    latest().show({ position: 579, status: 'paused' })
    await pass(30)
    expect([host.itemId, host.card.remaining]).toEqual(['e1', 6])
  })

  it('credits that come too soon start the next episode, which then waits for somebody', async () => {
    host.open('e1')
    await settle()
    const markers = [{ kind: 'credits' as const, start_s: 20, end_s: 30 }]
    const plan = { ...host.snap?.plan, markers } as NonNullable<NonNullable<typeof host.snap>['plan']>
    latest().show({ position: 25, plan })
    await pass(10)
    expect(host.itemId).toBe('e2')
    await settle()
    // Second 25 lies within the marked credits of 20 to 30 again. Going on as from e1 would run
    // through a season marked like this at ten seconds an episode, so the card stays up at 0
    // without advancing.
    latest().show({ position: 25, plan })
    await pass(30)
    expect([host.itemId, host.card]).toEqual(['e2', { up: true, atBoundary: true, remaining: 0, still: false }])
  })
})

describe('a reload', () => {
  it('brings the mini player back as it was, once and only where it was', async () => {
    host.place('mini', { left: 0, top: 0, width: 76, height: 46 })
    host.open('e1', undefined, { private: true })
    latest().show({ position: 321, status: 'paused', wantsPlay: false })
    reloadHooks.video?.()
    expect(host.itemId).toBe('')
    // A mini player is not given out for `false`, and asking does not use it up: `restore` still
    // finds it below.
    expect(takeReloadState(false)).toBeUndefined()
    await restore()
    await pass(0)
    expect([host.placement, latest().opened]).toEqual([
      'mini',
      ['e1', expect.objectContaining({ startS: 321, private: true, autoplay: false })],
    ])
    await host.close()
    await restore()
    expect(host.itemId).toBe('')
  })

  it('brings nothing back for somebody who is chosen before the player has loaded', async () => {
    watchAs()
    saveReloadState({ kind: 'mini', itemId: 'e1', private: false, playing: true })
    // Left pending on purpose, so that the other viewer is chosen while the restore is still under
    // way.
    const restored = restore()
    watchAs({}, { id: 'child', kids: true })
    await restored
    expect(host.itemId).toBe('')
  })

  it('comes without a word from the application, or after the browser has dropped a hidden page', async () => {
    // The mocked getter stays in force after the event, because the host also reads
    // `document.hidden` on its ticks and on new snapshots.
    const hide = (hidden: boolean) => {
      vi.spyOn(document, 'hidden', 'get').mockReturnValue(hidden)
      document.dispatchEvent(new Event('visibilitychange'))
    }
    const saved = { itemId: 'e1', position: 5, private: true }
    host.open('e1', undefined, { private: true })
    latest().show({ position: 5 })
    hide(true)
    expect(takeReloadState(false)).toMatchObject(saved)
    latest().show({ position: 9 })
    // One tick while hidden and playing keeps the state again, now with position 9.
    await pass(1)
    expect(takeReloadState(false)).toMatchObject({ ...saved, position: 9 })
    // Phones pause what nobody sees.
    latest().show({ position: 9, status: 'paused', wantsPlay: false })
    // No time has passed, so this was not a tick: a changed wish to play is kept as soon as its
    // snapshot arrives.
    expect(takeReloadState(false)).toMatchObject({ position: 9, playing: false })
    hide(true)
    // Being seen again forgets what was kept, since the page was not dropped after all.
    hide(false)
    expect(takeReloadState(false)).toBeUndefined()
    hide(true)
    void host.close()
    expect(takeReloadState(false)).toBeUndefined()

    host.open('e1', 5, { private: true })
    // `persisted` is false by default, so the page counts as gone: the host closes first, which
    // forgets the kept state, and keeps the new one afterwards.
    dispatchEvent(new PageTransitionEvent('pagehide'))
    expect([host.itemId, takeReloadState(false)]).toEqual(['', expect.objectContaining(saved)])
  })
})
