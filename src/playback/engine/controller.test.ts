/*
 * Pins down how the playback controller answers viewers, the server and the media element, down to
 * the numbers of its timing. setUp receives the server's answers in the order of the requests, and
 * a test then drives a FakeMedia by hand: it moves the position, emits events and lets failures
 * happen. Time is faked, so pass(seconds) runs through minutes or hours at once. Expectations
 * compare three records with the shown state: `starts` for the plan requests, `sent` for the
 * reports and `media.calls` or `media.loads` for what the element was told.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { deferred } from '#core/testing/deferred.ts'
import type { PlanSubtitleTrack, PlaybackPlan } from '../records.ts'
import type { PlaybackController } from './controller.ts'
import type { PlaybackOpenOptions } from './playback.ts'
import { type FakeMedia, pass, refused, setUp } from './testing.ts'

// The faked clock includes Date, which the tests that jump ahead with setSystemTime depend on.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const rung = (height: number, bitrate_bps: number) => ({ height, bitrate_bps, quality: `${height}p` })
/**
 * The default plan takes the middle rung, so there is a step to go in both directions. An estimate
 * of 1,000,000 lies between the low and the middle rate, and 20,000,000 is well above the high
 * one.
 */
const [high, middle, low] = [rung(1080, 6_000_000), rung(720, 2_500_000), rung(480, 900_000)]
const engine = (rendition = middle): Partial<PlaybackPlan> => ({
  mode: 'hls_engine',
  rendition,
  renditions: [high, middle, low],
})

describe('the place in the film', () => {
  test('the server says where to start, unless the opener does', async () => {
    const resumed = await setUp([{ start_s: 2400 }])
    // No start in the request leaves the choice to the server. A start of 0 from the opener is a
    // real choice and must be sent, not dropped as if it were empty.
    expect(resumed.starts[0]?.start_s).toBeUndefined()
    expect(resumed.media.loads).toEqual([{ kind: 'hls', url: 'https://server/m/film', startS: 2400 }])

    const afresh = await setUp([{}], { startS: 0 })
    expect(afresh.starts[0]?.start_s).toBe(0)
  })

  // The server's 2400 arrives after the command. A skip is kept as a distance, 2400 - 10 = 2390,
  // while a seek makes the answer irrelevant: 0 stays 0, and 60 + 10 gives 70.
  test.each([
    ['a skip moves on from the resume point', 2390, (go: Go) => go.skip(-10)],
    ['a seek replaces it, to the very start too', 0, (go: Go) => go.seek(0)],
    ['a skip after a seek counts from there', 70, (go: Go) => [go.seek(60), go.skip(10)]],
  ])('while the first plan is awaited, %s', async (_name, startS, act) => {
    const answer = deferred<Partial<PlaybackPlan>>()
    const { controller, media, show } = await setUp([answer.promise])
    expect(show().startKnown).toBe(false)
    act(controller)
    answer.resolve({ start_s: 2400 })
    await pass(0)
    expect([media.loads[0]?.startS, show().startKnown]).toEqual([startS, true])
  })
  type Go = { skip(delta: number): void; seek(seconds: number): void }

  test('seeks stay half a second before the end, and wait for a plan that is under way', async () => {
    const answer = deferred<Partial<PlaybackPlan>>()
    const { controller, media, show } = await setUp([{ audio_tracks: [track(1), track(2)] }, answer.promise])
    media.run()
    controller.seek(9999)
    // The film lasts 3600 seconds, so 9999 is cut to 3599.5. Landing on the very end would finish
    // the film instead of showing its last moment.
    expect(show().position).toBe(3599.5)
    controller.setAudio(2)
    controller.seek(50)
    // The old media is about to be replaced, so the seek is not carried out on it but becomes the
    // start of the next load.
    expect(media.calls).not.toContain('seek 50')
    answer.resolve({})
    await pass(0)
    expect(media.loads[1]?.startS).toBe(50)
  })

  // The seek to 500 was held back for the new plan. When that plan is refused, the old media stays
  // and has to be sent there after all, or the viewer's jump would be lost together with the
  // change.
  test('a change that the server refuses keeps the seek made meanwhile', async () => {
    const answer = deferred<Partial<PlaybackPlan>>()
    const { controller, media, show } = await setUp([{ audio_tracks: [track(1), track(2)] }, answer.promise])
    media.run(100)
    controller.setAudio(2)
    controller.seek(500)
    answer.reject(refused(409, 'conflict'))
    await pass(0)
    expect([media.position, show().position, show().error?.key]).toEqual([500, 500, 'error.conflict'])
  })

  test.each([
    ['answered', {}],
    ['refused', refused(409, 'conflict')],
  ])('a jump back between two changes holds when the second one is %s', async (_name, second) => {
    // The first change never gets its answer, so the second overtakes it while the jump to 519 is
    // still held back. The old film meanwhile runs on to 2412, and that must not pass for the
    // viewer's place, whether the second request succeeds or not.
    const never = new Promise<never>(() => {})
    const { controller, media } = await setUp([{ ...engine(), audio_tracks: [track(1), track(2)] }, never, second])
    media.run(2405)
    controller.setAudio(2)
    controller.seek(519)
    media.run(2412)
    controller.setQuality(480)
    await pass(0)
    expect(media.position).toBe(519)
  })

  // A fresh element stands at 0 and says so. Before its media has loaded, that 0 must not replace
  // the 2400 of the plan; once it runs, its position counts again, as 2401 shows.
  test('media that has not loaded does not say where the film stands', async () => {
    const { media, show } = await setUp([{ start_s: 2400 }])
    media.position = 0
    media.emit('seeked')
    expect(show().position).toBe(2400)
    media.run(2400)
    media.moveTo(2401)
    expect(show().position).toBe(2401)
  })

  // The load for 480 is still open when 1080 is chosen, and it fails only afterwards. Its failure
  // belongs to a plan that is gone, so it may neither show an error nor end the switch. The spy is
  // set after the first load, hence two calls and not three.
  test('media that comes late does not speak for the plan that has replaced it', async () => {
    const { controller, media, show } = await setUp([engine(), engine(low), engine(high)])
    media.run(100)
    const late = deferred<void>()
    const load = vi.spyOn(media, 'load').mockReturnValueOnce(late.promise)
    controller.setQuality(480)
    await pass(0)
    load.mockReturnValueOnce(new Promise(() => {}))
    controller.setQuality(1080)
    await pass(0)
    late.reject(new Error('replaced'))
    await pass(0)
    expect([load.mock.calls.length, show().switching, show().error, show().position]).toEqual([2, true, undefined, 100])
  })

  test('another version has its own place for the scene; a new size goes on where the old one got to', async () => {
    const slow = deferred<Partial<PlaybackPlan>>()
    const { controller, media, starts } = await setUp([
      engine(),
      { ...engine(), start_s: 130, version_choice: 'cut' },
      slow.promise,
    ])
    media.run(100)
    controller.setVersion('cut')
    await pass(0)
    // The old place, 100, goes along with the request, and the server translates it into the
    // version's own time, 130. The height is left out because the viewer had chosen none.
    expect(starts[1]).toMatchObject({ version_id: 'cut', start_s: 100 })
    expect(starts[1]?.rendition_height).toBeUndefined()
    expect(media.loads[1]?.startS).toBe(130)

    media.run()
    controller.setQuality(480)
    media.moveTo(134)
    slow.resolve({ ...engine(low), version_choice: 'cut' })
    await pass(0)
    // Within one version the time axis stays the same, so the second 134, reached while the answer
    // was awaited, beats the place at which the size was asked for.
    expect(media.loads[2]?.startS).toBe(134)
  })

  // From 0 to 4 and on to 5 makes five seconds. The move to 8 happens during a seek and does not
  // count, 8 to 9 adds the sixth, and the leap from 9 to 19 is too large to be playback.
  test('only what really played is counted', async () => {
    const { media, show } = await setUp([{}])
    media.run(0)
    media.moveTo(4)
    media.moveTo(5)
    media.emit('seeking')
    media.moveTo(8)
    media.emit('seeked')
    media.moveTo(9)
    media.moveTo(19)
    expect(show().played).toBe(6)
  })
})

/**
 * Track 1 is the one that plays at first; a track needs a new plan unless the test says otherwise.
 * Tests further up can use this constant because their bodies run after the module has been
 * evaluated.
 */
const track = (index: number, delivery = 'new_plan', language?: string) => ({
  index,
  codec: 'aac',
  delivery,
  selected: index === 1,
  language,
})

// The seek just before closing leaves a delayed report waiting, and playback has its own ticking.
// A timer that survived close() would go on acting for a session that has ended.
test('a film that was closed leaves nothing running', async () => {
  const { controller, media } = await setUp([{}])
  media.run(100)
  controller.seek(200)
  await controller.close()
  expect(vi.getTimerCount()).toBe(0)
})

describe('reports', () => {
  // Two periods of ten seconds give the first two reports. The second pause() and the second
  // setPrivate(true) change nothing and say nothing, and a minute of standing still adds no
  // report. The last column stays undefined until privacy is chosen.
  test('while playing every ten seconds, on a pause once, and at once when watching becomes private', async () => {
    const { controller, media, sent } = await setUp([{}])
    media.run(100)
    await pass(10)
    media.moveTo(110)
    await pass(10)
    controller.pause()
    controller.pause()
    await pass(60)
    controller.setPrivate(true)
    controller.setPrivate(true)
    const positions = sent.map(([call, { position_s, paused, private: hidden }]) => [call, position_s, paused, hidden])
    expect(positions).toEqual([
      ['progress', 100, false, undefined],
      ['progress', 110, false, undefined],
      ['progress', 110, true, undefined],
      ['progress', 110, true, true],
    ])
  })

  test('closing says the last word once, outliving the page', async () => {
    const { controller, media, sent } = await setUp([{}])
    media.run(100)
    // Both calls have to end in the same goodbye. The third item of each report is the keepalive
    // flag, which lets the request outlive the page.
    await Promise.all([controller.close(), controller.close()])
    expect(sent).toMatchObject([
      ['progress', { session_id: 'session 1', position_s: 100, paused: true }, true],
      ['stop', { session_id: 'session 1', position_s: 100 }, true],
    ])
    expect(media.calls).toContain('destroy')
  })

  // The pause has already told the server where the film stands. The element's drift from 100 to
  // 100.06 is no new place, so the stop carries no position; sending one would overwrite a mark
  // set since then.
  test('closing a paused title leaves alone what was done to it since, by a mark or on another device', async () => {
    const { controller, media, sent } = await setUp([{}])
    media.run(100)
    controller.pause()
    await pass(0)
    media.moveTo(100.06)
    sent.length = 0
    await controller.close()
    expect(sent).toEqual([['stop', { session_id: 'session 1' }, true]])
  })

  // Here the report of the pause did not arrive. The server knows nothing of 100, so closing
  // repeats the progress and gives the position with the stop as well.
  test('closing a paused title says where it stands when the server has not heard of the pause', async () => {
    const { controller, media, sent, state } = await setUp([{}])
    media.run(100)
    state.heard = false
    controller.pause()
    await pass(0)
    sent.length = 0
    await controller.close()
    expect(sent).toMatchObject([
      ['progress', { position_s: 100 }, true],
      ['stop', { position_s: 100 }, true],
    ])
  })

  // Twenty presses, 0.1 seconds apart, each put the report off by another second, so nothing is
  // sent for two seconds. Then one report gives the sum, 100 + 20 * 10 = 300. Playing on and
  // seeking to 900 likewise ends in a single report.
  test('a jump is told a second later, and once for a key that is held', async () => {
    const { controller, media, sent } = await setUp([{}])
    media.run(100)
    controller.pause()
    sent.length = 0
    for (let presses = 0; presses < 20; presses++) {
      controller.skip(10)
      await pass(0.1)
    }
    expect(sent).toEqual([])
    await pass(1)
    controller.play()
    controller.seek(900)
    await pass(1)
    const told = sent.map(([call, { position_s, paused }]) => [call, position_s, paused])
    expect(told).toEqual([
      ['progress', 300, true],
      ['progress', 900, false],
    ])
  })

  // The server opened a session although the viewer has already left. It must be stopped, or it
  // would stay open there; without any playback there is no position to tell, and nothing is
  // loaded.
  test('a plan that comes too late is given back', async () => {
    const answer = deferred<Partial<PlaybackPlan>>()
    const { controller, media, sent } = await setUp([answer.promise])
    await controller.close()
    answer.resolve({})
    await pass(0)
    expect(sent).toEqual([['stop', { session_id: 'session 1' }, undefined]])
    expect(media.loads).toEqual([])
  })

  // The second suspend() must not say goodbye again. restore() needs a new load because the
  // session is over, and the film comes back paused at 100 even though it was playing before.
  test('a page that is put aside ends its session and comes back paused at its place', async () => {
    const { controller, media, sent, show } = await setUp([{}])
    media.run(100)
    controller.suspend()
    controller.suspend()
    expect(sent.map(([call, , keepalive]) => [call, keepalive])).toEqual([
      ['progress', true],
      ['stop', true],
    ])
    void controller.restore()
    await pass(0)
    media.emit('loaded')
    expect([media.loads[1]?.startS, media.paused, show().status]).toEqual([100, true, 'paused'])
  })

  // One way in which a long pause goes. What a row leaves out is filled in by the test: sixty
  // minutes, a server that heard the pause, a network, a server place of 2700 and a plain play().
  interface Break {
    minutes?: number
    heard?: boolean
    online?: boolean
    /** Where the server has it then. */
    at?: number
    freshMs?: number
    goOn?(controller: PlaybackController, media: FakeMedia): void
  }
  // The element starts by itself and the controller learns of it from the event. The list is
  // emptied in between, so the play that the row expects is the controller's own.
  const withHeadset: Break['goOn'] = (_controller, media) => {
    void media.play()
    media.calls.length = 0
    media.emit('play')
  }
  const inAnotherVersion: Break['goOn'] = (controller) => {
    controller.setVersion('cut')
    controller.play()
  }
  // The last two columns are the start of a second load, undefined if the media stays, and the
  // number of plan requests; 1 means that the server was not asked again. A server place of 0
  // means that the title was watched to its end elsewhere, and it does not pull the viewer back to
  // the beginning.
  test.each<[string, Break, number | undefined, number]>([
    ['goes on where another device has come to', {}, 2700, 2],
    ['goes on at once after a short break', { minutes: 4 }, undefined, 1],
    ['plays on without loading anew if nobody else has gone on', { at: 100 }, undefined, 2],
    ['keeps a place that the server has not heard of', { heard: false, at: 60 }, undefined, 2],
    ['stays where it is once it is watched', { at: 0 }, undefined, 2],
    ['stays there for a headset, too, and plays', { at: 0, goOn: withHeadset }, undefined, 2],
    ['stays there in another version, too', { at: 0, goOn: inAnotherVersion }, 100, 2],
    ['goes on at once where no other device can have gone on', { freshMs: Number.POSITIVE_INFINITY }, undefined, 1],
    ['plays what it has without a network', { online: false }, undefined, 1],
  ])('a title that was paused for long %s', async (_name, { minutes = 60, ...then }, startS, asked) => {
    const { heard = true, online = true, at = 2700, freshMs, goOn = () => controller.play() } = then
    const more = freshMs === undefined ? {} : { freshMs }
    // The first plan starts at 60 but the film is run to 100, so the tests can tell the viewer's
    // own place from the one the server gave at first.
    const { controller, media, starts, state } = await setUp([{ start_s: 60 }, { start_s: at }], {}, more)
    media.run(100)
    state.heard = heard
    controller.pause()
    media.emit('pause')
    await pass(minutes * 60)
    state.online = online
    media.calls.length = 0
    goOn(controller, media)
    await pass(1)
    expect([media.loads[1]?.startS, media.calls, media.paused, starts.length]).toEqual([startS, ['play'], false, asked])
  })

  // After six minutes the server is asked before playing goes on. The headset's pause falls into
  // that wait, and the answer, which would otherwise let the film go on, must respect it.
  test('a headset pauses a film also while the server is asked where it stands', async () => {
    const answer = deferred<Partial<PlaybackPlan>>()
    const { controller, media } = await setUp([{}, answer.promise])
    media.run(100)
    controller.pause()
    await pass(360)
    void media.play()
    media.emit('play')
    media.pause()
    media.emit('pause')
    answer.resolve({ start_s: 100 })
    await pass(1)
    expect(media.paused).toBe(true)
  })

  test.each<[string, (controller: PlaybackController) => void, number, string]>([
    ['another version is on its way plays its end in that', (controller) => controller.setVersion('cut'), 2, 'loading'],
    ['the server is asked where it stands is over', () => vi.setSystemTime(Date.now() + 3_600_000), 1, 'ended'],
  ])('a film that ends while %s', async (_name, ask, plays, status) => {
    const answer = deferred<Partial<PlaybackPlan>>()
    const { controller, media, starts, show } = await setUp([{}, answer.promise])
    media.run(3590)
    await pass(10)
    ask(controller)
    await pass(1)
    Object.assign(media, { position: 3600, paused: true, ended: true })
    media.emit('pause', 'ended')
    answer.resolve({ start_s: 3590 })
    await pass(0)
    // Both cases send a second request. With another version on its way, the end of the old media
    // is not the end of the film, so the status is loading. With a mere question about the place,
    // the end counts.
    expect([starts.length, media.calls.length, show().status]).toEqual([2, plays, status])
  })

  // The film has stood for six minutes without ever having played, so there is no old place to
  // check with the server. If the start were unknown again, skip(10) would wait for an answer
  // instead of moving the media to 10.
  test('a new film that nobody has started for long can be skipped through once it plays', async () => {
    const { controller, media, show } = await setUp([{}], { autoplay: false })
    media.emit('loaded')
    await pass(360)
    controller.play()
    await pass(0)
    controller.skip(10)
    expect([show().startKnown, media.position]).toEqual([true, 10])
  })

  // The clock leaps an hour during playback. In the first row the server says 0, watched
  // elsewhere, so the film pauses where it is. In the second the viewer's click on 500 comes
  // before the answer and beats the 2700. Neither row loads the media anew.
  test.each([
    ['waits for a viewer once it is watched elsewhere, and leaves that mark alone', 0, undefined, true],
    ['goes where the viewer has clicked meanwhile', 2700, 500, false],
  ])('a title that played when the device fell asleep %s', async (_name, start_s, clicked, paused) => {
    const { controller, media, sent } = await setUp([{ start_s: 60 }, { start_s }])
    media.run(100)
    await pass(10)
    sent.length = 0
    vi.setSystemTime(Date.now() + 3_600_000)
    vi.advanceTimersByTime(1000)
    if (clicked) controller.seek(clicked)
    await pass(10)
    expect([media.position, media.paused, media.loads.length]).toEqual([clicked ?? 100, paused, 1])
    await controller.close()
    // Reports without a position are dropped from the list. The last one is therefore undefined if
    // no place was told, which leaves the mark of the other device alone, and 500 after the click.
    expect(sent.flatMap(([, { position_s }]) => position_s ?? []).at(-1)).toBe(clicked)
  })

  // The question has to be repeated, hence more than two requests. Asking at every tick during the
  // last of the six minutes would already exceed thirty, so the upper limit proves that there are
  // longer waits in between.
  test('a title that plays on while the server is away for long does not ask it each second', async () => {
    const { media, starts, state } = await setUp([{}, refused(0, 'network')])
    state.heard = false
    media.run(100)
    await pass(360)
    expect(media.paused).toBe(false)
    expect(starts.length).toBeGreaterThan(2)
    expect(starts.length).toBeLessThan(30)
  })

  // The new plan again says 60, but the server never heard of 100, so the viewer's own place wins.
  // It is then reported without keepalive, as the page is alive again.
  test('a page that is put aside keeps a place that the server has not heard of, and tells it then', async () => {
    const { controller, media, sent, state } = await setUp([{ start_s: 60 }])
    media.run(100)
    state.heard = false
    controller.suspend()
    sent.length = 0
    void controller.restore()
    await pass(0)
    expect([media.loads[1]?.startS, sent]).toEqual([
      100,
      [['progress', expect.objectContaining({ position_s: 100 }), undefined]],
    ])
  })
})

describe('renewal', () => {
  // Renewal is due 300 seconds before expiry: at 600 - 300 = 300, and at 259,200 - 300 = 258,900.
  // A validity of 200 is shorter than that margin; renewing it would go on without end, so it is
  // left alone. The expires_at in the past has no effect, which keeps a wrong device clock out of
  // the matter.
  test.each([
    ['a paused one when its time has come', { expires_in_s: 600, expires_at: '2000-01-01' }, 299, 2, 2],
    ['none that is valid for less than the margin', { expires_in_s: 200 }, 299, 1000, 1],
    ['one that is valid for days', { expires_in_s: 259_200 }, 258_890, 20, 2],
  ])('%s', async (_name, validity, before, after, starts) => {
    const set = await setUp([validity, {}], { autoplay: false })
    await pass(before)
    expect(set.starts).toHaveLength(1)
    await pass(after)
    expect(set.starts).toHaveLength(starts)
  })

  // Renewal is due at 500 - 300 = 200 seconds, but replacing the media would interrupt the
  // picture. It waits for a command that interrupts anyway, and the new load starts at the place
  // of that command: 200 for the seek, otherwise 100.
  test.each(['pause', 'play', 'seek'] as const)('a playing one at the next %s', async (command) => {
    const { controller, media, starts } = await setUp([{ expires_in_s: 500 }])
    media.run(100)
    await pass(250)
    expect(starts).toHaveLength(1)
    controller[command](200)
    await pass(0)
    expect(starts).toHaveLength(2)
    expect(media.loads[1]?.startS).toBe(command === 'seek' ? 200 : 100)
  })
})

// The margin is reached after 300 seconds, yet an ended film is not renewed while nobody wants it.
// Play then needs a fresh plan, and that one starts at 0 instead of the end at 3600.
test('a film that ended long ago starts over from its beginning', async () => {
  const { controller, media, starts, show } = await setUp([{ expires_in_s: 600 }])
  media.run(3600)
  media.paused = true
  media.emit('pause', 'ended')
  await pass(400)
  expect([starts.length, show().status]).toEqual([1, 'ended'])
  controller.play()
  await pass(0)
  expect(media.loads[1]?.startS).toBe(0)
})

describe('choices', () => {
  // By default a text file beside the stream, which the page can show by itself. A burned one is
  // part of the picture, so choosing it takes a new plan.
  const subtitle = (index: number, more: Partial<PlanSubtitleTrack> = {}): PlanSubtitleTrack => ({
    index,
    codec: 'subrip',
    kind: 'text',
    delivery: 'sidecar',
    format: 'srt',
    forced: false,
    default: false,
    selected: false,
    url: `/m/${index}.srt`,
    ...more,
  })
  const subtitles = [
    subtitle(1, { selected: true, language: 'eng' }),
    subtitle(2, { language: 'pt-BR' }),
    subtitle(3, { delivery: 'burned', url: '' }),
  ]

  // Track 3 is refused as the second subtitle, since it is burned into the picture, and stays null
  // without a report. Taking away the first subtitle takes the second one with it. Three reports
  // come from the three changes that had an effect, and a second plan request comes only from
  // choosing the burned track.
  test('subtitle files change without a new plan, pictures do not', async () => {
    const fetchText = async () => '00:00:01,000 --> 00:00:09,000\nHello'
    const { controller, media, sent, starts, show } = await setUp([{ subtitle_tracks: subtitles }], {}, { fetchText })
    media.run(5)
    controller.setSecondarySubtitle(3)
    expect(show().secondaryIndex).toBeNull()
    controller.setSecondarySubtitle(2)
    await pass(0)
    expect(show()).toMatchObject({ subtitleIndex: 1, secondaryIndex: 2, cues: [{ lines: ['Hello'] }] })
    expect(show().secondaryCues).toHaveLength(1)
    controller.setSubtitle(null)
    expect(show()).toMatchObject({ subtitleIndex: null, secondaryIndex: null, cues: [] })
    expect(starts).toHaveLength(1)

    controller.setSubtitle(3)
    await pass(0)
    expect(starts[1]?.subtitle_indexes).toEqual([3])
    // The language goes along for eng but not for pt-BR.
    expect(sent.map(([, body]) => body)).toEqual([
      { subtitles: [{ index: 1, language: 'eng' }, { index: 2 }] },
      { subtitles: [] },
      { subtitles: [{ index: 3 }] },
    ])
  })

  // Two subtitles have a first and a second place, which the plan's selected flags do not tell.
  // The order comes from the choice or from the preferred languages, where ru finds rus. A burned
  // one takes the first place even if it was chosen second, so [1, 3] becomes [3, 1].
  test.each<[string, PlaybackOpenOptions, number[]]>([
    ['as they were chosen', { choice: { subtitleIndexes: [2, 1] } }, [2, 1]],
    ['as the profile prefers them', { subtitleLangs: ['ru', 'en'] }, [2, 1]],
    ['with the one in the picture first', { choice: { subtitleIndexes: [1, 3] } }, [3, 1]],
  ])('two subtitles stand %s, whatever their order in the file', async (_, options, order) => {
    const subtitle_tracks = [
      subtitle(1, { language: 'eng' }),
      subtitle(2, { language: 'rus' }),
      subtitle(3, { delivery: 'burned' }),
    ].map((each) => ({ ...each, selected: order.includes(each.index) }))
    const { controller, show } = await setUp([{ subtitle_tracks }], options)
    const shown = () => [show().subtitleIndex, show().secondaryIndex]
    expect(shown()).toEqual(order)
    // The new plan lists the tracks in file order again, so the order has to be remembered across
    // the change.
    controller.setVersion('other')
    await pass(0)
    expect(shown()).toEqual(order)
  })

  // The position is set without any event from the element, so the controller has to wake up by
  // itself for a line that lasts a tenth of a second. The end is exclusive: at 1.2 the line is
  // gone, and subscribers are told exactly twice.
  test('lines come and go on time, though the element seldom tells where it is', async () => {
    const fetchText = async () => '00:01.100 --> 00:01.200\nNo!'
    const { controller, media } = await setUp([{ subtitle_tracks: subtitles }], {}, { fetchText })
    const told: (string | undefined)[] = []
    controller.subscribe(({ cues }) => told.push(cues[0]?.lines[0]))
    media.run(1)
    told.length = 0
    media.position = 1.1
    await pass(0.1)
    media.position = 1.2
    await pass(0.1)
    expect(told).toEqual(['No!', undefined])
  })

  // The first answer never settles, so only a deadline can end the loading; it has passed after 35
  // seconds. The retry takes the second answer, whose line from 1 to 9 covers the place at 5.
  test('a subtitle file that does not come fails, and can be asked for again', async () => {
    const answers = [new Promise<string>(() => {}), Promise.resolve('00:01.000 --> 00:09.000\nLate')]
    const fetchText = vi.fn(() => answers.shift() ?? Promise.reject(new Error('HTTP 404')))
    const { controller, media, show, events } = await setUp([{ subtitle_tracks: subtitles }], {}, { fetchText })
    media.run(5)
    expect(show().subtitleStatus).toBe('loading')
    await pass(35)
    expect([show().subtitleStatus, events.at(-1)]).toEqual(['failed', 'subtitle-failed'])
    controller.retrySubtitles()
    await pass(0)
    expect([show().subtitleStatus, show().cues[0]?.lines]).toEqual([undefined, ['Late']])
  })

  // Track 1 already plays, so choosing it does nothing. Track 2 is in the stream, where positions
  // count from 0, hence audio 1; the flags of the plan are updated on the spot. Track 3 is in no
  // stream that is loaded and needs a new plan.
  test('sounds of the stream change in it, others need a plan', async () => {
    const audio_tracks = [track(1), track(2, 'in_stream', 'rus'), track(3)]
    const { controller, media, starts, show, sent } = await setUp([{ audio_tracks }])
    media.run()
    controller.setAudio(1)
    controller.setAudio(2)
    expect(media.calls).toContain('audio 1')
    expect(show().plan?.audio_tracks.map(({ selected }) => selected)).toEqual([false, true, false])
    expect(starts).toHaveLength(1)
    controller.setAudio(3)
    await pass(0)
    expect(starts[1]?.audio_index).toBe(3)
    expect(sent.map(([, { audio }]) => audio)).toEqual([{ index: 2, language: 'rus' }, { index: 3 }])
  })

  // Without the library there is nothing through which to change the sound, so even an in_stream
  // track goes to the server. The request is expected without any pass(), so it must leave at
  // once.
  test('where the element plays the stream by itself, every sound needs a plan', async () => {
    const { controller, media, starts } = await setUp([{ audio_tracks: [track(1), track(2, 'in_stream')] }])
    media.native = true
    media.run()
    controller.setAudio(2)
    expect(starts[1]?.audio_index).toBe(2)
  })

  // The original is 1080 high already, yet choosing 1080 means the converted picture of that size.
  // Comparing heights alone would find nothing to do.
  test('a height is asked for when the stream carries the original picture', async () => {
    const { controller, media, starts } = await setUp([{ rendition: { ...high, quality: 'original' } }])
    media.run()
    controller.setQuality(1080)
    expect(starts[1]).toMatchObject({ rendition_height: 1080, force_transcode: true })
  })

  // Two levels are 720 high; the one with the higher bitrate, index 2, is pinned, and auto
  // releases it with -1. The plan's selected sound is second in the list, so position 1 is set
  // when the media runs. None of this takes another plan.
  test('an adaptive stream pins its best level of a height and plays the chosen sound', async () => {
    const audio_tracks = [
      { ...track(1), selected: false },
      { ...track(2), selected: true },
    ]
    const { controller, media, starts, show } = await setUp([{ audio_tracks }])
    media.sounds = 2
    media.sizes = [480, 720, 720].map((height, index) => ({ index, height, width: 0, bitrateBps: index }))
    media.run()
    controller.setQuality(720)
    controller.setQuality('auto')
    expect(media.calls.filter((call) => /level|audio/.test(call))).toEqual(['audio 1', 'level 2', 'level -1'])
    expect([starts.length, show().height]).toEqual([1, 480])
  })

  // The repeated request must still carry 720 and the conversion; falling back to the direct file
  // would undo the viewer's choice. Choosing the original later removes the flag again.
  test('a chosen height outlives a request that got no answer', async () => {
    const original: Partial<PlaybackPlan> = { mode: 'direct', renditions: [high, middle] }
    const { controller, media, starts, show } = await setUp([original, refused(0, 'network'), engine()])
    media.run()
    controller.setQuality(720)
    await pass(1)
    expect(starts[2]).toMatchObject({ rendition_height: 720, force_transcode: true })
    expect(show().quality).toBe(720)
    controller.setQuality('original')
    await pass(0)
    expect(starts[3]?.force_transcode).toBeUndefined()
  })
})

describe('starts that fail', () => {
  // The waits are 0.5, 1, 2 and 3 seconds. The requests are counted just before and exactly at
  // each moment, so every pair shows that the repetition comes neither early nor late. Three more
  // seconds bring the sixth request, which succeeds.
  test('no answer is asked for again, less and less often, until it comes', async () => {
    const lost = refused(0, 'network')
    const { starts, media, show } = await setUp([lost, lost, lost, lost, lost, { start_s: 40 }])
    expect(show().status).toBe('waiting')
    const counts: number[] = []
    for (const seconds of [0.5, 1, 2, 3]) {
      await pass(seconds - 0.01)
      counts.push(starts.length)
      await pass(0.01)
      counts.push(starts.length)
    }
    expect(counts).toEqual([1, 2, 2, 3, 3, 4, 4, 5])
    await pass(3)
    expect(media.loads[0]?.startS).toBe(40)
    media.run()
    expect(show().status).toBe('playing')
  })

  // The server asks for 120 seconds, but the wait is capped at 30. The first request and eight
  // repetitions make nine; then the error stays and another minute adds nothing.
  test('a server that asks for patience is given it, eight times', async () => {
    const { starts, show } = await setUp([refused(429, 'server_busy', { retry_after_s: 120 })])
    await pass(29)
    expect(starts).toHaveLength(1)
    await pass(1)
    expect(starts).toHaveLength(2)
    await pass(7 * 30)
    expect([starts.length, show().error?.key]).toEqual([9, 'error.server_busy'])
    await pass(60)
    expect(starts).toHaveLength(9)
  })

  // An answer of 502 that is not the server's own may be gone in half a second, so it is asked
  // again. A 503 with the server's own key is final until the viewer acts.
  test('a proxy is asked again, the server itself is believed, and play tries once more', async () => {
    const { controller, starts, show } = await setUp([
      refused(502, 'unexpected_response'),
      refused(503, 'updating'),
      {},
    ])
    await pass(0.5)
    expect([starts.length, show().status, show().error?.key]).toEqual([2, 'error', 'error.updating'])
    controller.play()
    await pass(0)
    expect([starts.length, show().error]).toEqual([3, undefined])
  })

  // The old film still loads pieces well, which proves nothing about the request that is waiting
  // for its repetition. Taking loadOk for the end of all trouble would silently drop the chosen
  // sound.
  test('the choice that waits for an answer is not forgotten because the old film goes on', async () => {
    const audio_tracks = [track(1), track(2)]
    const { controller, media, starts } = await setUp([{ audio_tracks }, refused(0, 'network'), {}])
    media.run()
    controller.setAudio(2)
    await pass(0)
    media.emit('loadOk')
    await pass(1)
    expect(starts[2]?.audio_index).toBe(2)
  })
})

describe('media that fails', () => {
  // Each plan bears three failures: recover 1, recover 2, then a new plan. Three plans make nine
  // failures and six recoveries, and the ninth failure ends in the error. The limit of twenty
  // merely stops the loop if giving up fails.
  test('is recovered twice, then planned anew, then given up; playing in between starts the count again', async () => {
    const { media, starts, show } = await setUp([{}])
    media.run()
    const failUntilGivenUp = async () => {
      let failures = 0
      while (!show().error && failures < 20) {
        media.fails('media')
        await pass(0)
        failures++
      }
      return failures
    }
    expect(await failUntilGivenUp()).toBe(9)
    expect(media.calls.filter((call) => call.startsWith('recover'))).toEqual(
      Array.from({ length: 6 }, (_, index) => `recover ${(index % 2) + 1}`),
    )
    expect([starts.length, show().error?.key]).toEqual([3, 'player.error.media'])
  })

  // No recovery is tried for a direct file, so each failure costs a plan: the first two lead to
  // requests two and three, and the third ends in the error.
  test('a direct file that the device cannot decode ends in the error', async () => {
    const { media, starts, show } = await setUp([{ mode: 'direct' }])
    for (let failures = 0; failures < 3; failures++) {
      media.fails('media')
      await pass(0)
    }
    expect([starts.length, show().error?.key]).toEqual([3, 'player.error.media'])
  })

  test.each([
    ['direct', 'media', undefined],
    ['hls_rendvik', 'network', 404],
  ] as const)('a missing file (%s) is asked for a few times, not for ever', async (mode, kind, status) => {
    const { media, starts, state, show } = await setUp([{ mode }])
    state.status = 404
    for (let minutes = 0; minutes < 10; minutes++) {
      // A failure is caused only once the newest plan has its media; otherwise one plan would be
      // blamed for several failures. Over ten minutes this ends at four requests, so the passing
      // of time does not refill the allowance.
      if (media.loads.length === starts.length && !show().error) media.fails(kind, status)
      await pass(60)
    }
    expect([starts.length, show().error?.key]).toEqual([4, 'player.error.media'])
  })

  // Playing up to 17.9 each time looks like progress but leads to the same missing piece, so it
  // must not reset the count. Since the server did answer, with 404, neither offline nor waiting
  // may ever be shown.
  test('a missing piece is asked for a few times, without blaming the network, until the viewer tries again', async () => {
    const { controller, media, starts, show } = await setUp([{}])
    const statuses = new Set<string>()
    controller.subscribe(({ status }) => statuses.add(status))
    for (let plans = 0; plans < 20 && !show().error; plans++) {
      media.run(17.9)
      media.emit('waiting')
      media.fails('network', 404)
      await pass(5)
    }
    media.calls = []
    // After giving up, two minutes pass without a single call on the media. The viewer's seek and
    // play then open a fifth plan at 30 and clear the error.
    await pass(120)
    expect([starts.length, show().error?.key, media.calls]).toEqual([4, 'player.error.media', []])
    expect([statuses.has('offline'), statuses.has('waiting')]).toEqual([false, false])
    controller.seek(30)
    controller.play()
    await pass(0)
    expect([media.loads[4]?.startS, show().error]).toEqual([30, undefined])
  })

  // Three failures at the piece that begins at 20 bring new plans; the fourth brings one whose
  // load is told to leave a hole there. A further piece at 24 gets three plans as well, but no
  // second hole: its fourth failure ends in the error after eight requests.
  test('a single missing piece is left out in the end; a film that has ended there is given up', async () => {
    const { media, starts, show } = await setUp([{}])
    const failAt = async (position: number, pieceS: number) => {
      media.run(position)
      media.fails('network', 404, pieceS)
      await pass(5)
    }
    for (let plans = 0; plans < 4; plans++) await failAt(17.9, 20)
    expect([starts.length, show().error]).toEqual([5, undefined])
    expect(media.loads.map(({ holeS }) => holeS)).toEqual([undefined, undefined, undefined, undefined, 20])
    for (let plans = 0; plans < 4; plans++) await failAt(21.9, 24)
    expect([starts.length, show().error?.key]).toEqual([8, 'player.error.media'])
    expect(media.loads.slice(5).map(({ holeS }) => holeS)).toEqual([undefined, undefined, undefined])
  })

  // A 410 says that the address has run out, not that the film is damaged. Eight of them in a row,
  // an hour apart, lead to eight new plans at 100, while other failures would have used up their
  // allowance by then.
  test('an address that expires while the film is paused is replaced, however often', async () => {
    const { media, starts, show } = await setUp([{}], { startS: 100, autoplay: false })
    for (let hour = 1; hour < 9; hour++) {
      media.emit('loaded')
      media.moveTo(100)
      media.fails('network', 410)
      await pass(3600)
    }
    expect([starts.length, show().error, media.loads.at(-1)?.startS]).toEqual([9, undefined, 100])
  })

  // A status of 0 means no answer at all, so the plan is kept and the server is probed. The 206
  // that comes back is the normal answer to a request for part of a file, and the same address is
  // loaded again at 100, followed by play.
  test('a direct file whose server is silent is loaded again when it answers, and plays on', async () => {
    const { media, state, show, starts } = await setUp([{ mode: 'direct' }])
    media.run(100)
    state.status = 0
    media.fails('network')
    await pass(20)
    expect([show().status, show().position]).toEqual(['offline', 100])
    state.status = 206
    await pass(3)
    expect(media.calls.slice(-2)).toEqual(['resume 100', 'play'])
    // The element stands at its start until it has found its place.
    media.emit('time')
    expect(show().position).toBe(100)
    media.emit('loadOk', 'loaded')
    // Once data has arrived and the media is there, the trouble is over; ten more seconds may
    // bring neither another resume nor another plan.
    const { length } = media.calls
    await pass(10)
    expect([starts.length, media.calls.length]).toEqual([1, length])
  })
})

describe('the network', () => {
  // An element that plays HLS by itself may call a lost server a media fault. The status of 0
  // tells otherwise, so no plan is spent and no error shown, and the film resumes at 100 when the
  // server answers.
  test('its loss is not taken for a fault of the film where the element plays HLS by itself', async () => {
    const { media, state, starts, show } = await setUp([{}])
    media.native = true
    media.run(100)
    state.status = 0
    media.fails('media')
    await pass(20)
    expect([starts.length, show().error, show().position]).toEqual([1, undefined, 100])
    state.status = 200
    await pass(3)
    expect(media.calls.slice(-2)).toEqual(['resume 100', 'play'])
  })

  // Two pieces may still arrive that were on their way when the network went, so they do not count
  // as proof; the third does. With an empty buffer the loss shows as waiting, and the return of
  // the network resumes loading at once.
  test('its loss leaves the buffer playing; the third piece that arrives all the same disproves it', async () => {
    const { media, network, show } = await setUp([{}])
    media.run(100)
    network(false)
    expect(show().status).toBe('offline')
    media.emit('loadOk', 'loadOk')
    expect(show().status).toBe('offline')
    media.emit('loadOk')
    expect(show().status).toBe('playing')

    network(false)
    media.ranges = []
    media.emit('waiting')
    expect(show().status).toBe('waiting')
    network(true)
    expect(media.calls.at(-1)).toBe('resume 100')
  })

  // A network that is back says nothing yet about the server, so at 100 the status stays offline.
  // At 3590, ten seconds before the end, no further piece will come to prove anything, and waiting
  // for one would leave the status wrong to the end.
  test.each([
    [3590, 'playing'],
    [100, 'offline'],
  ])('its return ends the trouble by itself only with nothing left to load (at %i s: %s)', async (at, status) => {
    const { media, network, show } = await setUp([{ mode: 'direct' }])
    media.run(at)
    network(false)
    network(true)
    expect(show().status).toBe(status)
  })
})

describe('a stall', () => {
  // The remedies come about fifteen seconds apart: loading is resumed by 17 seconds, the media
  // recovered by 32 and a new plan asked for by 47. The order matters because each later one
  // interrupts more, and the new plan keeps the place at 100.
  test('is answered by the cheapest remedy first', async () => {
    const { media, starts, show } = await setUp([{}])
    media.run(100)
    media.calls = []
    media.emit('waiting')
    await pass(17)
    expect(media.calls).toEqual(['resume 100'])
    await pass(15)
    expect(media.calls.slice(1)).toEqual(['recover 1', 'play'])
    expect(starts).toHaveLength(1)
    await pass(15)
    expect([starts.length, show().position]).toEqual([2, 100])
  })

  // The ten skips take a minute, longer than the 47 seconds that lead to a new plan in the test
  // above. Each seek has to start the patience anew, so nothing but seeks reaches the media.
  test('is not what a viewer sees who seeks on and on', async () => {
    const { controller, media, starts } = await setUp([{}])
    media.run(100)
    media.emit('waiting')
    media.calls = []
    for (let seeks = 0; seeks < 10; seeks++) {
      controller.skip(10)
      await pass(6)
    }
    expect([starts.length, media.calls.filter((call) => !call.startsWith('seek'))]).toEqual([1, []])
  })

  // Resuming means loading the whole element again, which pauses it and sets it back. It has to be
  // started again, and the time it reports meanwhile must not replace 100.
  test('of a file that the element loads itself does not leave it paused', async () => {
    const { media, show } = await setUp([{ mode: 'direct' }])
    media.run(100)
    media.emit('waiting')
    await pass(17)
    media.emit('time')
    expect([media.paused, show().position]).toEqual([false, 100])
  })

  // While a fragment is on its way, the hole may still be filled, so three seconds change nothing.
  // Afterwards the first tick waits and the second one jumps: the next range starts at 40.3,
  // within half a second of 40, and the landing is 40.3 + 0.1 = 40.4.
  test('at a small hole is over after two ticks, unless something is coming', async () => {
    const { media } = await setUp([{}])
    media.run(40)
    media.emit('waiting')
    media.ranges = [
      [30, 40],
      [40.3, 50],
    ]
    media.fragmentsAt = 39
    await pass(3)
    expect(media.position).toBe(40)
    media.fragmentsAt = undefined
    await pass(1)
    expect(media.position).toBe(40)
    await pass(1)
    expect(media.position).toBeCloseTo(40.4)
  })
})

describe('a stream of one size', () => {
  // A line of 1,000,000 cannot carry the 2,500,000 of 720, so within twelve seconds 480 is asked
  // for. Going up takes about a minute and only one rung, to 720, though the estimate would carry
  // 1080. Choosing 720 by hand needs no request and ends all stepping.
  test('steps down on a slow line and up on a fast one, but not when the viewer chose', async () => {
    const { controller, media, starts } = await setUp([engine(), engine(low), engine(), engine()])
    media.run()
    media.estimate = 1_000_000
    media.ranges = [[0, 5]]
    await pass(12)
    expect(starts[1]?.rendition_height).toBe(480)
    media.run()
    media.estimate = 20_000_000
    await pass(58)
    expect(starts).toHaveLength(2)
    await pass(3)
    expect(starts[2]?.rendition_height).toBe(720)
    media.run()
    controller.setQuality(720)
    await pass(200)
    expect(starts).toHaveLength(3)
  })

  // Nobody asked for this step, so its refusal is not shown and the film plays on at 720. The next
  // attempt comes about a minute later, whatever the refusal says: neither the 30 seconds of the
  // busy server nor the quick repetition after a lost network applies here.
  test.each([refused(429, 'server_busy', { retry_after_s: 30 }), refused(503, 'updating'), refused(0, 'network')])(
    'plays on when a step is refused (%s), and asks again only after a while',
    async (refusal) => {
      const { media, starts, show } = await setUp([engine(), refusal])
      media.run()
      media.estimate = 20_000_000
      await pass(32)
      expect([starts.length, show().status, show().height]).toEqual([2, 'playing', 720])
      await pass(57)
      expect(starts).toHaveLength(2)
      await pass(5)
      expect(starts).toHaveLength(3)
    },
  )

  // The slow line alone would have led to 480 within twelve seconds. That request would overtake
  // the waiting sound and lose it, so nothing is sent until the 30 seconds are over, and then the
  // request carries track 2.
  test('does not step while a choice of the viewer waits for its turn', async () => {
    const plan = { ...engine(), audio_tracks: [track(1), track(2)] }
    const { controller, media, starts } = await setUp([plan, refused(429, 'server_busy', { retry_after_s: 30 }), plan])
    media.run()
    media.estimate = 1_000_000
    media.ranges = [[0, 5]]
    controller.setAudio(2)
    await pass(29)
    expect(starts).toHaveLength(2)
    await pass(1)
    expect(starts[2]?.audio_index).toBe(2)
  })

  // The answer to the request for 2160 is again a plan of 1080, so the server does not make that
  // size and asking once more would only reload the film. What was learnt holds for version a;
  // version b may still try its 1440.
  test('a size that the server does not make is asked for once; another version has its own sizes', async () => {
    const uhd = { ...engine(high), renditions: [rung(2160, 9_000_000), high, middle], version_id: 'a' }
    const other = { ...engine(middle), renditions: [rung(1440, 8_000_000), middle], version_id: 'b' }
    const { controller, media, starts } = await setUp([uhd, uhd, other])
    media.run()
    media.estimate = 50_000_000
    await pass(32)
    expect(starts[1]?.rendition_height).toBe(2160)
    media.run()
    await pass(200)
    expect(starts).toHaveLength(2)

    controller.setVersion('b')
    await pass(0)
    media.run()
    await pass(62)
    expect(starts[3]?.rendition_height).toBe(1440)
  })
})

// The browser refuses to play before a gesture, which is no failure of the film: it shows as
// paused with a flag. The next play() has to clear the flag at once, before its result is known.
test('a browser that wants a gesture first gets it from play', async () => {
  const { controller, media, show } = await setUp([{}])
  media.playFailure = Object.assign(new Error(), { name: 'NotAllowedError' })
  controller.play()
  await pass(0)
  expect(show()).toMatchObject({ autoplayBlocked: true, status: 'paused' })
  media.playFailure = undefined
  controller.play()
  expect(show().autoplayBlocked).toBe(false)
})

// The exception is thrown while the address is prepared, before any media loads. It has to end in
// the same error state and event as a failed load, not in an unhandled rejection.
test('a plan whose address is refused is an error, not a crash', async () => {
  const mediaUrl = () => {
    throw new Error('not ours')
  }
  const { show, events } = await setUp([{}], {}, { mediaUrl })
  expect([show().error?.key, events.at(-1)]).toEqual(['player.error.media', 'load-failed'])
})

// The element tells of its start only after the viewer has paused again. Such a late play event
// must not be taken for a start from outside, or the film would run against the last command.
test('Pause right after Play holds, though the media tells of its start only then', async () => {
  const { controller, media } = await setUp([{}], { autoplay: false })
  controller.play()
  controller.pause()
  media.emit('play', 'pause')
  expect(media.paused).toBe(true)
})

// The controller was not asked for this pause, yet it adopts it and reports it. After the end,
// play goes back to 0 on the same media; unlike a film that ended long ago, this one needs no new
// plan.
test('what was paused from outside stays paused; what ended starts over', async () => {
  const { controller, media, show, sent } = await setUp([{}])
  media.run(100)
  media.paused = true
  media.emit('pause')
  expect([show().status, sent.at(-1)?.[1].paused]).toEqual(['paused', true])
  controller.toggle()
  media.emit('playing', 'ended')
  expect(show().status).toBe('ended')
  controller.play()
  expect(media.calls.slice(-2)).toEqual(['seek 0', 'play'])
})
