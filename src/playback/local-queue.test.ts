/*
 * Checks how downloaded records become albums and a queue, and that shuffling can be undone.
 * Records are named by their item id, so an order can be compared as one string. The random source
 * is fixed at 0, which makes each shuffle predictable.
 */
import { expect, test } from 'vitest'
import { albumTracks } from '#offline/albums.ts'
import type { DownloadRecord } from '#offline/records.ts'
import { downloadRecord } from '#offline/testing.ts'
import { downloadedAlbums, localEntry, restoreOrder, shuffleAfter } from './local-queue.ts'

/**
 * The title equals the id unless `more` says otherwise.
 */
const record = (itemId: string, more: Partial<DownloadRecord> = {}): DownloadRecord =>
  downloadRecord({ key: itemId, itemId, title: itemId, kind: 'track', ...more })
const album = { id: 'x', name: 'X' }
const ids = (records: DownloadRecord[]) => records.map(({ itemId }) => itemId).join(' ')

test('tracks stand in the order of their discs and numbers, those without a number last', () => {
  const track = (itemId: string, discNumber?: number, trackNumber?: number) =>
    record(itemId, { album, discNumber, trackNumber })
  // Track 2 comes before 10, so numbers are not compared as text. `1/?b` has no disc at all and
  // still stands before disc 2.
  const tracks = [track('2/1', 2, 1), track('1/?b'), track('1/10', 1, 10), track('1/?a', 1), track('1/2', 1, 2)]
  // Neither an unfinished download nor a film belongs among the tracks of the album.
  const others = [record('late', { album, state: 'downloading' }), record('film', { album, kind: 'film' })]
  expect(ids(albumTracks([...tracks, ...others], 'x'))).toBe('1/2 1/10 1/?a 1/?b 2/1')
})

test('albums take what they need from whichever track has it', () => {
  const poster = { data: new ArrayBuffer(5), type: 'image/png' }
  const tracks = [
    record('b', { album, trackNumber: 2, subtitle: 'Ada', poster }),
    record('a', { album, trackNumber: 1 }),
    record('alone'),
    record('c', { album: { id: 'y', name: 'Early' } }),
  ]
  const albums = downloadedAlbums(tracks)
  // The artist comes from `b` although `a` stands first, and `alone`, which has no album, appears
  // nowhere.
  expect(albums.map(({ name, artist, tracks }) => [name, artist, ids(tracks)])).toEqual([
    ['Early', '', 'c'],
    ['X', 'Ada', 'a b'],
  ])
  expect(albums[1]?.poster).toBe(poster)
})

test('shuffling leaves what has played, and can be undone', () => {
  const entries = ['a', 'b', 'c', 'd', 'e'].map((id, i) => localEntry(record(id), i))
  const names = (list: typeof entries) => list.map(({ item }) => item.id).join('')
  const order = entries.map(({ id }) => id)
  const mixed = shuffleAfter(entries, 'local-1-b', () => 0)
  // `a` and `b` have played. With 0 each card swaps with the first: `cde` becomes `edc`, then
  // `dec`.
  expect(names(mixed)).toBe('abdec')
  // A current entry that is not in the list counts as nothing played, so all five are shuffled.
  expect(names(shuffleAfter(entries, 'gone', () => 0))).toBe('bcdea')
  const added = localEntry(record('new'), 5)
  // The added entry was put first but is unknown to the order, so it ends up last.
  expect(names(restoreOrder([added, ...mixed], order))).toBe('abcdenew')
})
