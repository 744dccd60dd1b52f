/*
 * Drives the player from start to stop with a scripted video element, a fake clock and a server
 * whose answers each test supplies. A test opens a film with begin, or with playing if it needs
 * the first picture, then presses keys, sends commands, fires media events and lets time pass. It
 * judges the result by the requests the server got, the stream addresses the video was given, the
 * hint on screen and what now() tells other devices. The scripted video fires no media events by
 * itself, so a test has to fire those that the playback must react to.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { h } from '../dom.ts'
import { LiteI18n } from '../i18n.ts'
import { alerts } from '../server/alerts.ts'
import { type Asked, fakeClock, never, press, ROOT, remote, serve } from '../testing.ts'
import { LitePlayer } from './player.ts'
import type { StartRecord } from './session.ts'

/**
 * The stream begins at 596 although 600 is asked for, so a place in the film is 596 plus
 * currentTime: 4 is 600, 10 is 606. The selected tracks are sound 2 and subtitles 4 and 5.
 */
const plan = {
  mode: 'progressive',
  session_id: 's',
  url: '/m/film.mp4',
  start_s: 596,
  duration_s: 6000,
  audio_tracks: [1, 2].map((index) => ({ index, selected: index === 2 })),
  subtitle_tracks: [3, 4, 5].map((index) => ({ index, selected: index > 3 })),
}

/** A video element that does what the test says; 20 seconds of each stream have arrived. */
function scripted(video: HTMLVideoElement) {
  const sources: string[] = []
  // Each entry in refusals is the error name for one call of play(), used up in order. When the
  // list is empty, playing succeeds.
  const state = { paused: true, currentTime: 0, refusals: [] as string[] }
  const fire = (...types: string[]) => types.map((type) => video.dispatchEvent(new Event(type)))
  let interrupt = () => {}
  // With the plan's start at 596, the 20 seconds reach up to 616. A skip to 610 stays within this
  // stream, while one to 630 needs a new one.
  const arrived = { value: { length: 1, end: () => 20 } }
  Object.defineProperties(video, {
    buffered: arrived,
    seekable: arrived,
    paused: { get: () => state.paused },
    currentTime: { get: () => state.currentTime, set: (currentTime) => Object.assign(state, { currentTime }) },
    src: {
      set(address) {
        // As in a browser, a new source breaks off a play() that is still pending, stops the video
        // and puts it back to 0. The playback must take that AbortError as harmless.
        interrupt()
        sources.push(address.replace(`${ROOT}/m/`, ''))
        Object.assign(state, { paused: true, currentTime: 0 })
      },
    },
  })
  // The promise stays pending after a successful start. That is enough here, since the playback
  // only acts when it is rejected.
  video.play = () =>
    new Promise((_, reject) => {
      const refusal = state.refusals.shift()
      if (refusal) return reject(new DOMException('', refusal))
      state.paused = false
      interrupt = () => reject(new DOMException('', 'AbortError'))
    })
  // Changes the state without a pause event. Tests that need the place reported must fire "pause"
  // themselves.
  video.pause = () => {
    state.paused = true
    interrupt()
  }
  return { sources, state, fire, video }
}

function begin(answer: (asked: Asked) => unknown = () => plan, record: Partial<StartRecord> = {}) {
  // The clock is replaced before the player exists, so that its timers run on the fake one.
  const pass = fakeClock()
  const asked = serve(answer)
  const player = new LitePlayer(ROOT, remote(), new LiteI18n().t, () => () => {})
  // Ends a playback that a test leaves open, so that its listeners and timers do not reach the
  // next test. After a stop it does nothing.
  onTestFinished(() => player.command({ action: 'stop' }))
  const result = player.start({ item_id: 'film', position_s: 600, ...record })
  const told = (step: string) => asked.filter(({ path }) => path.endsWith(step)).map(({ body }) => body)
  // start() has already put the overlay in the page, but the source is set only once the plan has
  // come, so the video can still be scripted here in time.
  return { pass, asked, told, player, result, ...scripted(document.querySelector('video') as HTMLVideoElement) }
}

async function playing(answer?: (asked: Asked) => unknown) {
  const all = begin(answer)
  await all.pass()
  // It is "playing" that settles the start and sends the first progress, at 600. "canplay" counts
  // as ready only while the video is paused.
  all.fire('loadedmetadata', 'canplay', 'playing', 'timeupdate')
  return all
}

const textOf = (part: string) => document.querySelector(`.player .${part}`)?.textContent

test('a stream that begins before the wanted place is counted from its own start', async () => {
  const { pass, player, result, state, told } = await playing()
  expect([await result, state.currentTime, textOf('bar')]).toEqual([undefined, 4, '10:00 / 100:00'])
  expect(await player.start({ item_id: 'other', position_s: 0 })).toBe('busy')
  state.currentTime = 10
  press('Escape')
  await pass()
  // 596 + 10 gives 606. The start refused as busy must not have reached the server, hence a single
  // start request.
  expect([told('start').length, told('stop')]).toEqual([1, [{ session_id: 's', position_s: 606 }]])
  expect(document.querySelector('.player')).toBeNull()
})

test.for([
  ['before its plan', 0],
  ['before its picture', 2000],
] as const)('a start that is left %s keeps the resume point', async ([, wait]) => {
  // The plan takes a second, so a wait of 0 leaves before there is a session, and a wait of 2000
  // leaves with a stream that has shown nothing. In the first case the session is closed as soon
  // as it arrives.
  const { pass, told, result, player } = begin(() => new Promise((resolve) => setTimeout(resolve, 1000, plan)))
  const reloadScreen = vi.fn()
  player.onStopped(reloadScreen)
  await pass(wait)
  press('Escape')
  await pass(20_000)
  // A stop without a position lets the server keep the place it has. Sending 600 here would count
  // as progress though nothing was seen.
  expect([await result, told('progress'), told('stop')]).toEqual(['failed', [], [{ session_id: 's' }]])
  expect(reloadScreen).not.toHaveBeenCalled()
})

test.for([
  ['server_busy.streams_per_account', 'busy'],
  ['updating', 'updating'],
  ['not_found', 'failed'],
])('the refusal %s ends as %s, and an id cannot change the path', async ([code, outcome]) => {
  const banner = vi.spyOn(alerts, 'showServerUpdating')
  const { asked, player, result } = begin(() => [503, { code }], { item_id: '../auth/logout?' })
  expect([await result, player.busy(), banner.mock.calls.length > 0]).toEqual([outcome, false, code === 'updating'])
  // The slashes and the question mark are encoded, so the id remains one path segment. No stop
  // follows, because a refused start leaves no session to close.
  expect(asked.map(({ path }) => path)).toEqual(['/playback/..%2Fauth%2Flogout%3F/start'])
})

test('HLS is given up where the browser cannot play it', async () => {
  vi.spyOn(HTMLMediaElement.prototype, 'canPlayType').mockReturnValue('')
  const { result, sources, told } = begin(() => ({ ...plan, mode: 'hls_engine' }))
  expect([await result, sources]).toEqual(['failed', []])
  // The start is settled before the session is closed, so the stop request may come a little later
  // than the result.
  await vi.waitFor(() => expect(told('stop')).toEqual([{ session_id: 's' }]))
})

test('quick skips add up to one new stream, and a skip back into what has arrived cancels it', async () => {
  const { pass, sources, state } = await playing()
  press('ArrowRight', 'ArrowRight', 'ArrowLeft')
  await pass(1000)
  // 600 + 10 + 10 - 10 is 610, which is 14 in the present stream. The 620 in between lies beyond
  // 616, but is taken back before a new stream is asked for.
  expect([sources, state.currentTime]).toEqual([['film.mp4'], 14])
  press('ArrowRight', 'ArrowRight', 'ArrowRight')
  await pass(500)
  // 610 + 30 is 640. The address carries the place in the film, not in the stream.
  expect(sources).toEqual(['film.mp4', 'film.mp4?t=640'])
})

test('whoever leaves right after a skip goes on at the place that was shown', async () => {
  const { pass, told } = await playing()
  press('ArrowRight', 'ArrowRight', 'ArrowRight', 'Escape')
  await pass()
  // The stop sends the target of the skips, 600 + 30, although no stream for it has been loaded.
  expect(told('stop')).toEqual([{ session_id: 's', position_s: 630 }])
})

test('skipping again or pausing while a stream loads does not close the player', async () => {
  const { pass, player, fire } = await playing()
  // Two waits of 7 seconds exceed the 10 that a stream may take to show something, so this passes
  // only if the second skip starts that time anew.
  for (let i = 0; i < 2; i++) {
    press('MediaFastForward')
    await pass(7000)
  }
  press('MediaPause')
  // For a paused video "canplay" is the sign that the stream is there. It clears the start timer,
  // which would otherwise close the player within the next minute.
  fire('canplay')
  await pass(60_000)
  expect(player.now()).toMatchObject({ state: 'paused', position_s: 660 })
})

test('pressing OK again while the picture is black does not pause the film', async () => {
  const { pass, state, fire } = begin(() => new Promise((resolve) => setTimeout(resolve, 1000, plan)))
  // There is no plan yet. Taken as a toggle, this key would turn the start into a paused one.
  press('Enter')
  await pass(1000)
  press('Enter')
  expect([state.paused, textOf('hint')]).toEqual([false, 'Loading'])
  fire('loadedmetadata', 'playing')
  expect(textOf('hint')).toBe('')

  // 630 lies beyond the 616 that have arrived, so a new stream loads and the picture is black
  // again.
  press('ArrowRight', 'ArrowRight', 'ArrowRight')
  await pass(500)
  press('Enter')
  expect([state.paused, textOf('hint')]).toEqual([false, 'Loading'])
  fire('playing')
  press('Enter')
  expect([state.paused, textOf('hint')]).toEqual([true, ''])
})

test('neither a held OK nor a screen drawn beneath disturbs the film', async () => {
  const { state } = await playing()
  const beneath = h('button')
  const screen = document.body.appendChild(h('div', { class: 'lite' }, beneath))
  onTestFinished(() => screen.remove())
  // Focus moving into the screen beneath is handed back to the player, or keys it leaves alone
  // would act there.
  beneath.focus()
  dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', repeat: true }))
  expect([document.activeElement?.className, state.paused]).toEqual(['player', false])
})

test('a skip past the end ends the title', async () => {
  const { pass, player, sources, told } = await playing()
  player.command({ action: 'seek', position_s: 5995 })
  press('ArrowRight')
  await pass(1000)
  // 5995 + 10 is past the end, so the title stops at its duration of 6000, not at 6005. The stream
  // for 5995 is never loaded, because the stop comes first.
  expect([player.busy(), sources, told('stop')]).toEqual([false, ['film.mp4'], [{ session_id: 's', position_s: 6000 }]])
})

test('a browser that refuses sound plays muted, and the next OK unmutes instead of pausing', async () => {
  const { pass, fire, state, video } = begin()
  // Only the first play() is refused; the second, made after muting, succeeds.
  state.refusals.push('NotAllowedError')
  await pass()
  expect([video.muted, state.paused, textOf('hint')]).toEqual([true, false, 'Press OK for sound'])
  fire('playing')
  press('Enter')
  expect([video.muted, state.paused, textOf('hint')]).toEqual([false, false, ''])
})

test('a phone that turns the sound on where the browser refuses it does not stop the film', async () => {
  const { pass, player, state, video } = await playing()
  let muted = true
  // Imitates a browser that pauses a film as soon as its sound is turned on without a key press.
  // The player then has to play again, is refused, mutes and plays once more.
  Object.defineProperty(video, 'muted', {
    get: () => muted,
    set(value) {
      muted = value
      if (!muted) state.paused = true
    },
  })
  state.refusals.push('NotAllowedError')
  player.command({ action: 'volume', volume: 0.5, muted: false })
  await pass()
  expect([video.muted, state.paused, textOf('hint')]).toEqual([true, false, 'Press OK for sound'])
})

test('other devices hear at once how loud the film is', async () => {
  const { player } = await playing()
  const heard: unknown[] = []
  // now() is read inside the callback, so each entry shows the state at that change. Whatever a
  // command leaves out, volume or muted, keeps its value.
  player.onchange = () => heard.push(player.now())
  player.command({ action: 'volume', volume: 0.25 })
  player.command({ action: 'volume', muted: true })
  expect(heard).toMatchObject([
    { volume: 0.25, muted: false },
    { volume: 0.25, muted: true },
  ])
})

test.for<[which: string, asked: number[] | undefined, shown: number[]]>([
  ['that the server chose', undefined, [4, 5]],
  ['that were asked for, the main one first', [5, 4], [5, 4]],
  ['of those asked for that there are', [9, 5], [5]],
])('other devices hear of the sound and the subtitles %s', async ([, sub_indexes, shown]) => {
  const { pass, player } = begin(undefined, { sub_indexes })
  await pass()
  expect(player.now()).toMatchObject({ audio_index: 2, sub_indexes: shown })
})

test('a paused start is done when it could play, and one that shows nothing fails after 10 seconds', async () => {
  const check = vi.spyOn(alerts, 'confirmLoss')
  const { pass, fire, result, player, told } = begin(undefined, { paused: true, sub_indexes: [3, 4, 5] })
  await pass()
  fire('loadedmetadata', 'canplay')
  expect([await result, player.now()?.state]).toEqual([undefined, 'paused'])
  // At most two subtitles are asked for, so the third is cut off.
  expect(told('start')).toMatchObject([{ lite: true, start_s: 600, subtitle_indexes: [3, 4] }])
  press('Escape')

  // From here the server never answers, so only the 10 second start timer can end the second
  // start.
  serve(() => new Promise(() => {}))
  const second = player.start({ item_id: 'film', position_s: 0 })
  await pass(10_000)
  expect([await second, player.busy(), check.mock.calls.length > 0]).toEqual(['failed', false, true])
})

test('the place is saved every 10 seconds, for a TV that is simply switched off', async () => {
  const { pass, state, told } = await playing()
  for (let seconds = 10; seconds <= 30; seconds += 10) {
    state.currentTime = 4 + seconds
    // Each wait covers one tick. At 14 in the stream the place told is 596 + 14 = 610.
    await pass(10_000)
    expect(told('progress').at(-1)).toMatchObject({ session_id: 's', position_s: 600 + seconds, paused: false })
  }
})

test('a film that was watched privately stays so, for friends and wherever it goes on next', async () => {
  const { pass, fire, player, told } = begin(undefined, { private: true })
  await pass()
  fire('loadedmetadata', 'canplay', 'playing')
  await pass()
  expect([player.now()?.private, told('progress')]).toEqual([true, [expect.objectContaining({ private: true })]])
})

test('a paused film says once where it stands, and leaves alone what is watched elsewhere meanwhile', async () => {
  const { pass, fire, player, told, state } = await playing()
  state.currentTime = 10
  player.command({ action: 'pause' })
  fire('pause')
  await pass(60_000)
  const places = told('progress').filter((body) => (body as { paused: boolean }).paused)
  // The pause event tells 606 once; the ticks of the following minute find nothing new to tell.
  expect(places).toEqual([expect.objectContaining({ position_s: 606 })])
  player.command({ action: 'stop' })
  await pass()
  // The server already has 606 as paused, so the stop carries no position. Repeating it could
  // overwrite a place reached on another device.
  expect(told('stop')).toEqual([{ session_id: 's' }])
})

test.for<[does: string, minutes: number, watch: object | undefined, place: number]>([
  ['goes on where another device has come to', 6, { position_s: 610 }, 610],
  ['goes on at once after a short break', 4, { position_s: 610 }, 606],
  ['stays where it is when it was watched to its end elsewhere', 6, { position_s: 5990, watched: true }, 606],
  ['does not wait long for a server that is silent', 6, undefined, 606],
])('a film that was paused for long %s', async ([, minutes, watch, place]) => {
  const { pass, fire, player, state } = await playing(({ path }) =>
    path === '/items/film' ? (watch ? { watch } : never()) : plan,
  )
  state.currentTime = 10
  press('Enter')
  fire('pause')
  await pass(minutes * 60_000)
  press('Enter')
  // A silent server is given up after 2 seconds, and the film then plays on from where it stood.
  await pass(watch ? 0 : 2000)
  expect(player.now()).toMatchObject({ state: 'playing', position_s: place })

  // A pause holds, also when the answer comes after it.
  press('Enter')
  fire('pause')
  await pass(minutes * 60_000)
  // While the server is being asked, the pause is queued behind the play, so running both in order
  // leaves the film paused.
  press('MediaPlay', 'MediaPause')
  await pass(2000)
  expect(player.now()?.state).toBe('paused')
})

test('a film that was paused for long minds what is pressed before the server says where it stands', async () => {
  const { pass, fire, player, state } = await playing(({ path }) =>
    path === '/items/film' ? new Promise((resolve) => setTimeout(resolve, 1800, { watch: { position_s: 605 } })) : plan,
  )
  state.currentTime = 4
  press('Enter')
  fire('pause')
  await pass(360_000)
  press('Enter')
  await pass(1000)
  press('Enter', 'ArrowRight')
  await pass(800)
  // The answer comes after 1800 ms, within the limit of 2000. First the film goes to 605, then the
  // waiting skip adds its 10. Had the skip run at once from 600, the answer would have undone it.
  expect(player.now()).toMatchObject({ state: 'playing', position_s: 615 })
})

test('a film that was paused for long and watched elsewhere plays on for a headset', async () => {
  const { pass, fire, player, video } = await playing(({ path }) =>
    path === '/items/film' ? { watch: { watched: true } } : plan,
  )
  press('Enter')
  fire('pause')
  await pass(360_000)
  // Starts the video without a command. The play event alone must count as a viewer, or the film,
  // being watched elsewhere, would be paused again.
  void video.play()
  fire('play')
  await pass(10_000)
  expect(player.now()?.state).toBe('playing')
})

test.for([
  ['goes on where another device has come to', { position_s: 610 }, 'playing', 610],
  ['just plays on if nobody has gone on elsewhere', { position_s: 600 }, 'playing', 604],
  ['waits for a viewer when it was watched to its end elsewhere', { watched: true }, 'paused', 604],
] as const)('a film that played when the TV fell asleep %s', async ([, watch, now, place]) => {
  const { pass, player, state, told } = await playing(({ path }) => (path === '/items/film' ? { watch } : plan))
  await pass()
  state.currentTime = 8
  // Only the date jumps by an hour; the timers do not run meanwhile, as when a device sleeps. The
  // next tick then finds the told place too old, so it asks the server before reporting anything.
  vi.setSystemTime(Date.now() + 3_600_000)
  await pass(10_000)
  // The film stands at 596 + 8 = 604. A server place of 600 is the one told from here at the
  // start, so nobody has gone on elsewhere and the film is not moved.
  expect(player.now()).toMatchObject({ state: now, position_s: place })
  expect(told('progress')).toHaveLength(1)
  // To tell that it stands still would undo the mark.
  await pass(10_000)
  expect(told('progress')).not.toContainEqual(expect.objectContaining({ paused: true }))
})

test('progress that is not saved is told until it is again, and a frozen picture ends the playback', async () => {
  let status = 500
  const { pass, player, told } = await playing(({ path }) => (path.endsWith('progress') ? status : plan))
  // Ticks at 10, 20 and 30 seconds all fail to save. The one at 40 succeeds and clears the hint.
  await pass(39_000)
  expect(textOf('hint')).toBe('Progress is not being saved')
  status = 200
  await pass(10_000)
  expect(textOf('hint')).toBe('')
  await pass(1000)
  // currentTime never moves. The tick at 10 seconds only notes the place, those at 20, 30, 40 and
  // 50 count as stalls, and the fourth ends the playback. The player stays open for 3 more seconds
  // so that the message can be read.
  expect([textOf('hint'), player.busy()]).toEqual(['Playback failed', true])
  await pass(3000)
  expect(told('stop')).toEqual([{ session_id: 's', position_s: 600 }])
})
