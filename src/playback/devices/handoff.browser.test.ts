/*
 * Exercises playback that moves between devices: sent from here, fetched from another device, and
 * offered by one. Messages to the hub are collected in `sent`, and the tests play the other side
 * by calling `outgoing.answered`, `outgoing.refused` and `incoming.receive` themselves. Music is
 * mocked down to changes of `musicState`, and the clock is fake, so waits of many seconds pass at
 * once. `outgoing`, `incoming` and `musicState` are shared by the tests and put back after each.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { GoneError, viewer } from '#core/app/viewer.svelte.ts'
import { type HubMessage, hub } from '#core/hub/hub.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { music } from '../music.ts'
import { musicState } from '../music-state.svelte.ts'
import { host } from '../video/host.svelte.ts'
import { latest } from '../video/testing.ts'
import { loadHost } from './here.svelte.ts'
import { incoming } from './incoming.svelte.ts'
import { outgoing } from './outgoing.svelte.ts'
import { remoteControl } from './remote-control.svelte.ts'
import { type PlayingDevice, remoteDevices } from './remote-devices.svelte.ts'

// Vitest hoists this above the imports, so the video host already gets the testing player when it
// loads.
vi.mock('../video/player.ts', () => import('../video/testing.ts'))

const song = { id: 'entry', item: { id: 'song', kind: 'track' as const, name: 'Song' } }
/**
 * `engaged` matters: without it `musicHere` reports nothing, and there would be nothing to send.
 */
const plays = { entries: [song], currentId: 'entry', engaged: true, wanted: true, playing: true, position: 42 }
const silent = { entries: [], currentId: '', engaged: false, wanted: false, playing: false, position: 0 }

let sent: HubMessage[]
beforeEach(() => {
  vi.useFakeTimers()
  viewer.signedIn({ id: 'house', session_id: 's' })
  viewer.has([{ id: 'anna', kids: false, selected: true }])
  sent = []
  // `push` returns the new length, so this records the message and answers true. A false would
  // settle an offer as 'offline' at once.
  vi.spyOn(hub, 'send').mockImplementation((message) => sent.push(message) > 0)
  // The state has to be emptied as well, because `resumeHere` brings music back only while
  // `engaged` is false.
  vi.spyOn(music, 'stop').mockImplementation(async () => void Object.assign(musicState, silent))
  vi.spyOn(music, 'continueQueue').mockResolvedValue()
})
afterEach(() => {
  // Comes before the real timers return, as it clears the fake timers of offers that still wait.
  outgoing.reset()
  incoming.reset()
  Object.assign(musicState, silent)
  vi.useRealTimers()
})

describe('music sent to another device', () => {
  // The id is made inside `send`, so it is taken from the recorded message, which must have gone
  // out first. `more` is spread last and can replace the device as well.
  const answer = (more: object) => outgoing.answered({ offer_id: sent[0]?.id, from_device_id: 'tv', ...more })
  async function send() {
    Object.assign(musicState, plays)
    const result = outgoing.send('tv')
    await vi.advanceTimersByTimeAsync(0)
    // Wrapped in an object because an async function waits for a promise it returns: `await
    // send()` would then hang on an answer that the test has yet to give.
    return { result }
  }

  test('stops here first and stays away when the device takes it', async () => {
    const { result } = await send()
    // The state now says position 0, yet the offer carries 42 and not paused, since it was read
    // before the stop.
    expect(musicState.playing).toBe(false)
    expect(sent[0]?.data).toMatchObject({
      target_device_id: 'tv',
      handoff: { item_id: 'song', position_s: 42, paused: false, queue_item_ids: ['song'], queue_index: 0 },
    })
    answer({ accepted: true })
    expect(await result).toBe(true)
    expect(outgoing.last?.status).toBe('sent')
    expect(music.continueQueue).not.toHaveBeenCalled()
  })

  // Plain objects inherit `toString`, so a lookup that counts inherited names would take it for a
  // known reason. It has to end as 'failed'.
  test.each<[string, string, () => void]>([
    ['declined', 'declined', () => answer({ accepted: false, reason: 'declined' })],
    ['refused in words nobody knows', 'failed', () => answer({ accepted: false, reason: 'toString' })],
    ['refused by the server', 'offline', () => outgoing.refused(String(sent[0]?.id), 'target_offline')],
    ['answered by another device only', 'timeout', () => answer({ accepted: true, from_device_id: 'phone' })],
  ])('%s, it waits here at the same place', async (_, reason, react) => {
    const { result } = await send()
    react()
    // Needed for the last row only: an answer from 'phone' is ignored because the offer went to
    // 'tv', so the 30-second timer settles it. The other rows have settled by then.
    await vi.advanceTimersByTimeAsync(30_000)
    expect(await result).toBe(false)
    expect(outgoing.last).toMatchObject({ status: 'failed', reason })
    expect(music.continueQueue).toHaveBeenCalledWith(
      expect.objectContaining({ itemId: 'song', positionS: 42, paused: true }),
    )
  })

  test('a late refusal disturbs neither a closed sheet nor what was started since', async () => {
    const { result } = await send()
    // `forget` drops only what is shown; the offer still waits, so the refusal reaches it. By then
    // `engaged` is true again, and `resumeHere` leaves the music alone.
    outgoing.forget()
    Object.assign(musicState, plays)
    answer({ accepted: false })
    expect(await result).toBe(false)
    expect(outgoing.last).toBeUndefined()
    expect(music.continueQueue).not.toHaveBeenCalled()
  })

  test('signing out ends the wait and brings nothing back', async () => {
    const { result } = await send()
    // Settles the offer without an outcome, on which `send` returns before it resumes anything.
    outgoing.reset()
    expect(await result).toBe(false)
    expect(music.continueQueue).not.toHaveBeenCalled()
    // Settling must also clear the 30-second timer.
    expect(vi.getTimerCount()).toBe(0)
  })
})

test('a chosen title leaves the music playing', async () => {
  Object.assign(musicState, plays)
  // With `instead` set, what plays here is not looked up, so there is nothing to stop. Nobody
  // answers this offer; the reset after the test settles it.
  void outgoing.send('tv', { id: 'film', title: 'Film', position: 60 }, true)
  expect(music.stop).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(0)
  expect(sent[0]?.data?.handoff).toEqual({ item_id: 'film', media: 'video', position_s: 60 })
})

// The last column is the place in seconds where the film must open: 3000 from the server, or the
// 60 that the device reported when the server calls the film watched or refuses.
test.each([
  ['from where it was watched to since', { id: 'film', watch: { position_s: 3000 } }, 3000],
  ['from where it stood if it was watched to its end since', { id: 'film', watch: { watched: true } }, 60],
  ['from where it stood if the server does not say', refusal(503, 'updating'), 60],
])('a film that is paused on another device comes here %s', async (_, answer, place) => {
  vi.spyOn(remoteDevices, 'sharesProfile').mockReturnValue(true)
  const open = vi.spyOn(host, 'open').mockReturnValue()
  answerApi({ 'GET /items/film': answer })
  const playing = { item_id: 'film', media: 'video', state: 'paused', position_s: 60, volume: 1 }
  await remoteControl.bringHere({ device: { id: 'tv' }, playing, heardAt: 0 } as PlayingDevice)
  expect(open).toHaveBeenCalledWith('film', place, expect.anything())
})

test.each([
  ['music', 'audio'],
  ['a film', 'video'],
] as const)('%s from another device does not go on here for whoever is chosen before it comes', async (_, media) => {
  vi.spyOn(remoteDevices, 'sharesProfile').mockReturnValue(true)
  vi.spyOn(host, 'open').mockReturnValue()
  const chooseAnother = () => viewer.has([{ id: 'ben', kids: false, selected: true }])
  // The place of a film is asked for last.
  answerApi({ 'GET /items/salt': chooseAnother })
  const playing = { item_id: 'salt', media, state: 'paused', position_s: 60 }
  const brought = remoteControl.bringHere({ device: { id: 'tv' }, playing, heardAt: 0 } as PlayingDevice)
  // Music changes hands right after the call, while it is still under way; for the film, the
  // request handler above switches the profile.
  if (media === 'audio') chooseAnother()
  await expect(brought).rejects.toThrow(GoneError)
  expect(host.open).not.toHaveBeenCalled()
  expect(music.continueQueue).not.toHaveBeenCalled()
})

test('a film that gave way to one that does not start comes back, paused where it stood', async () => {
  answerApi({ 'GET /items/film': { id: 'film', name: 'Film' } })
  // `localNowPlaying` sees a video only once the host was loaded this way. Otherwise the open film
  // would go unnoticed and could not come back.
  await loadHost()
  host.open('salt')
  latest().show({ position: 600 })
  const handoff = { item_id: 'film', media: 'video', position_s: 42 }
  incoming.receive({ from_device_id: 'phone', offer_id: 'a', handoff })
  await vi.waitFor(() => expect(incoming.offer).toBeDefined(), { interval: 1 })
  incoming.accept()
  await vi.waitFor(() => expect(latest().opened?.[0]).toBe('film'))
  // The error makes the start fail, and `#start` then reopens the film it noted beforehand: 'salt'
  // at its own 600, not at the 42 of the offer.
  latest().show({ status: 'error' })
  await vi.waitFor(() =>
    expect(latest().opened).toEqual(['salt', expect.objectContaining({ startS: 600, autoplay: false })]),
  )
  // Neither reset closes the shared host, so the test does it itself.
  await host.close()
})

describe('music offered by another device', () => {
  const offer = (id: string, more = {}) =>
    incoming.receive({
      from_device_id: 'phone',
      offer_id: id,
      handoff: { item_id: 'song', media: 'audio', position_s: 42 },
      ...more,
    })
  const answers = () => sent.map(({ data }) => [data?.offer_id, data?.accepted, data?.reason])
  /** Next to no time passes until somebody is asked. */
  const untilAsked = () => vi.waitFor(() => expect(incoming.offer).toBeDefined(), { interval: 1 })
  beforeEach(() => void answerApi({ 'GET /items/song': song.item }))

  test('asks before it replaces anything; a second offer is told to wait', async () => {
    Object.assign(musicState, plays)
    offer('a')
    // Arrives while the title of 'a' is still being read. `#underWay` already makes this one busy,
    // which is why its answer comes first.
    offer('b')
    await untilAsked()
    expect(incoming.offer).toMatchObject({ id: 'a', title: 'Song', replaces: true })
    incoming.decline()
    expect(answers()).toEqual([
      ['b', false, 'busy'],
      ['a', false, 'declined'],
    ])
  })

  test('is refused while nobody is chosen, and does not wait for the next one', async () => {
    viewer.has([{ id: 'anna', kids: false, selected: false }])
    offer('a')
    // No time has to pass, because `receive` refuses before it reads a title.
    expect(answers()).toEqual([['a', false, 'failed']])
    await vi.advanceTimersByTimeAsync(30_000)
    expect(incoming.offer).toBeUndefined()
    expect(music.continueQueue).not.toHaveBeenCalled()
  })

  test('which this profile may not open is refused, and what plays goes on without a question', async () => {
    // Only a 404 refuses the offer. After another error the title stays empty and the question is
    // still asked.
    answerApi({ 'GET /items/song': refusal(404, 'not_found') })
    Object.assign(musicState, plays)
    offer('a')
    await vi.waitFor(() => expect(answers()).toEqual([['a', false, 'failed']]))
    expect([incoming.offer, musicState.playing]).toEqual([undefined, true])
  })

  test('runs out before the sender gives up', async () => {
    Object.assign(musicState, plays)
    offer('a', { valid_for_s: 10 })
    await untilAsked()
    // Of the 10 seconds, 2 are kept back for the answer, which leaves 8000 ms: the offer still
    // stands at about 7900 and is gone 200 later.
    await vi.advanceTimersByTimeAsync(7900)
    expect(incoming.offer).toBeDefined()
    await vi.advanceTimersByTimeAsync(200)
    // Finds no offer any more, so nothing starts and no answer is sent.
    incoming.accept()
    expect(incoming.offer).toBeUndefined()
    expect(answers()).toEqual([])
  })

  test.each([
    ['is told once it plays', {}, [['a', true, undefined]]],
    ['is told why it does not', { error: 'busy', playing: false }, [['a', false, 'busy']]],
  ] as const)('accepted, the sender %s', async (_, state, expected) => {
    // The same track plays here already: only what comes after the queue has changed hands counts.
    Object.assign(musicState, plays, { error: 'failed' })
    vi.mocked(music.continueQueue).mockImplementation(async () => {
      Object.assign(musicState, { error: undefined }, state)
    })
    offer('a')
    await untilAsked()
    incoming.accept()
    await vi.advanceTimersByTimeAsync(200)
    Object.assign(musicState, { error: undefined })
    expect(answers()).toEqual(expected)
  })

  test('a start that takes too long is called off', async () => {
    Object.assign(musicState, plays)
    // A promise that never settles leaves the time limit as the only way out.
    const asked = vi.mocked(music.continueQueue).mockReturnValue(new Promise(() => {}))
    offer('a')
    await untilAsked()
    incoming.accept()
    // Without `valid_for_s` the offer lasts 30 less 2 seconds, so 28, and the cap of 20,000 ms on
    // a start decides. The advance goes just past it.
    await vi.advanceTimersByTimeAsync(20_200)
    // The signal has to be aborted too, or the queue could still begin after the sender was told
    // that it failed.
    expect([answers(), asked.mock.lastCall?.[0].signal?.aborted]).toEqual([[['a', false, 'failed']], true])
  })
})
