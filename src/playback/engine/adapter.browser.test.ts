/*
 * Drives `MediaAdapter` with a real video element and short fixture files, as an adaptive stream
 * and as a plain file. A new element and adapter are set up before each test, and what the adapter
 * tells is collected in `events`. The tests load, then play or seek, and wait for an event before
 * they read the state. Positions of a playing film are compared with a range, since it runs on
 * meanwhile.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MediaAdapter } from './adapter.ts'
import type { MediaEvent, MediaLoadRequest } from './media.ts'
import { playbackPolicy } from './policy.ts'
// A page waits ten seconds for it, and a busy machine may take longer to compile it for the first test.
import './hls/stream.ts'

// Sixteen seconds of one colour in two sizes, with two tones to choose from.
const file = (name: string) => new URL(`./fixture/${name}`, import.meta.url).href
const hls = (startS = 0): MediaLoadRequest => ({ kind: 'hls', url: file('master.m3u8'), startS })
const direct = (startS = 0): MediaLoadRequest => ({ kind: 'direct', url: file('film.mp4'), startS })

let element: HTMLVideoElement
let media: MediaAdapter
let events: MediaEvent[]
/**
 * Given to the adapter for looking at an address; it answers 200 without a request.
 */
const probe = vi.fn(async () => 200)

function attach() {
  element = document.createElement('video')
  element.muted = true
  document.body.append(element)
  events = []
  media = new MediaAdapter(element, playbackPolicy(), probe)
  media.subscribe((event) => events.push(event))
}
beforeEach(attach)
afterEach(() => {
  // One test destroys the adapter itself, so `destroy` has to bear a second call.
  media.destroy()
  element.remove()
})

/**
 * Looks through all events collected so far, so an earlier one counts too. A test that waits for
 * the same type again has to empty the list first.
 */
const seen = (type: MediaEvent['type']) => vi.waitFor(() => expect(events.map((e) => e.type)).toContain(type), 10_000)

test('an adaptive stream starts where asked, and knows its sizes and sounds when it has loaded', async () => {
  // Subscribed before loading, so that the counts are taken at the very moment of `loaded`.
  const known = new Promise((resolve) => {
    media.subscribe(({ type }) => type === 'loaded' && resolve([media.audioRenditionCount(), media.levels().length]))
  })
  await media.load(hls(9))
  expect(await known).toEqual([2, 2])
  expect(media.bandwidthEstimate()).toBeUndefined()
  await media.play()
  await seen('playing')
  expect(media.position).toBeGreaterThanOrEqual(9)
  expect([media.position < 12, media.native, media.currentLevel()]).toEqual([true, false, 0])
})

test.each([
  ['a stream', hls],
  ['a file', direct],
])('%s that was sought before anything arrived starts there', async (_name, request) => {
  await media.load(request(9))
  // Nothing has been waited for since the load, so this has to replace the start at 9. The upper
  // bound of 8 below fails if it is ignored.
  media.seek(5)
  await media.play()
  await seen('playing')
  expect(media.position).toBeGreaterThanOrEqual(5)
  expect(media.position).toBeLessThan(8)
})

test('a stream plays on without a piece that is missing', async () => {
  await media.load({ ...hls(3), holeS: 5 })
  await media.play()
  await vi.waitFor(() => expect(media.position).toBeGreaterThan(7), 10_000)
  // Two ranges mean that the gap is still there and was passed over, not filled.
  expect(media.buffered()).toHaveLength(2)
  expect(events.filter((event) => event.type === 'error' && event.fatal)).toEqual([])
})

test('a level stays pinned', async () => {
  await media.load(hls())
  await seen('loaded')
  media.pinLevel(1)
  await media.play()
  // The first test plays at level 0 without a pin, so a 1 here points to the pin.
  await vi.waitFor(() => expect(media.currentLevel()).toBe(1), 10_000)
})

/** Loads a stream whose first file of this name gets no answer, as from a server that has yet to convert it. */
async function loadSlowly(name: string, startS: number) {
  // Still opens the request, but records the address, which `send` is not given.
  const open = vi.spyOn(XMLHttpRequest.prototype, 'open')
  // Taken before the spy goes in; read later, it would be the spy, which would then call itself.
  const { send } = XMLHttpRequest.prototype
  let held = 0
  const holding = vi.spyOn(XMLHttpRequest.prototype, 'send').mockImplementation(function (this: XMLHttpRequest) {
    // `contexts` and `calls` share their order, so the index of this request leads to its own
    // `open`, whose second argument is the address. A match is counted and never sent, so it stays
    // pending.
    if (open.mock.calls[open.mock.contexts.indexOf(this)]?.[1] === file(name)) held++
    else send.call(this)
  })
  await media.load(hls(startS))
  // Its header and its first fragment.
  await vi.waitFor(() => expect(held).toBe(2))
  // Two playlists, and the first fragment of the track that does answer.
  await vi.waitFor(() => expect(events.filter(({ type }) => type === 'loadOk').length).toBeGreaterThan(2))
  // Later requests go out again, but the two held ones are never answered. The stream can start
  // only if it does not wait for them.
  holding.mockRestore()
}

// `level` and `at` are what should hold afterwards: another size changes the level and keeps the
// place, another sound keeps both, and the last two move from 9 to 5.
test.each([
  { change: 'another size', slow: 'v90.m4s', make: () => media.pinLevel(1), level: 1, at: 9 },
  { change: 'another sound', slow: 'en.m4s', make: () => media.setAudioRendition(1), level: 0, at: 9 },
  { change: 'another place', slow: 'v90.m4s', make: () => media.seek(5), level: 0, at: 5 },
  { change: 'another try', slow: 'v90.m4s', make: () => media.resumeLoading(5), level: 0, at: 5 },
])('a stream starts after $change was asked for during its slow start', async ({ slow, make, level, at }) => {
  await loadSlowly(slow, 9)
  make()
  // The promise may be rejected when loading is interrupted; what counts is the `playing` event.
  media.play().catch(() => {})
  await seen('playing')
  expect(media.position).toBeGreaterThanOrEqual(at)
  // For a move to 5 this means below 8, so a stream that still starts at 9 fails.
  expect(media.position).toBeLessThan(at + 3)
  await vi.waitFor(() => expect(media.currentLevel()).toBe(level))
})

test('recovering the media keeps the place', async () => {
  await media.load(hls(9))
  await media.play()
  await seen('playing')
  events.length = 0
  expect(media.recoverMedia(2)).toBe(true)
  await media.play()
  await seen('playing')
  expect(media.position).toBeGreaterThanOrEqual(9)
})

test('the later of two loads wins, and nothing is left of a destroyed adapter', async () => {
  // Neither waits for the other, so the first is still under way when the second begins. The
  // address, `native` and the length must all be the file's.
  await Promise.all([media.load(hls()), media.load(direct(5))])
  await seen('loaded')
  expect([element.src, media.native, media.duration]).toEqual([file('film.mp4'), true, 16])
  media.destroy()
  const { length } = events
  // The element outlives its adapter and fires events for the new source. This listener was added
  // last, so one left behind by the adapter would have run before it and lengthened the list.
  element.src = file('film.mp4')
  await new Promise((resolve) => element.addEventListener('loadedmetadata', resolve, { once: true }))
  expect(events).toHaveLength(length)
})

test('a file loads again from a place, and stands paused there', async () => {
  await media.load(direct())
  await media.play()
  await seen('playing')
  events.length = 0
  expect(media.resumeLoading(7)).toBe(true)
  await seen('seeked')
  // Paused, the film does not move, so the place can be compared exactly.
  expect([media.position, media.paused]).toEqual([7, true])
})

test('a film that was paused on its way to a place stands there, and not at its start', async () => {
  await media.load(direct())
  await seen('loaded')
  // The real accessor sits on the prototype. The one defined below hides it for this element only.
  const real = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'currentTime')
  let sent = 0
  // What Chromium does when the pause comes in a certain moment, which no test can choose.
  Object.defineProperty(element, 'currentTime', {
    // After one assignment and a finished seek it reads 0, as if the place were lost. Only a
    // second assignment brings the real time back, so the adapter has to notice and set it again.
    get: () => (sent === 1 && !element.seeking ? 0 : real?.get?.call(element)),
    set(seconds) {
      sent++
      real?.set?.call(element, seconds)
    },
  })
  media.seek(9)
  await seen('seeked')
  expect(media.position).toBe(9)
})

test('what cannot be played is told once, and its address is looked at', async () => {
  const url = new URL('/package.json', location.href).href
  await media.load({ ...direct(), url })
  media.play().catch(() => {})
  await seen('error')
  // Pauses are let through the filter as well, so one told beside the error would fail the test,
  // as would a second error.
  expect(events.filter(({ type }) => type === 'error' || type === 'pause')).toEqual([
    { type: 'error', kind: 'media', fatal: true, detail: 'media error 4' },
  ])
  expect(probe).toHaveBeenCalledWith(url)
})
