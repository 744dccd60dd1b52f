/*
 * Checks the order, numbering, total runtime and shuffling of tracks, with lists that leave out
 * disc and track numbers.
 */
import { expect, test } from 'vitest'
import type { LibraryItem } from '../records.ts'
import { hasSeveralDiscs, shuffleTracks, sortTracks, totalRuntime, trackNumberLabel } from './tracks.ts'

const track = (id: string, disc_number?: number, track_number?: number): LibraryItem => ({
  id,
  kind: 'track',
  name: id,
  disc_number,
  track_number,
  runtime_s: 60,
})

test.each([
  [
    [track('a', 1, 2), track('b', 1, 1), track('c', 2, 1), track('d', 2), track('e', undefined, 3)],
    'b1.1 a1.2 e3 d2. c2.1',
  ],
  [[track('a', undefined, 2), track('b'), track('c'), track('d', 1, 1)], 'b c d1 a2'],
])('tracks are in the order of the album and numbered by disc where there are several', (given, expected) => {
  // 'e' has no disc, so it sorts as disc 1 by its number 3, yet its label stays "3" without a
  // disc.
  const tracks = sortTracks(given)
  const several = hasSeveralDiscs(tracks)
  expect(tracks.map((each) => each.id + trackNumberLabel(each, several)).join(' ')).toBe(expected)
  // A track without a runtime adds 0, so the sum stays at 60 for each given track.
  expect(totalRuntime([...tracks, { ...track('x'), runtime_s: undefined }])).toBe(60 * given.length)
})

test('a shuffle keeps every track and never the order', () => {
  const list = [1, 2, 3, 4]
  // With 0.999 each j equals i, so nothing is swapped and the unchanged list is rotated by one.
  expect(shuffleTracks(list, () => 0.999)).toEqual([2, 3, 4, 1])
  // Two items have one other order, so whatever Math.random gives, the result must be the swapped
  // pair.
  for (let i = 0; i < 20; i++) expect(shuffleTracks([1, 2])).toEqual([2, 1])
  expect(shuffleTracks([1])).toEqual([1])
  expect(shuffleTracks(list, () => 0).sort()).toEqual(list)
})
