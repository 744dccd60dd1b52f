import { afterEach, expect, test, vi } from 'vitest'
import { profileState } from '#core/app/profiles.svelte.ts'
import { bumpScope } from '#core/app/scope.ts'
import { musicPresence } from '#core/shell/music-presence.svelte.ts'
import { refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { syncMusicScope } from '../music.ts'
import { musicDismissed, musicState, setMusicDismissed } from '../music-state.svelte.ts'
import { forgetQueue, loadMusicQueue, queueChanged, refreshMusicQueue, serverQueue } from './queue.ts'
import { queueServer } from './testing.ts'

const reads = (server: ReturnType<typeof queueServer>) => server.calls('GET /music/queue').length
const chooseProfile = (id: string) =>
  profileState.set({
    items: [{ id, name: id, color: '#fff', kids: false, has_pin: false, selected: true }],
    max: 5,
  })

afterEach(() => {
  forgetQueue()
  Object.assign(musicState, { entries: [], currentId: '', version: 0, loaded: false, bar: false })
  profileState.clear()
  localStorage.clear()
})

test('the first load offers to go on where the music was', async () => {
  const server = queueServer(['a', 'b'])
  Object.assign(server.queue, { position_s: 30, resume_here: true })
  await Promise.all([loadMusicQueue(), loadMusicQueue()])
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
  const server = queueServer(['a'], {
    before: ({ call }) => {
      if (answer && call.endsWith('now-playing')) throw answer
    },
  })
  server.queue.resume_here = resume_here
  setMusicDismissed('e1')
  await loadMusicQueue()
  expect([musicState.bar, musicState.loaded, musicDismissed()]).toEqual([false, true, kept])
})

test('notices are followed until the queue is as new as they say', async () => {
  const server = queueServer(['a', 'b'])
  refreshMusicQueue()
  await loadMusicQueue()
  expect(reads(server)).toBe(1)
  queueChanged(server.queue.version)
  server.queue.entries = server.queue.entries.slice(1)
  queueChanged(server.answer().version)
  await vi.waitFor(() => expect(musicState.entries).toHaveLength(1))
  expect(reads(server)).toBe(2)
  // The server does not keep its word.
  queueChanged(99)
  await vi.waitFor(() => expect(reads(server)).toBe(3))
})

test('a change that waits in line is not made in the music of the next profile', async () => {
  const server = queueServer(['a', 'b'])
  chooseProfile('ada')
  await loadMusicQueue()
  const before = deferred()
  const first = serverQueue.change({ send: () => before.promise.then(() => server.queue), take: () => {} })
  const shuffled = serverQueue.write({ shuffle: true })
  chooseProfile('ben')
  before.resolve()
  await Promise.all([first, shuffled])
  expect(server.calls('PATCH /music/queue')).toEqual([])
})

test('another profile has other music; the same one under a new name does not', async () => {
  const server = queueServer(['a'])
  chooseProfile('ada')
  syncMusicScope(true)
  await vi.waitFor(() => expect(musicState.loaded).toBe(true))
  bumpScope()
  syncMusicScope(false)
  expect(musicState.entries).toHaveLength(1)
  await vi.waitFor(() => expect(reads(server)).toBe(2))
  chooseProfile('ben')
  syncMusicScope(false)
  expect([musicState.entries.length, musicState.loaded, musicPresence.on]).toEqual([0, false, false])
})
