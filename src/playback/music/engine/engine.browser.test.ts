/*
 * Plays real audio elements in a browser through the engine, against a simulated server that keeps
 * a queue and records the calls it gets. Every test has a player of its own and steers it in three
 * ways: by engine commands, by the `before` and `start` hooks that delay, refuse or lose answers,
 * and by window events such as `offline` and `pagehide`. What follows from them arrives
 * asynchronously, so the tests wait for a state before they go on.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { onCloseVideo } from '#core/app/video.svelte.ts'
import { refusal, type Sent } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { offline } from '#offline/offline.svelte.ts'
import { musicDismissed } from '../../music-state.svelte.ts'
import { queueServer } from '../testing.ts'
import { newPlayer } from './testing.ts'

type Player = ReturnType<typeof newPlayer>
let player: Player
let engine: Player['engine']
let queue: Player['queue']
let watch: Player['watch']
let musicState: Player['state']

const album = { type: 'album', id: 'x' } as const
const playing = () => musicState.current?.item.id
/**
 * Item ids are single letters here, so an order reads as one word such as 'abcd'.
 */
const order = () => musicState.entries.map(({ item }) => item.id).join('')
const elements = () => [...document.querySelectorAll<HTMLAudioElement>('#music-host audio')]
/**
 * Commands and `current_id` take entry ids, while the tests name tracks by item id. The lookup
 * uses the entries of this moment; a track that is not among them gives an empty string.
 */
const idOf = (track: string) => musicState.entries.find(({ item }) => item.id === track)?.id ?? ''

// Sound needs somebody who has pressed something.
beforeAll(() => userEvent.click(document.body))

beforeEach(() => {
  player = newPlayer()
  ;({ engine, queue, watch, state: musicState } = player)
  // No track has a copy on this device, so a lost network cannot be bridged by a download and
  // `openSource` goes on to ask the server.
  vi.spyOn(offline, 'local').mockResolvedValue(undefined)
})

afterEach(() => {
  player.close()
  // What one test stored, such as the mark of a closed bar, must not reach the next.
  localStorage.clear()
})

/**
 * Resolves once the first track really sounds: `sounding()` has ended the buffering and offered
 * the bar. Tests that go on from here do not race with the start.
 */
async function playAlbum(...options: Parameters<typeof queueServer>) {
  const server = queueServer(...options)
  await engine.play(album)
  await vi.waitFor(() =>
    expect([musicState.playing, musicState.buffering, musicState.bar]).toEqual([true, false, true]),
  )
  return server
}

test('a track gives way to the next one, which waits in memory without a session', async () => {
  const server = await playAlbum(['a', 'b'])
  // The session of b is closed while a still plays. Together with the single start of b expected
  // below, this shows that b later plays from what was loaded ahead.
  await vi.waitFor(() => expect(server.calls('b/stop')).toHaveLength(1))
  engine.seek(29)
  await vi.waitFor(() => expect(playing()).toBe('b'))
  await vi.waitFor(() => expect(server.queue.current_id).toBe(idOf('b')))
  await vi.waitFor(() => expect(musicState.buffering).toBe(false))
  expect(server.calls('b/start')).toHaveLength(1)
  engine.seek(29)
  // The end of the queue: ready to begin again, and nothing left open.
  await vi.waitFor(() => expect([musicState.playing, musicState.position]).toEqual([false, 0]))
  expect(elements().every((element) => element.paused)).toBe(true)
  await vi.waitFor(() => expect(server.calls('a/stop')).toHaveLength(1))
})

test('next, previous and repeat find their way around the queue', async () => {
  await playAlbum(['a', 'b', 'c'])
  // Without repeat there is nothing before the first track, so a stays; after one step of
  // `cycleRepeat` the same command goes round to c.
  engine.previous()
  expect(playing()).toBe('a')
  await engine.cycleRepeat()
  engine.previous()
  expect(playing()).toBe('c')
  engine.next()
  expect(playing()).toBe('a')
  engine.next()
  await vi.waitFor(() => expect(musicState.buffering).toBe(false))
  // Four seconds into b, `previous` returns to the beginning of b instead of going to a.
  engine.seek(4)
  engine.previous()
  expect([playing(), musicState.position]).toEqual(['b', 0])
})

test('a change of the queue does not undo a track change that the server has not heard of', async () => {
  const answer = deferred()
  const server = await playAlbum(['a', 'b', 'c'], {
    // Holds the addition back, so that `next` falls between the request and its answer.
    before: ({ call }) => (call === 'POST /music/queue/items' ? answer.promise : undefined),
  })
  const added = engine.addToEnd({ type: 'track', id: 'd' })
  await vi.waitFor(() => expect(server.calls('POST /music/queue/items')).toHaveLength(1))
  engine.next()
  answer.resolve()
  await added
  expect([playing(), order()]).toEqual(['b', 'abcd'])
  await vi.waitFor(() => expect(server.queue.current_id).toBe(idOf('b')))
})

test('a page that goes with its music paused leaves the queue where another device has come to', async () => {
  const server = await playAlbum(['a', 'b'])
  engine.pause()
  // Serves as a barrier: writes go out one after another, so once this one has settled, those
  // before it have too. Repeat is off already, so the write itself changes nothing.
  await queue.write({ repeat: 'off' })
  server.queue.current_id = idOf('b')
  dispatchEvent(new PageTransitionEvent('pagehide'))
  // Waits again, so that the check below does not pass merely because a message sent on `pagehide`
  // was still on its way.
  await queue.write({ repeat: 'off' })
  expect(server.queue.current_id).toBe(idOf('b'))
})

test('music that has come back paused leaves the queue where another device has come to', async () => {
  const server = queueServer(['a', 'b'])
  server.queue.position_s = 20
  const itemIds = ['a', 'b']
  // Tracks and place are the same as on the server, so the returning page has no news of its own,
  // and leaving must not write a over b.
  await engine.continueQueue({ itemId: 'a', itemIds, sameProfile: true, positionS: 20, paused: true })
  server.queue.current_id = idOf('b')
  dispatchEvent(new PageTransitionEvent('pagehide'))
  await queue.write({ repeat: 'off' })
  expect(server.queue.current_id).toBe(idOf('b'))
})

/** Another device has come to track b; this page may not have heard of it. */
function overtake(server: ReturnType<typeof queueServer>) {
  Object.assign(server.queue, { current_id: idOf('b'), position_s: 12, resume_here: true })
  // A test that passes this version to `watch.changed` lets the page hear of the change; one that
  // ignores it leaves the page unaware.
  return server.answer().version
}

/** An hour later, without a word in between. */
function sleep() {
  // Moves `Date.now` alone, which then stands still at the later time. Timers are not touched, so
  // waiting works as before.
  const now = Date.now() + 3_600_000
  vi.spyOn(Date, 'now').mockReturnValue(now)
}

test.each<[what: string, act: () => unknown]>([
  ['a film is opened', () => engine.pause()],
  ['its bar is closed', () => engine.dismiss()],
  ['it moves to another device', () => engine.stop()],
  ['the page goes', () => dispatchEvent(new PageTransitionEvent('pagehide'))],
])('music that was paused long ago leaves the queue where another device has come to when %s', async (_, act) => {
  let lost = false
  const server = await playAlbum(['a', 'b'], {
    // Loses the writes of place and state but no other call, so the server never hears of the seek
    // to 20 or the pause.
    before: ({ call }) => {
      if (lost && call === 'PATCH /music/queue') throw new Error('no answer')
    },
  })
  // Even what nobody has heard is old by now.
  lost = true
  engine.seek(20)
  engine.pause()
  await queue.write({ repeat: 'off' })
  // The server answers again before the music is left. A stale write would therefore arrive, and
  // show as track a at 20 in place of b at 12.
  lost = false
  sleep()
  overtake(server)
  await act()
  await queue.write({ repeat: 'off' })
  expect([server.queue.current_id, server.queue.position_s]).toEqual([idOf('b'), 12])
})

// In the second row neither step does anything: the music is still playing, and the player itself
// has to notice that the clock has jumped.
test.each<[what: string, before: () => unknown, act: () => unknown]>([
  ['paused long ago goes on', () => engine.pause(), () => engine.resume()],
  ['playing when the device fell asleep goes on', () => {}, () => {}],
])('music that was %s where another device has come to', async (_, before, act) => {
  const server = await playAlbum(['a', 'b'])
  before()
  await queue.write({ repeat: 'off' })
  sleep()
  overtake(server)
  await act()
  await vi.waitFor(() => expect([playing(), musicState.playing, musicState.buffering]).toEqual(['b', true, false]))
  // It begins at 12 and has been playing since, so the exact place is not known.
  expect(musicState.position).toBeGreaterThanOrEqual(12)
})

test('music that was paused long ago just plays on if nobody has gone on elsewhere', async () => {
  const server = await playAlbum(['a', 'b'])
  engine.pause()
  await queue.write({ repeat: 'off' })
  sleep()
  await engine.resume()
  // One start in all: the session from before the pause goes on, and no second one is opened.
  expect([playing(), musicState.playing, server.calls('a/start').length]).toEqual(['a', true, 1])
})

test('music that stands still shows where another device has come to, without asking to play it', async () => {
  const server = await playAlbum(['a', 'b'])
  engine.pause()
  await queue.write({ repeat: 'off' })
  // Remembered as a count, because earlier starts include what was loaded ahead; the check below
  // is that none is added.
  const asked = server.calls('/start').length
  watch.changed(overtake(server))
  await vi.waitFor(() => expect([playing(), musicState.position, musicState.bar]).toEqual(['b', 12, true]))
  expect([musicState.playing, server.calls('/start').length]).toEqual([false, asked])

  sleep()
  // Nobody tells the page about this second change, so `resume` has to ask the server to arrive at
  // 20 rather than 12.
  server.queue.position_s = 20
  await engine.resume()
  const told = () => server.calls('PATCH /music/queue').at(-1)?.body
  await vi.waitFor(() =>
    expect(told()).toEqual({ current_id: idOf('b'), position_s: expect.closeTo(20, 0), playing: true }),
  )
})

test('a page that goes says where its music was paused when the queue has not heard of it', async () => {
  let lost = false
  const server = await playAlbum(['a'], {
    before() {
      if (lost) throw new Error('no answer')
    },
  })
  // From here every call fails, so the server keeps an older place than 12. Unlike in the tests
  // above, no other device has gone on and no hour has passed, so the page may still write its own
  // place when it goes.
  lost = true
  engine.seek(12)
  engine.pause()
  await queue.write({ repeat: 'off' })
  lost = false
  dispatchEvent(new PageTransitionEvent('pagehide'))
  await vi.waitFor(() => expect(server.queue.position_s).toBeCloseTo(12, 0))
})

test('quick changes are made one after another, each for the version that the one before left', async () => {
  const server = await playAlbum(['a', 'b', 'c', 'd', 'e'])
  // Looked up before anything changes, because `idOf` no longer finds a track once it is removed.
  const [c, e, b] = ['c', 'e', 'b'].map(idOf) as [string, string, string]
  // None waits for the one before. Removing c and e leaves 'abd', moving b one place down makes
  // 'adb', and the addition ends it with f.
  await Promise.all([
    engine.remove(c),
    engine.remove(e),
    engine.move(b, 2),
    engine.addToEnd({ type: 'track', id: 'f' }),
  ])
  expect([order(), musicState.conflict]).toEqual(['adbf', false])
  // Each change took its version from the answer before it, so the queue never had to be read
  // again.
  expect(server.calls('GET /music/queue')).toHaveLength(0)
})

test('a track that is sent down twice at once goes down two places', async () => {
  await playAlbum(['a', 'b', 'c', 'd'])
  // Taken as fixed places, both moves would mean index 1 and end at 'bacd'. Each counts as one
  // step down instead, so the second goes from 1 to 2.
  await Promise.all([engine.move(idOf('a'), 1), engine.move(idOf('a'), 1)])
  expect(order()).toBe('bcad')
})

test('positions that wait for a slow server go as one, and none passes a change', async () => {
  let slow: Promise<void> | undefined
  // The hook reads `slow` at each call, so nothing is delayed until the promise is put there.
  const server = await playAlbum(['a', 'b', 'c'], { before: () => slow })
  engine.pause()
  await queue.write({ repeat: 'off' })
  const answer = deferred()
  slow = answer.promise
  const { length } = server.calls('/music/queue')
  const write = (position_s: number) => queue.write({ position_s })
  void write(1)
  // The first write must be on its way before the others are made, or it could be merged with
  // them.
  await vi.waitFor(() => expect(server.calls('/music/queue')).toHaveLength(length + 1))
  // While 1 is under way, 2 and 3 are replaced by 4. The removal stands between 4 and 5, so 5 may
  // neither replace 4 nor overtake the removal.
  const all = Promise.all([write(2), write(3), write(4), engine.remove(idOf('c')), write(5)])
  answer.resolve()
  await all
  const sent = server.calls('/music/queue').slice(length)
  expect(sent.map(({ call, body }) => (call.startsWith('PATCH') ? body : 'remove'))).toEqual([
    { position_s: 1 },
    { position_s: 4 },
    'remove',
    { position_s: 5 },
  ])
})

test('a move is given up when another device changed the order, and an addition is made all the same', async () => {
  let meddle = () => {}
  const server = await playAlbum(['a', 'b', 'c'], {
    before: ({ call }) => {
      // Positions may be written at any time while music plays, so they must not use up the
      // interference meant for the change under test.
      if (call === 'PATCH /music/queue') return
      // Runs once and is then disarmed, so a second attempt at the same change meets a queue that
      // stands still.
      meddle()
      meddle = () => {}
    },
  })
  // Both sides have to agree on the version first; otherwise the conflict could come from the
  // start of playback.
  await vi.waitFor(() => expect(server.queue.version).toBe(musicState.version))
  const reverse = () => {
    server.queue.entries.reverse()
    server.queue.version++
  }
  meddle = reverse
  await engine.move(idOf('c'), 1)
  // The order is the other device's 'cba', without the move to index 1 having been applied.
  expect([order(), musicState.conflict]).toEqual(['cba', true])
  meddle = reverse
  await engine.addToEnd({ type: 'track', id: 'd' })
  // Reversed once more, the queue is 'abc' again and gets d at its end. The addition that succeeds
  // also clears the conflict left by the move.
  expect([order(), musicState.conflict, playing()]).toEqual(['abcd', false, 'a'])
})

test('adding rejects when nothing was added', async () => {
  const server = await playAlbum(['a'], {
    before: ({ call }) => {
      // Raises the version before every attempt, so that repeating the addition for the newer
      // version is out of date as well.
      if (call === 'POST /music/queue/items') server.queue.version++
    },
  })
  await expect(engine.addNext({ type: 'track', id: 'b' })).rejects.toThrow('changed elsewhere')
  expect([order(), musicState.conflict]).toEqual(['a', true])
})

test('what was added without an answer is added once, however often it was asked for', async () => {
  const server = await playAlbum(['a'], {
    before({ call }) {
      if (call !== 'POST /music/queue/items') return
      const [first] = server.queue.entries
      // The simulated server takes the track the first time only and then breaks off without an
      // answer, just as when a response is lost after the work was done.
      if (first && server.queue.entries.length === 1) {
        server.queue.entries = [first, { id: 'added', item: { ...first.item, id: 'b' } }]
        server.queue.version++
      }
      throw new Error('no answer')
    },
  })
  // Reading through the `ServerQueue` fails, while the direct request that `find` makes is still
  // answered. The addition has to be recognised by comparing entries.
  vi.spyOn(queue, 'read').mockRejectedValue(new Error('no answer'))
  const add = () => engine.addToEnd({ type: 'track', id: 'b' })
  await Promise.all([add(), add()])
  expect(server.queue.entries).toHaveLength(2)
  // Track c never gets into the queue, so `find` has nothing to show and the failure reaches the
  // caller.
  await expect(engine.addToEnd({ type: 'track', id: 'c' })).rejects.toThrow('network')
})

test('what was added without an answer to a queue that is not known yet may be missing there', async () => {
  queueServer(['a', 'b'], {
    before() {
      throw new Error('no answer')
    },
  })
  // Nothing was loaded, so there are no earlier ids to compare with. Track b is in the queue
  // already and must not pass for proof that the addition worked.
  await expect(engine.addToEnd({ type: 'track', id: 'b' })).rejects.toThrow('network')
})

test('music stops under a film that is opened, and closes the film when it is wanted again', async () => {
  // Releases the hold as it closes, so that the music can sound again afterwards.
  const close = vi.fn(() => musicState.hold(false))
  onCloseVideo({ close, leave: async () => () => {} })
  await playAlbum(['a', 'b'])
  // State and engine are both told, the same two steps that `holdMusic` takes.
  musicState.hold(true)
  engine.hold(true)
  expect([musicState.playing, elements().every((element) => element.paused)]).toEqual([false, true])
  await engine.resume()
  expect(close).toHaveBeenCalledOnce()
  expect([musicState.playing, elements().some((element) => !element.paused)]).toEqual([true, true])
})

test('a missing track is skipped, and music that was paused stays so', async () => {
  const missing = (id: string) => (id === 'b' ? refusal(404, 'not_found') : undefined)
  await playAlbum(['a', 'b', 'c'], { start: missing })
  engine.pause()
  engine.next()
  // A known quality means that the plan for c was taken: the skip over b went all the way through,
  // although nothing was to sound.
  await vi.waitFor(() => expect([playing(), musicState.quality?.original]).toEqual(['c', true]))
  expect([musicState.playing, elements().some((element) => !element.paused)]).toEqual([false, false])
})

test('a queue that does not play at all is given up after three tracks', async () => {
  const server = queueServer(['a', 'b', 'c', 'd', 'e'], { start: () => refusal(404, 'not_found') })
  await engine.play(album)
  // Track a and the three after it are each asked for once, which makes four starts. The music
  // stands at d, and e is not tried.
  expect([musicState.error, playing(), server.calls('/start').length]).toEqual(['failed', 'd', 4])
})

test.each([
  ['server_busy_transcode', 'busy'],
  ['updating', 'updating'],
])('%s stops the music without skipping', async (code, error) => {
  // The refusal concerns the server's state, not the track, so the music stays at a and keeps the
  // reason.
  queueServer(['a', 'b'], { start: () => refusal(503, code) })
  await engine.play(album)
  expect([musicState.error, playing(), musicState.playing]).toEqual([error, 'a', false])
  // The bar leads to the reason.
  expect(musicState.bar).toBe(true)
})

test.each([
  ['goes on once it returns, however often Next was pressed meanwhile', 'playing'],
  ['stays silent when it was paused meanwhile', 'paused'],
])('music that lost its network %s', async (_, expected) => {
  let cut = false
  // `Response.error()` stands for a request that got no answer at all, unlike a refusal with a
  // status.
  await playAlbum(['a', 'b', 'c', 'd'], { start: () => (cut ? Response.error() : undefined) })
  cut = true
  dispatchEvent(new Event('offline'))
  for (const track of ['b', 'c', 'd']) {
    engine.next()
    // Waits for each failure before the next press, so every track runs into the lost network and
    // none is skipped on its own.
    await vi.waitFor(() => expect([playing(), musicState.error]).toEqual([track, 'offline']))
  }
  if (expected === 'paused') engine.pause()
  cut = false
  dispatchEvent(new Event('online'))
  await vi.waitFor(() =>
    expect([playing(), musicState.quality !== undefined, musicState.error]).toEqual(['d', true, undefined]),
  )
  expect(musicState.playing ? 'playing' : 'paused').toBe(expected)
})

test.each(['at once', 'later'])(
  'a track that loses its network before it sounds begins when that returns %s',
  async (when) => {
    let cut = true
    const server = queueServer(['a'], {
      start() {
        if (!cut) return
        dispatchEvent(new Event('offline'))
        // The plan arrives, but its file cannot be loaded: the network goes between the two.
        return { url: 'cut-off.mp3' }
      },
    })
    const comeBack = () => {
      cut = false
      dispatchEvent(new Event('online'))
    }
    // The search for a copy happens while the failure is being dealt with. Returning from here
    // puts the recovery into the middle of that, before the player has settled into waiting for
    // it.
    vi.spyOn(offline, 'findCopy').mockImplementation(() => {
      if (when === 'at once') comeBack()
      return undefined
    })
    await engine.play(album)
    if (when === 'later') {
      await vi.waitFor(() => expect(musicState.error).toBe('offline'))
      // In the other case the player has come to rest completely before the network returns.
      await vi.waitFor(() => expect(elements().every((element) => element.paused)).toBe(true))
      comeBack()
    }
    await vi.waitFor(() => expect(server.calls('a/start')).toHaveLength(2))
    await vi.waitFor(() => expect([musicState.playing, musicState.buffering]).toEqual([true, false]))
  },
)

test('a start that the network has cut off is made again when that returns before it fails', async () => {
  const failure = deferred()
  const server = queueServer(['a', 'b'], {
    // The first start is held and then breaks off; later ones get the usual answer.
    start: () => (server.calls('/start').length === 1 ? failure.promise.then(() => Response.error()) : undefined),
  })
  dispatchEvent(new Event('offline'))
  const started = engine.play(album)
  await vi.waitFor(() => expect(server.calls('a/start')).toHaveLength(1))
  // The recovery is announced before the failure is known, and no second announcement follows. The
  // player has to see for itself that the network is back.
  dispatchEvent(new Event('online'))
  failure.resolve()
  await started
  await vi.waitFor(() => expect([playing(), musicState.playing, musicState.buffering]).toEqual(['a', true, false]))
})

test('a track that fails only after another was chosen does not take that one away', async () => {
  const failure = deferred()
  const server = queueServer(['a', 'b', 'c'], {
    // Held until b has been chosen. A failure like this moves the queue on when it concerns the
    // current track; coming late, it must not push b on to c.
    start: (track) => (track === 'a' ? failure.promise.then(() => refusal(500, 'internal')) : undefined),
  })
  const started = engine.play(album)
  await vi.waitFor(() => expect(server.calls('a/start')).toHaveLength(1))
  engine.next()
  failure.resolve()
  await started
  await vi.waitFor(() => expect([playing(), musicState.playing, musicState.buffering]).toEqual(['b', true, false]))
})

test('a damaged file is tried three times, and again when somebody asks', async () => {
  // The address loads, but its bytes are no sound, so the failure comes from the audio element and
  // not from the server.
  const url = URL.createObjectURL(new Blob(['noise'], { type: 'audio/wav' }))
  let damaged = true
  const server = queueServer(['a', 'b'], { start: () => (damaged ? { url } : undefined) })
  await engine.play(album)
  await vi.waitFor(() => expect(musicState.error).toBe('failed'))
  // The first start and three further tries make four, and the music then stays at a instead of
  // going on to b.
  expect(server.calls('a/start')).toHaveLength(4)
  damaged = false
  await engine.resume()
  await vi.waitFor(() => expect(musicState.position).toBeGreaterThan(0))
  expect([playing(), musicState.error]).toEqual(['a', undefined])
})

test('a plan that comes too late is closed again', async () => {
  const plan = deferred()
  const server = queueServer(['a', 'b'], {
    start: async (id) => {
      if (id === 'a') await plan.promise
      return undefined
    },
  })
  const first = engine.play(album)
  await vi.waitFor(() => expect(playing()).toBe('a'))
  engine.next()
  // By now b is current, so the session that this plan opens for a has no use and has to be
  // stopped once.
  plan.resolve()
  await first
  await vi.waitFor(() => expect(server.calls('a/stop')).toHaveLength(1))
  expect(playing()).toBe('b')
})

test('a converted stream has its own time: only a place that is not loaded needs another one', async () => {
  const converted = { mode: 'audio_transcode', duration_s: 300 } as const
  const server = await playAlbum(['a'], { start: () => converted })
  expect(musicState.duration).toBe(300)
  // Ten seconds are loaded already, so the element moves within the stream it has. For 200 a new
  // stream is asked for that begins there, and the position goes on counting in the track's own
  // time.
  engine.seek(10)
  expect(server.calls('a/start')).toHaveLength(1)
  engine.seek(200)
  await vi.waitFor(() => expect(server.calls('a/start')[1]?.body).toMatchObject({ start_s: 200 }))
  await vi.waitFor(() => expect([musicState.buffering, Math.floor(musicState.position)]).toEqual([false, 200]))
})

test('a track that keeps waiting for data goes on in a smaller form from where it was', async () => {
  const server = await playAlbum(['a'])
  // Some sound has to have played, or a start from the beginning would look the same as one from
  // where it was.
  await vi.waitFor(() => expect(musicState.position).toBeGreaterThan(0.5))
  const element = elements().find((each) => !each.paused)
  // The event is made up, as the data is there: the engine is to act on being told that playback
  // stalls.
  element?.dispatchEvent(new Event('waiting'))
  expect(musicState.buffering).toBe(true)
  await vi.waitFor(() => expect(server.calls('a/start')).toHaveLength(2))
  const from = musicState.position
  expect(server.calls('a/start')[1]?.body).toMatchObject({
    force_transcode: true,
    bandwidth_bps: 200_000,
    start_s: expect.closeTo(from, 0),
  })
  await vi.waitFor(() => expect([musicState.playing, musicState.buffering]).toEqual([true, false]))
  expect(element?.currentTime).toBeGreaterThan(0.5)
  // The session of the first stream is closed once the smaller one has taken over.
  await vi.waitFor(() => expect(server.calls('a/stop')).toHaveLength(1))
})

test('closing the bar tells the server once everything before it is written', async () => {
  const server = await playAlbum(['a', 'b'])
  const closing = engine.dismiss()
  // Checked before the server has answered: the bar goes at once, and the entry is noted on this
  // device until the server knows.
  expect([musicState.bar, musicDismissed()]).toEqual([false, idOf('a')])
  await closing
  const { call } = server.calls('/music/queue').at(-1) ?? {}
  // The call is the last one to the queue, so no position is written after it, and the note has
  // been removed again.
  expect([call, musicDismissed(), server.queue.resume_here]).toEqual(['DELETE /music/queue/now-playing', null, false])
  expect(playing()).toBe('a')
})

test('music gives way to a queue that another device plays instead, but not to one that only changed', async () => {
  const server = await playAlbum(['a', 'b'])
  // The playing entry is still among those left, so the music goes on.
  server.queue.entries = server.queue.entries.slice(0, 1)
  watch.changed(server.answer().version)
  await vi.waitFor(() => expect(order()).toBe('a'))
  expect(musicState.playing).toBe(true)

  // Here the entry that plays is gone and another is current, so the page stops and no longer
  // counts the playback as its own.
  server.queue.entries = [{ id: 'new', item: { id: 'z', kind: 'track', name: 'Z' } }]
  server.queue.current_id = 'new'
  watch.changed(server.answer().version)
  await vi.waitFor(() => expect(order()).toBe('z'))
  expect([musicState.playing, musicState.engaged, musicState.bar]).toEqual([false, false, false])
})

test('another device’s queue goes on here as it is, or takes the place of the one here', async () => {
  const server = queueServer(['a', 'b', 'c'])
  await watch.load()
  const sent = { sameProfile: true, positionS: 12, paused: true }
  // The ids b and c are just a part of the server's queue, as when a long queue is told in a
  // window. They match it, so nothing is replaced; d and e below do not.
  await engine.continueQueue({ ...sent, itemId: 'c', itemIds: ['b', 'c'] })
  expect([playing(), musicState.position, musicState.bar, musicState.playing]).toEqual(['c', 12, true, false])
  expect(server.calls('PUT /music/queue')).toHaveLength(0)
  await engine.continueQueue({ ...sent, itemId: 'e', itemIds: ['d', 'e'] })
  expect([playing(), order()]).toEqual(['e', 'de'])
})

test.each(['PUT /music/queue', 'POST /playback/d/start'])(
  'music from another device that is called off during %s does not start',
  async (awaited) => {
    const answer = deferred()
    // Resolves to undefined, so that the simulated server answers as usual, only later. It serves
    // both hooks, and the row decides which of the two calls waits.
    const hold = ({ call }: Sent) => (call === awaited ? answer.promise.then(() => undefined) : undefined)
    const server = queueServer(['a'], { before: hold, start: (_id, sent) => hold(sent) })
    const attempt = new AbortController()
    const sent = { itemId: 'd', itemIds: ['d'], sameProfile: false, positionS: 0, paused: false }
    const continued = engine.continueQueue({ ...sent, signal: attempt.signal })
    await vi.waitFor(() => expect(server.calls(awaited)).toHaveLength(1))
    // The signal comes while the call is open, and the call itself then succeeds. What must not
    // happen is that its answer still starts the music.
    attempt.abort()
    answer.resolve()
    await continued
    expect([musicState.playing, musicState.engaged]).toEqual([false, false])
  },
)

test('calling it off leaves alone what somebody has started here since', async () => {
  queueServer(['a', 'b'])
  const attempt = new AbortController()
  const sent = { itemId: 'a', itemIds: ['a', 'b'], sameProfile: true, positionS: 0, paused: false }
  await engine.continueQueue({ ...sent, signal: attempt.signal })
  await engine.jumpTo(idOf('b'))
  // The hand-off is complete and b was chosen after it, so the signal no longer has anything to
  // call off.
  attempt.abort()
  expect([playing(), musicState.playing]).toEqual(['b', true])
})
