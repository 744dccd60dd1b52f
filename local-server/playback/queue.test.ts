/*
 * Drives the music queue through its HTTP calls and looks at the queue that comes back. Each test
 * begins with listener, which fills the queue of Anna's profile with the same album in album
 * order, so what one test leaves there does not reach the next. Covered are versions and messages,
 * shuffling and back, the offer to resume, and the words of songs.
 */
import { beforeAll, expect, test } from 'vitest'
import type { MusicQueue } from '#playback/music/records.ts'
import { type Ask, openHousehold } from '../testing.ts'

let house: Awaited<ReturnType<typeof openHousehold>>
beforeAll(async () => {
  house = await openHousehold()
})

const album = { type: 'album', id: 'the-planets' }

async function listener(): Promise<Ask> {
  const ask = await house.anna()
  const { body } = await ask('GET', '/profiles')
  await ask('POST', `/profiles/${body.items[0].id}/select`, {})
  await ask('PUT', '/music/queue', { source: album, shuffle: false })
  return ask
}
const names = ({ entries }: MusicQueue) => entries.map(({ item }) => item.name)
/**
 * Gives -1 when nothing in the list is current.
 */
const current = ({ entries, current_id }: MusicQueue) => entries.findIndex(({ id }) => id === current_id)

test('a change for another version changes nothing, and every change is heard by the pages of the profile', async () => {
  const ask = await listener()
  const account = house.household.accountByEmail('anna@orvan.test')
  const me = house.household.sessions.of(account?.id ?? '').find(({ profile }) => profile?.name === 'Anna')
  const heard: unknown[] = []
  // Joins the hub directly in place of a page's socket, and keeps every message it is sent.
  if (me) house.household.hub.join(me, { send: (text) => heard.push(JSON.parse(text)), close() {} })

  const queue: MusicQueue = (await ask('GET', '/music/queue')).body
  const [first] = queue.entries
  const remove = (version: number) =>
    ask('DELETE', `/music/queue/items/${first?.id}`, undefined, { 'If-Match': `${version}` })
  // A version that is out of date is refused with 412, and the comparison after it shows that the
  // refusal came before any change.
  expect((await remove(queue.version - 1)).status).toBe(412)
  expect((await ask('GET', '/music/queue')).body).toEqual(queue)

  const after = (await remove(queue.version)).body as MusicQueue
  expect(after.version).toBe(queue.version + 1)
  expect(names(after)).toEqual(names(queue).slice(1))
  // What played is gone, so the next one does.
  expect(current(after)).toBe(0)
  expect(heard).toContainEqual({ type: 'queue.changed', data: { version: after.version } })
})

test('shuffling keeps what plays, and the order comes back with everything that was added', async () => {
  const ask = await listener()
  const queue: MusicQueue = (await ask('GET', '/music/queue')).body
  // With the third entry playing, the first three must stay in place and the rest may move.
  await ask('PATCH', '/music/queue', { current_id: queue.entries[2]?.id })
  const shuffled = (await ask('PATCH', '/music/queue', { shuffle: true })).body as MusicQueue
  expect(names(shuffled).slice(0, 3)).toEqual(names(queue).slice(0, 3))
  // Sorted, both lists must be equal: shuffling neither loses nor doubles an entry.
  expect(names(shuffled).toSorted()).toEqual(names(queue).toSorted())

  const track = { type: 'track', id: queue.entries[0]?.item.id }
  // This track is in the queue already and comes in a second time, directly after the current
  // entry at place 2.
  const added = (await ask('POST', '/music/queue/items', { source: track, where: 'next' })).body as MusicQueue
  expect(names(added)[3]).toBe(names(queue)[0])
  const ordered = (await ask('PATCH', '/music/queue', { shuffle: false })).body as MusicQueue
  // The added track keeps its place after the current one in the restored order too, and is not
  // moved to the end.
  expect(names(ordered)).toEqual(names(queue).toSpliced(3, 0, names(queue)[0] ?? ''))

  // A shuffled start still begins with the track that was picked.
  const started = await ask('PUT', '/music/queue', { source: album, shuffle: true, start_item_id: track.id })
  expect([current(started.body), names(started.body)[0]]).toEqual([0, names(queue)[0]])
})

test('the offer to go on stands while music plays and falls with the bar, and foreign entries are refused', async () => {
  const ask = await listener()
  const offered = async () => (await ask('GET', '/music/queue')).body.resume_here
  expect(await offered()).toBe(false)
  // Playing is what raises the offer; filling the queue alone did not.
  await ask('PATCH', '/music/queue', { position_s: 42, playing: true })
  expect(await offered()).toBe(true)
  expect((await ask('PATCH', '/music/queue', { current_id: 'local-1-x', position_s: 1 })).status).toBe(409)
  // Closing the bar withdraws the offer but keeps the entries and the position.
  const { body } = await ask('DELETE', '/music/queue/now-playing')
  expect(body).toMatchObject({ resume_here: false, position_s: 42 })
  expect(body.entries.length).toBeGreaterThan(0)
})

test('songs have words, in time or plain, and instrumental ones have none', async () => {
  const ask = await listener()
  const { body: albums } = await ask('GET', '/libraries/music/items?limit=60&view=albums')
  const kinds = new Set<string>()
  for (const { id } of albums.items) {
    const { body: tracks } = await ask('GET', `/items/${id}/children`)
    // Some were only requested.
    if (!tracks.items) continue
    const [track] = tracks.items
    const { status, body } = await ask('GET', `/music/tracks/${track.id}/lyrics`)
    // A missing text is a 404 and counts as a kind of its own; the last check wants all three
    // kinds somewhere in the library.
    kinds.add(status === 404 ? 'none' : body.synced ? 'synced' : 'plain')
    if (!body.synced) continue
    const starts: number[] = body.lines.map(({ start_s }: { start_s: number }) => start_s)
    // Players look up the current line by time, so the lines must be in order and begin before the
    // track ends.
    expect(starts).toEqual(starts.toSorted((a, b) => a - b))
    expect(starts.at(-1)).toBeLessThan(track.runtime_s)
  }
  expect([...kinds].sort()).toEqual(['none', 'plain', 'synced'])
})
