import { tick } from 'svelte'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { type Profile, profileState } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { hints } from '#core/hints/hints.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { watchAs } from '#core/testing/viewer.ts'
import { car } from '#core/tv/car.svelte.ts'
import type { PlaybackSnapshot } from '../../engine/playback.ts'
import { aPlan } from '../../engine/testing.ts'
import type { PlanSubtitleTrack } from '../../records.ts'
import { host } from '../host.svelte.ts'
import MiniPlayer from '../mini/MiniPlayer.svelte'
import { latest, players } from '../testing.ts'
import { playerVolume } from '../volume.svelte.ts'
import { CONTROLS_HIDE_MS } from './auto-hide.ts'
import Player from './Player.svelte'

vi.mock('../player.ts', () => import('../testing.ts'))
vi.mock('#core/tv/car.svelte.ts', async (original) => {
  const { Car } = await original<typeof import('#core/tv/car.svelte.ts')>()
  return { Car, car: new Car(true) }
})

const film = { id: 'film', kind: 'film', name: 'Lighthouse' }

beforeEach(async () => {
  await i18n.ready()
  await i18n.ensure('player')
  answerApi({
    'GET /items/film': film,
    'GET /me/private': { item_ids: [] },
    'GET /me/hints': { enabled: true, dismissed: [] },
  })
  router.go('/film/film')
  router.go('/play/film?t=90')
  vi.spyOn(router, 'landing', 'get').mockReturnValue(location.pathname)
})

afterEach(async () => {
  await host.close()
  players.length = 0
  playerVolume.level = 1
  vi.useRealTimers()
})

/** The player with a film that plays. */
async function watch(more: Partial<PlaybackSnapshot> = {}) {
  const screen = await render(Player)
  await expect.poll(() => latest().opened).toBeTruthy()
  latest().show(more)
  await tick()
  return screen
}

const press = (key: string, more: KeyboardEventInit = {}) => {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more })
  ;(document.activeElement ?? document.body).dispatchEvent(event)
  return event.defaultPrevented
}

const idle = () => document.querySelector('.player.idle') !== null

describe('keys', () => {
  it('do what they say, and the others are left alone', async () => {
    await watch()
    expect(latest().opened).toEqual(['film', expect.objectContaining({ startS: 90 })])
    const { calls } = latest()
    const pressed = [' ', 'K', 'j', 'ArrowRight', 'MediaPause', 'MediaTrackNext'].map((key) => press(key))
    expect(pressed).not.toContain(false)
    expect(calls).toEqual(['toggle', 'toggle', 'skip -10', 'skip 10', 'pause', 'skip 10'])
    // A film has no episodes, and shortcuts of the browser are not the player's.
    expect([press('N'), press('p'), press('k', { ctrlKey: true }), press('Escape')]).toEqual(Array(4).fill(false))
    expect(calls).toHaveLength(6)
  })

  it('the volume goes in steps, and silence ends with the first step up', async () => {
    const screen = await watch()
    const element = host.element()
    press('ArrowDown')
    press('ArrowDown')
    expect([element.volume, playerVolume.level]).toEqual([0.9, 0.9])
    await expect.element(screen.getByText('Volume 90%')).toBeVisible()
    press('m')
    expect(element.muted).toBe(true)
    press('ArrowUp')
    expect([element.volume, element.muted]).toEqual([0.05, false])
    press('ArrowDown')
    expect([element.volume, element.muted]).toEqual([0, true])
    press('m')
    expect([element.volume, element.muted]).toEqual([0.25, false])
  })

  it('a focused button is pressed, and a menu keeps its keys', async () => {
    const screen = await watch()
    screen.getByRole('button', { name: 'Minimise the player' }).element().focus()
    expect(press(' ')).toBe(false)
    await screen.getByRole('button', { name: 'Audio and subtitles' }).click()
    await expect.element(screen.getByRole('dialog')).toBeVisible()
    expect([press('ArrowRight'), press('k')]).toEqual([false, false])
    expect(latest().calls).toEqual([])
  })
})

describe('controls', () => {
  it('go away while the film plays, and stay while it does not', async () => {
    vi.useFakeTimers()
    const screen = await watch()
    // A request that is still open would run out of time below.
    await expect.element(screen.getByText(film.name)).toBeInTheDocument()
    await vi.advanceTimersByTimeAsync(CONTROLS_HIDE_MS)
    expect(idle()).toBe(true)
    press('k')
    latest().show({ status: 'paused' })
    await vi.advanceTimersByTimeAsync(10 * CONTROLS_HIDE_MS)
    expect(idle()).toBe(false)
    latest().show({ status: 'playing' })
    await vi.advanceTimersByTimeAsync(CONTROLS_HIDE_MS)
    expect(idle()).toBe(true)
  })

  it('take no key and no finger while they are hidden, but the press of a screen reader', async () => {
    vi.useFakeTimers()
    const screen = await watch()
    await screen.getByRole('button', { name: 'Mute' }).click()
    await vi.advanceTimersByTimeAsync(CONTROLS_HIDE_MS)
    expect(idle()).toBe(true)
    const hit = screen
      .getByRole('slider')
      .elements()
      .map((each) => {
        const { left, top, width, height } = each.getBoundingClientRect()
        return document.elementFromPoint(left + width / 2, top + height / 2)?.className
      })
    expect(hit).toEqual([expect.stringMatching(/^surface/), expect.stringMatching(/^surface/)])
    await userEvent.keyboard('{Enter}')
    expect([host.element().muted, idle()]).toEqual([true, false])

    await screen.getByRole('slider', { name: 'Volume' }).click()
    await vi.advanceTimersByTimeAsync(CONTROLS_HIDE_MS)
    expect(idle()).toBe(true)
    const { volume } = host.element()
    expect(volume).toBeLessThan(1)
    await userEvent.keyboard('{End}')
    expect([host.element().volume, idle()]).toEqual([volume, false])

    await vi.advanceTimersByTimeAsync(CONTROLS_HIDE_MS)
    expect(idle()).toBe(true)
    const pause = screen.getByRole('button', { name: 'Pause' }).element() as HTMLElement
    pause.click()
    await tick()
    expect([latest().calls, idle()]).toEqual([['toggle'], false])
  })

  it('a click on the picture pauses, a tap only shows and hides them, a swipe down closes', async () => {
    await watch()
    const surface = document.querySelector('.surface') as HTMLElement
    const touch = (type: string, pointerType: string, clientX = 300, clientY = 100) =>
      surface.dispatchEvent(
        new PointerEvent(type, { pointerType, clientX, clientY, isPrimary: true, pointerId: 7, bubbles: true }),
      )
    const swipe = (x: number, y: number) => {
      touch('pointerdown', 'touch')
      touch('pointerup', 'touch', 300 + x, 100 + y)
    }
    touch('pointerdown', 'mouse')
    touch('pointerup', 'mouse')
    expect(latest().calls).toEqual(['toggle'])
    swipe(0, 0)
    await tick()
    expect(idle()).toBe(true)
    swipe(0, 79)
    await tick()
    expect(idle()).toBe(false)
    swipe(100, 90)
    expect([host.itemId, latest().calls]).toEqual(['film', ['toggle']])
    swipe(20, 90)
    expect(host.itemId).toBe('')
    await expect.poll(() => router.path).toBe('/film/film')
  })

  it('a drag on the timeline seeks once, where it ends; a cancelled one does not', async () => {
    const screen = await watch()
    const slider = screen.getByRole('slider', { name: 'Position' }).element()
    slider.setPointerCapture = () => {}
    const { left, width } = slider.getBoundingClientRect()
    const drag = (type: string, share = 0) =>
      slider.dispatchEvent(new PointerEvent(type, { clientX: left + share * width, pointerId: 7, bubbles: true }))
    drag('pointerdown', 0.1)
    drag('pointermove', 0.3)
    await expect.element(screen.getByText('3:00', { exact: true })).toBeVisible()
    drag('pointercancel')
    expect(latest().calls).toEqual([])
    drag('pointerdown', 0.1)
    drag('pointerup', 0.5)
    drag('lostpointercapture')
    expect(latest().calls).toEqual(['seek 300'])
  })
})

it('Next keeps the focus on the way from episode to episode, so that a second press does not pause', async () => {
  const shared = { kind: 'episode', series_id: 'series', season_id: 'season', season_number: 1 }
  const [first, second, third] = ['film', 'second', 'third'].map((id, i) => ({
    ...shared,
    id,
    name: id,
    episode_number: i + 1,
  }))
  const read = deferred<unknown>()
  answerApi({
    'GET /items/film': first,
    'GET /items/second': () => read.promise,
    'GET /items/third': third,
    'GET /items/season/children': { items: [first, second, third] },
    'GET /me/private': { item_ids: [] },
    'GET /me/hints': { enabled: false, dismissed: [] },
  })
  const screen = await watch()
  const next = screen.getByRole('button', { name: 'Next episode' })
  await expect.poll(() => host.next?.id).toBe('second')
  const button = next.element() as HTMLElement
  button.focus()
  button.click()
  await expect.poll(() => latest().opened?.[0]).toBe('second')
  await tick()
  expect(document.activeElement).toBe(button)
  button.click()
  expect([host.itemId, latest().calls]).toEqual(['second', []])
  read.resolve(second)
  await expect.poll(() => host.next?.id).toBe('third')
  expect(document.activeElement).toBe(button)
  button.click()
  await expect.poll(() => host.itemId).toBe('third')
})

describe('what is on offer', () => {
  it('leaves the focus in the player when it goes', async () => {
    const screen = await watch({ plan: aPlan({ markers: [{ kind: 'intro', start_s: 90, end_s: 120 }] }) })
    screen.getByRole('button', { name: 'Skip intro' }).element().focus()
    latest().show({ position: 120 })
    await expect.poll(() => document.activeElement?.className).toMatch(/^player /)
  })

  it.each([
    [360, 780],
    [780, 360],
  ])('keeps clear of subtitles and buttons on a phone, %i × %i', async (width, height) => {
    await page.viewport(width, height)
    const shared = { kind: 'episode', series_id: 'series', season_id: 'season', season_number: 1 }
    const first = { ...shared, id: 'film', name: 'First', episode_number: 1 }
    answerApi({
      'GET /items/film': first,
      'GET /items/season/children': { items: [first, { ...first, id: 'next', name: 'Next', episode_number: 2 }] },
      'GET /me/private': { item_ids: [] },
      'GET /me/hints': { enabled: false, dismissed: [] },
    })
    const cue = { start: 0, end: 600, lines: ['The keeper counts the ships', 'that came home.'] }
    const screen = await watch({ status: 'paused', position: 590, cues: [cue] })
    await expect.element(screen.getByRole('group', { name: 'Next episode' })).toBeVisible()
    const apart = (a?: DOMRect, b?: DOMRect) =>
      a && b && (a.bottom <= b.top || b.bottom <= a.top || a.right <= b.left || b.right <= a.left)
    await expect
      .poll(() => {
        const [words, buttons, card] = ['[data-slot]', '.centre .main', '.next'].map((part) =>
          document.querySelector(part)?.getBoundingClientRect(),
        )
        return [apart(words, buttons), apart(words, card), apart(buttons, card)]
      })
      .toEqual([true, true, true])
  })
})

it('the buttons of an episode come to a phone without moving the others', async () => {
  await page.viewport(360, 780)
  const item = deferred<object>()
  answerApi({ 'GET /items/film': () => item.promise, 'GET /me/private': { item_ids: [] } })
  const screen = await watch({ status: 'paused' })
  const edges = (name: string) => {
    const { left, right } = screen.getByRole('button', { name }).element().getBoundingClientRect()
    return [left, right]
  }
  const before = edges('Back 10 seconds')
  item.resolve({ ...film, kind: 'episode' })
  await expect.element(screen.getByRole('button', { name: 'Previous episode' })).toBeVisible()
  expect(edges('Back 10 seconds')).toEqual(before)
  expect(edges('Previous episode')[0]).toBeGreaterThanOrEqual(0)
  expect(edges('Next episode')[1]).toBeLessThanOrEqual(360)
})

describe('subtitles', () => {
  const cues = [{ start: 0, end: 600, lines: ['Can you see the light?', 'Every twelve seconds.'] }]
  const boxOf = (part: string) => document.querySelector(part)?.getBoundingClientRect() ?? new DOMRect()

  it('stand right below the picture on a phone held upright', async () => {
    await page.viewport(360, 780)
    await watch({ status: 'paused', cues })
    const pictureEnd = (780 + (360 * 9) / 16) / 2
    await expect.poll(() => Math.round(boxOf('.group').top - pictureEnd)).toBe(8)
  })

  it('leave the buttons free, two at once too', async () => {
    await page.viewport(1280, 640)
    await watch({ status: 'paused', cues, secondaryCues: cues, secondaryIndex: 2 })
    await expect.poll(() => boxOf('.group').top - boxOf('.centre .main').bottom).toBeGreaterThan(0)
  })
})

it('after a drive the film goes on where it was, as privately as before', async () => {
  const screen = await watch()
  host.setPrivate(true)
  await tick()
  car.setManual(true)
  await host.close()
  await expect.element(screen.getByText('Video is off while driving')).toBeVisible()
  expect(host.itemId).toBe('')
  car.setManual(false)
  await expect.poll(() => latest().opened?.[1]).toMatchObject({ startS: undefined, private: true })
})

it.each([
  ['where it was', { position: 321 }, '?t=90', 321, true],
  ['where the server says, if it had not said so yet', { position: 0, startKnown: false }, '', undefined, true],
  ['and paused if it was', { status: 'loading', position: 321, wantsPlay: false } as const, '', 321, false],
])('after a reload the film goes on as privately as before, %s', async (_name, shown, query, startS, autoplay) => {
  router.go(`/play/film${query}`)
  const screen = await watch(shown)
  host.setPrivate(true)
  host.saveForReload()
  await screen.unmount()
  await watch()
  expect([players.length, latest().opened?.[1]]).toMatchObject([2, { startS, private: true, autoplay }])
})

it('a place that is typed into the address of a film that plays holds', async () => {
  const screen = await watch({ position: 321 })
  host.setPrivate(true)
  host.saveForReload()
  await screen.unmount()
  router.go('/play/film?t=0', true)
  await watch()
  expect(latest().opened?.[1]).toMatchObject({ startS: 0, private: true })
})

it('a film stays private for whoever comes back to it from another address, not for others or when opened anew', async () => {
  watchAs({}, { id: 'anna' })
  const screen = await watch()
  host.setPrivate(true)
  await tick()
  await host.close()
  await screen.unmount()
  const again = await watch()
  expect([players.length, latest().opened?.[1]]).toMatchObject([2, { private: true }])
  await host.close()
  await again.unmount()
  watchAs({}, { id: 'tom' })
  // The change leads home; this leads back to the same place in the history.
  router.go('/play/film', true)
  const other = await watch()
  expect([players.length, latest().opened?.[1]]).toMatchObject([3, { private: false }])
  await host.close()
  await other.unmount()
  watchAs({}, { id: 'anna' })
  router.go('/play/film')
  await watch()
  expect([players.length, latest().opened?.[1]]).toMatchObject([4, { private: false }])
})

it('tips come one at a time, though several are due at once', async () => {
  profileState.set({ items: [{ id: 'anna', selected: true } as Profile], max: 8 })
  await hints.ensure()
  const subtitleTracks = [1, 2].map((index) => ({ index, delivery: 'sidecar' }) as PlanSubtitleTrack)
  const plan = aPlan({ markers: [{ kind: 'intro', start_s: 110, end_s: 120 }] })
  const screen = await watch({ plan, subtitleTracks })
  const tip = () => [...document.querySelectorAll<HTMLElement>('[data-hint]')].map((each) => each.dataset.hint)
  latest().show({ plan, subtitleTracks, position: 111 })
  await expect.poll(tip).toEqual(['dual_subtitles'])
  await screen.getByRole('button', { name: 'Got it' }).click()
  await expect.poll(tip).toEqual(['skip_pill'])
  await screen.getByRole('button', { name: 'Skip intro' }).click()
  expect(latest().calls).toEqual(['seek 120'])
  await expect.poll(tip).toEqual(['fold_player'])
  profileState.clear()
  hints.clear()
})

describe('leaving', () => {
  it('the film goes on in the mini player, unless it is over', async () => {
    const screen = await watch()
    await screen.unmount()
    expect([host.itemId, host.placement]).toEqual(['film', 'mini'])
    const again = await render(Player)
    expect([host.placement, players.length]).toEqual(['full', 1])
    latest().show({ status: 'ended' })
    await again.unmount()
    expect(host.itemId).toBe('')
  })

  it('a film that stands still in the mini player plays for "Watch", but not when that is enlarged', async () => {
    await (await watch({ status: 'paused' })).unmount()
    const mini = await render(MiniPlayer)
    await mini.getByRole('button', { name: 'Expand the player' }).click()
    await mini.unmount()
    await (await render(Player)).unmount()
    expect(latest().calls).toEqual([])
    router.go('/play/film?t=0')
    await render(Player)
    expect(latest().calls).toEqual(['seek 0', 'play'])
  })

  it('a title that went to another device is not taken for a failure', async () => {
    vi.useFakeTimers()
    const screen = await watch()
    latest().show({ status: 'buffering' })
    await vi.advanceTimersByTimeAsync(14_000)
    void host.close()
    await vi.advanceTimersByTimeAsync(30_000)
    expect(screen.getByRole('alert').elements()).toEqual([])
  })

  it('a film that does not come offers a way out, unless somebody still seeks in it', async () => {
    vi.useFakeTimers()
    const screen = await watch()
    for (const position of [110, 120, 130]) {
      latest().show({ status: 'buffering', position })
      await vi.advanceTimersByTimeAsync(14_000)
    }
    expect(screen.getByRole('alert').elements()).toEqual([])
    await vi.advanceTimersByTimeAsync(1000)
    expect(screen.getByRole('alert').element().textContent).toContain("This doesn't play right now")
    press('Escape')
    expect(host.itemId).toBe('')
    // Later, it would lead the next test's player away.
    await vi.waitFor(() => expect(router.path).toBe('/film/film'))
  })

  it('a film that waits for the network says so for as long as it does, and offers a way out', async () => {
    vi.useFakeTimers()
    const screen = await watch()
    latest().show({ status: 'waiting' })
    await vi.advanceTimersByTimeAsync(15_000)
    const panel = screen.getByRole('status').filter({ hasText: 'We will continue by ourselves' })
    const close = panel.getByRole('button', { name: 'Close the player' })
    expect(close.elements()).toHaveLength(1)
    latest().show({ status: 'loading' })
    await vi.advanceTimersByTimeAsync(14_000)
    expect(screen.getByRole('alert').elements()).toEqual([])
    latest().show({ status: 'waiting' })
    await vi.advanceTimersByTimeAsync(15_000)
    await close.click()
    expect(host.itemId).toBe('')
  })
})
