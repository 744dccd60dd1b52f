/*
 * Checks the helpers that prepare and read what devices tell one another: the part cut from a long
 * queue, the position reckoned for another device, and the readers that turn unknown input into
 * usable values or undefined.
 */
import { expect, test } from 'vitest'
import type { NowPlayingInfo } from '#core/hub/messages.ts'
import { estimatedPosition, MAX_QUEUE, queueWindow, readCommand, readHandoff } from './messages.ts'

const film: NowPlayingInfo = {
  item_id: 'film',
  media: 'video',
  state: 'playing',
  position_s: 100,
  duration_s: 105,
  volume: 1,
  muted: false,
}

// For 2000 tracks with 1000 playing, the start is min(1000 - 250, 2000 - 500) = 750, which puts
// the track at 250. With 501 tracks the start can be 1 at most, so 500 and 300 both begin there.
test.each([
  [MAX_QUEUE, 499, 0, 499],
  [MAX_QUEUE + 1, 0, 0, 0],
  [MAX_QUEUE + 1, 500, 1, 499],
  [MAX_QUEUE + 1, 300, 1, 299],
  [2000, 1000, 750, 250],
])('of %i tracks with %i playing, the stretch from %i is told', (length, index, from, place) => {
  const { part, index: told } = queueWindow(
    Array.from({ length }, (_, i) => i),
    index,
  )
  expect([part[0], part.length, told]).toEqual([from, MAX_QUEUE, place])
})

test('the place elsewhere is reckoned on while it plays, to the end at most', () => {
  expect(estimatedPosition(film, 1000, 4000)).toBe(103)
  expect(estimatedPosition(film, 1000, 13_000)).toBe(105)
  // Four seconds at half rate add two to the 100.
  expect(estimatedPosition({ ...film, rate: 0.5 }, 1000, 5000)).toBe(102)
  expect(estimatedPosition({ ...film, state: 'buffering' }, 1000, 13_000)).toBe(100)
})

test('nothing that a device sends reaches a player unread', () => {
  expect(readCommand({ action: 'volume', volume: 7, muted: 'yes' })).toMatchObject({ volume: 1, muted: undefined })
  expect(readCommand({ action: 'seek', position_s: '12' })?.position_s).toBeUndefined()
  expect([readCommand({ action: 'explode' }), readCommand(null)]).toEqual([undefined, undefined])
  expect(readHandoff({ item_id: 'a', media: 'video', position_s: -3 })?.position_s).toBe(0)
  expect([readHandoff({ item_id: 7, media: 'video' }), readHandoff({ item_id: 'a' })]).toEqual([undefined, undefined])
})
