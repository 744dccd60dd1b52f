/*
 * Tests how the page's copy of the music queue is loaded, kept up to date and dropped, against a
 * server played by `queueServer`. Most tests use a queue, watch and state of their own, made anew
 * each time; the last one goes through `syncMusicScope` and so works on the state of the page
 * itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { profileState } from '#core/app/profiles.svelte.ts'
import { bumpScope } from '#core/app/scope.ts'
import { musicPresence } from '#core/shell/music-presence.svelte.ts'
import { refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { syncMusicScope } from '../music.ts'
import { musicDismissed, musicState as pageState, setMusicDismissed } from '../music-state.svelte.ts'
import { newQueue, queueServer } from './testing.ts'

const reads = (server: ReturnType<typeof queueServer>) => server.calls('GET /music/queue').length
const chooseProfile = (id: string) =>
  profileState.set({
    items: [{ id, name: id, color: '#fff', kids: false, has_pin: false, selected: true }],
    max: 5,
  })

type Queue = ReturnType<typeof newQueue>
let queue: Queue['queue']
let watch: Queue['watch']
let musicState: Queue['state']

beforeEach(() => {
  ;({ queue, watch, state: musicState } = newQueue())
})

// Profile and local storage belong to the page, so they would carry over into the next test.
afterEach(() => {
  profileState.clear()
  localStorage.clear()
})

test('the first load offers to go on where the music was', async () => {
  const server = queueServer(['a', 'b'])
  Object.assign(server.queue, { position_s: 30, resume_here: true })
  // Both calls share one promise, which is why a single read is counted below.
  await Promise.all([watch.load(), watch.load()])
  expect([musicState.current?.item.id, musicState.position, musicState.bar, musicPresence.on]).toEqual([
    'a',
    30,
    true,
    true,
  ])
  expect([reads(server), localStorage.getItem('orvan.music')]).toEqual([1, '1'])
})

test.each([
  ['tells the server', true, undefined, null],
  ['tries again another time', true, refusal(500, 'internal'), 'e1'],
  ['forgets it when nothing is offered', false, undefined, null],
])('music that was closed stays closed: the page %s', async (_name, resume_here, answer, kept) => {
  // With a refusal given, the call that reports the closed bar fails, and the dismissed id has to
  // stay for another try.
  const server = queueServer(['a'], {
    before: ({ call }) => {
      if (answer && call.endsWith('now-playing')) throw answer
    },
  })
  server.queue.resume_here = resume_here
  setMusicDismissed('e1')
  await watch.load()
  // The queue counts as loaded in all three cases, only without its bar.
  expect([musicState.bar, musicState.loaded, musicDismissed()]).toEqual([false, true, kept])
})

test('notices are followed until the queue is as new as they say', async () => {
  const server = queueServer(['a', 'b'])
  // Nobody has asked for the queue yet, so this reads nothing; the load after it makes the one
  // read.
  watch.refresh()
  await watch.load()
  expect(reads(server)).toBe(1)
  // The version is already known here, so this notice costs no read.
  watch.changed(server.queue.version)
  server.queue.entries = server.queue.entries.slice(1)
  watch.changed(server.answer().version)
  await vi.waitFor(() => expect(musicState.entries).toHaveLength(1))
  expect(reads(server)).toBe(2)
  // The server does not keep its word.
  watch.changed(99)
  // The answer is no newer than what the page has, so the watch gives up after one read instead of
  // asking on for 99.
  await vi.waitFor(() => expect(reads(server)).toBe(3))
})

test('a change that waits in line is not made in the music of the next profile', async () => {
  const server = queueServer(['a', 'b'])
  chooseProfile('ada')
  await watch.load()
  const before = deferred()
  // Holds the line until `before` resolves, so the shuffle behind it is still waiting when the
  // profile changes.
  const first = queue.change({ send: () => before.promise.then(() => server.queue), take: () => {} })
  const shuffled = queue.write({ shuffle: true })
  chooseProfile('ben')
  before.resolve()
  // Either change may be rejected by the switch; what counts is that no PATCH was sent.
  await Promise.allSettled([first, shuffled])
  expect(server.calls('PATCH /music/queue')).toEqual([])
})

test('another profile has other music until the first one is back; the same one under a new name does not', async () => {
  const server = queueServer(['a'])
  chooseProfile('ada')
  syncMusicScope(true)
  await vi.waitFor(() => expect(pageState.loaded).toBe(true))
  // Same profile, new scope: the entries stay on show while the queue is read a second time.
  bumpScope()
  syncMusicScope(false)
  expect(pageState.entries).toHaveLength(1)
  await vi.waitFor(() => expect(reads(server)).toBe(2))
  chooseProfile('ben')
  syncMusicScope(false)
  expect([pageState.entries.length, pageState.loaded, musicPresence.on]).toEqual([0, false, false])

  // Back on a screen without music.
  server.queue.resume_here = true
  chooseProfile('ada')
  // Passing false does not ask for music, yet the queue is read again because this profile had its
  // music here before.
  syncMusicScope(false)
  await vi.waitFor(() => expect(pageState.bar).toBe(true))
})
