/*
 * Drives a player in the browser through losing and regaining the network, against a scripted
 * music server and four downloads that all sound as a tone of thirty seconds. Tests start a queue
 * from the device or from the server, switch the network by event, and check what sounds, the
 * order of the queue and the requests that arrived. Player, offline store and viewer are set up
 * anew before each test, so the variables of the module hold nothing useful outside of one.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { watchAs } from '#core/testing/viewer.ts'
import { offline } from '#offline/offline.svelte.ts'
import { downloadRecord } from '#offline/testing.ts'
import { musicApi } from '../api.ts'
import { queueServer, toneUrl } from '../testing.ts'
import { newPlayer } from './testing.ts'

type Player = ReturnType<typeof newPlayer>
let player: Player
let engine: Player['engine']
let queue: Player['queue']
let musicState: Player['state']

const album = { id: 'x', name: 'X' }
const downloads = ['a', 'b', 'c', 'd'].map((itemId, i) =>
  downloadRecord({
    key: itemId,
    itemId,
    title: itemId,
    kind: 'track',
    durationS: 30,
    album,
    trackNumber: i + 1,
    poster: { data: new ArrayBuffer(5), type: 'image/png' },
  }),
)
/**
 * The tracks a local queue begins with. d is on the device too, but left out so that tests can add
 * it.
 */
const first = downloads.slice(0, 3)
/**
 * One letter for each entry: abdc means that d stands third.
 */
const order = () => musicState.entries.map(({ item }) => item.id).join('')
const playing = () => musicState.current?.item.id
/**
 * Raises the browser's event and nothing more. Requests still go through, so a test that needs
 * them to fail must make the server fail as well.
 */
const network = (back: boolean) => dispatchEvent(new Event(back ? 'online' : 'offline'))
let released: string[]

// Browsers may refuse sound until somebody has touched the page.
beforeAll(() => userEvent.click(document.body))

beforeEach(() => {
  player = newPlayer()
  ;({ engine, queue, state: musicState } = player)
  released = []
  watchAs()
  vi.spyOn(offline, 'ready', 'get').mockReturnValue(downloads)
  vi.spyOn(offline, 'start').mockResolvedValue()
  // An item that is not among the downloads answers undefined. Releasing a copy is only noted, so
  // that a test can tell which ones the player has let go.
  vi.spyOn(offline, 'local').mockImplementation(async (itemId) => {
    const download = downloads.find((each) => each.itemId === itemId)
    const release = () => void released.push(itemId)
    return download && { download, url: toneUrl(30), subtitleUrls: new Map(), release }
  })
})

afterEach(() => {
  // In this order, or the queue is still being handed to the server when the next test begins.
  player.close()
  // Connectivity outlives a test, and the next one would otherwise begin offline.
  network(true)
  localStorage.clear()
})

/**
 * The server holds a queue of its own with just e, so an e that turns up later can only have come
 * from there. Returns once the first track has stopped buffering and the bar is shown.
 */
async function playOffline(options = {}) {
  const server = queueServer(['e'])
  network(false)
  await engine.playDownloaded(first, options)
  await vi.waitFor(() => expect([musicState.buffering, musicState.bar]).toEqual([false, true]))
  return server
}

// With b current at index 1, d goes to index 2 and abc becomes abdc. There is no download of e, so
// adding it is rejected. Removing b goes on with d, the entry after it, and leaves adc.
test('downloads play and are arranged without the server', async () => {
  const server = await playOffline({ startItemId: 'b' })
  expect([playing(), order(), !!musicState.quality?.downloaded]).toEqual(['b', 'abc', true])
  await engine.addNext({ type: 'track', id: 'd' })
  expect(order()).toBe('abdc')
  await expect(engine.addToEnd({ type: 'track', id: 'e' })).rejects.toThrow('on this device')
  await engine.remove(musicState.currentId)
  await vi.waitFor(() => expect([playing(), order(), musicState.playing]).toEqual(['d', 'adc', true]))
  expect(released).toContain('b')
  expect(server.sent).toEqual([])
})

// The server is given a, b, c in their unshuffled order, starting at b, and shuffles only
// afterwards. The element that sounds must get through all this without a single pause event.
test('with the network back the queue becomes the server’s, and what plays goes on', async () => {
  const server = await playOffline({ shuffle: true, startItemId: 'b' })
  const element = [...document.querySelectorAll('audio')].find((audio) => !audio.paused)
  const paused = vi.fn()
  element?.addEventListener('pause', paused)
  network(true)
  await vi.waitFor(() => expect([musicState.local, musicState.shuffle]).toEqual([false, true]))
  expect(server.calls('PUT /music/queue')[0]?.body).toMatchObject({
    source: { type: 'tracks', ids: ['a', 'b', 'c'] },
    start_item_id: 'b',
    shuffle: false,
  })
  await vi.waitFor(() => expect(server.queue.shuffle).toBe(true))
  // The shuffled order is read last; a write waits its turn behind that.
  await vi.waitFor(() => expect(server.calls('GET /music/queue')).toHaveLength(1))
  await queue.write({})
  expect([playing(), musicState.currentId, server.queue.current_id]).toEqual(['b', 'e3', 'e3'])
  // Only the next track may have been asked for, to load it ahead.
  const started = server.calls('/start').filter(({ call }) => call !== 'POST /playback/c/start')
  // A start for b would mean that it was begun again instead of going on.
  expect([paused.mock.calls.length, element?.paused, started.length]).toEqual([0, false, 0])
})

test('what is added while the queue becomes the server’s is added there', async () => {
  const server = await playOffline()
  // Adding waits for the offline store before it looks whether the queue is still local. Holding
  // the store back until the handover is done sends d to the server, which then has four entries.
  const ready = deferred()
  vi.spyOn(offline, 'start').mockReturnValue(ready.promise)
  const added = engine.addToEnd({ type: 'track', id: 'd' })
  network(true)
  await vi.waitFor(() => expect(musicState.local).toBe(false))
  ready.resolve()
  await added
  expect([order(), server.queue.entries.length]).toEqual(['abcd', 4])
})

test('the queue is not given away before the server has said whose page this is', async () => {
  const server = await playOffline()
  // Puts the viewer in doubt just as the network returns. Until `watchAs` settles that, no queue
  // may be sent.
  const stop = connectivity.onRecovery(() => viewer.doubt())
  network(true)
  stop()
  // What was sent before these has arrived with them.
  for (const position_s of [1, 2]) await musicApi().patch({ position_s })
  expect(server.calls('PUT /music/queue')).toEqual([])
  watchAs()
  await vi.waitFor(() => expect(musicState.local).toBe(false))
})

// Dismissing keeps abc as a local queue and only hides the bar. Once the network is back the
// server's e takes its place, and the single GET shows that nothing was written.
test('a queue that was closed leaves the server’s alone', async () => {
  const server = await playOffline()
  await engine.dismiss()
  expect([order(), musicState.local, musicState.bar]).toEqual(['abc', true, false])
  network(true)
  await vi.waitFor(() => expect([order(), musicState.local]).toEqual(['e', false]))
  expect(server.sent.map(({ call }) => call)).toEqual(['GET /music/queue'])
})

// After the cut a goes on from its copy at 12 seconds or later, b and c follow from theirs, and e,
// which has none, stops with the error offline. With the network back e starts by itself, and d
// streams although there is a copy of it.
test('without a network the server’s queue goes on with what is on this device, and then streams again', async () => {
  vi.spyOn(offline, 'findCopy').mockImplementation((itemId) => downloads.find((each) => each.itemId === itemId))
  let cut = false
  queueServer(['a', 'b', 'c', 'e', 'd'], { start: () => (cut ? Response.error() : undefined) })
  await engine.play({ type: 'album', id: 'x' })
  const plays = (id: string, downloaded?: boolean) =>
    vi.waitFor(() =>
      expect([playing(), musicState.playing, musicState.buffering, !!musicState.quality?.downloaded]).toEqual([
        id,
        true,
        false,
        downloaded ?? false,
      ]),
    )
  await plays('a')
  engine.seek(12)
  cut = true
  network(false)
  // What was loaded ends here.
  document.querySelector('#music-host audio')?.dispatchEvent(new Event('error'))
  await plays('a', true)
  expect(musicState.position).toBeGreaterThanOrEqual(12)
  engine.next()
  await plays('b', true)
  engine.next()
  await plays('c', true)
  engine.next()
  await vi.waitFor(() => expect([playing(), musicState.error]).toEqual(['e', 'offline']))
  cut = false
  network(true)
  await plays('e')
  engine.next()
  await plays('d')
})

test('downloads play on when something else could not be started', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await playOffline()
  queueServer(['e'], {
    before: ({ call }) => {
      // The server refuses the album's queue, so the local one has to stay, and Next leads from a
      // to b in it.
      if (call === 'PUT /music/queue') throw refusal(500, 'internal')
    },
  })
  await engine.play({ type: 'album', id: 'x' })
  engine.next()
  await vi.waitFor(() => expect([playing(), musicState.playing, musicState.buffering]).toEqual(['b', true, false]))
  expect(musicState.local).toBe(true)
})
