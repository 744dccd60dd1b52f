/*
 * Checks the pure functions that merge, move, hide and sort home rows, on small handmade entries.
 * Where nothing should change, `toBe` demands the very same array, not just equal content, since a
 * new one would count as a change.
 */
import { expect, test } from 'vitest'
import { moveRow } from '#core/plain/move-row.ts'
import { cleanupTitlePath } from '../cleanup-path.ts'
import type { HomeEntry, HomeLayoutRow, HomeRow, LeavingSoonEntry } from '../records.ts'
import { toggleHidden } from './layout.ts'
import { byDeleteAt, mergeContinueRow, mergeEntries, mergeFriendsRow } from './rows.ts'

const film = (id: string): HomeEntry => ({ item: { id, kind: 'film', name: id } })
const episode = (id: string, series_id?: string): HomeEntry => ({ item: { id, kind: 'episode', name: id, series_id } })
const ids = (entries: HomeEntry[]) => entries.map(({ item }) => item.id)

test('a further page never repeats a title, and in the continue row no series', () => {
  const shown = [episode('e1', 's'), film('f')]
  // With series compared, e2 shares the key 's' with e1 and is dropped; e3 has no series and goes
  // by its id. Page entries are checked against the shown ones, not against each other, so both e3
  // stay.
  const page = [episode('e2', 's'), film('f'), film('g'), episode('e3'), episode('e3')]
  expect(ids(mergeEntries(shown, page, true))).toEqual(['e1', 'f', 'g', 'e3', 'e3'])
  expect(ids(mergeEntries(shown, page))).toEqual(['e1', 'f', 'e2', 'g', 'e3', 'e3'])
})

test('the refresh takes one row of the fresh answer and nothing else', () => {
  const row = (id: string, ...items: HomeEntry[]): HomeRow => ({ id, kind: id, items })
  const shown = [row('continue', film('a')), row('new_films', film('b'))]
  const fresh = [row('continue', film('x')), row('friends', film('c')), row('new_films')]
  expect(mergeContinueRow(shown, fresh)).toEqual([fresh[0], shown[1]])
  const merged = mergeFriendsRow(shown, fresh)
  // No friends row was shown yet. In the fresh answer it follows 'continue', so it goes in behind
  // the shown 'continue'.
  expect(merged).toEqual([shown[0], fresh[1], shown[1]])
  // Nothing is drawn again while friends watch on.
  expect(mergeFriendsRow(merged, structuredClone(fresh))).toBe(merged)
  expect(mergeFriendsRow(merged, [row('friends', film('d'))])).toEqual([shown[0], row('friends', film('d')), shown[1]])
  // A fresh answer without the row takes it off the screen.
  expect(mergeFriendsRow(merged, [])).toEqual(shown)
  expect(mergeFriendsRow(shown, [])).toBe(shown)
  // The row before it, 'gone', is not on screen, so the search gives -1 and the friends row goes
  // to the front.
  expect(mergeFriendsRow(shown, [row('gone'), row('friends')])[0]?.id).toBe('friends')
})

test('rows move by one step and no further than the ends', () => {
  const rows = ['a', 'b', 'c']
  expect(moveRow(rows, 0, 1)).toEqual(['b', 'a', 'c'])
  expect(moveRow(rows, 2, -1)).toEqual(['a', 'c', 'b'])
  expect(moveRow(rows, 0, -1)).toBe(rows)
  expect(moveRow(rows, 2, 1)).toBe(rows)

  const layout: HomeLayoutRow[] = [
    { id: 'a', kind: 'a', hidden: false },
    { id: 'b', kind: 'b', hidden: false },
  ]
  expect(toggleHidden(layout, 1).map(({ hidden }) => hidden)).toEqual([false, true])
})

test('titles that leave soon come in their order and open on their page', () => {
  const entry = (item_id: string, kind: LeavingSoonEntry['kind'], delete_at: string) => ({
    item_id,
    kind,
    delete_at,
    title: '',
  })
  const entries = [
    entry('late', 'movie', '2026-03-12'),
    entry('a/b', 'movie', '2026-03-03'),
    entry('s', 'series', '2026-03-03'),
  ]
  // Two titles share a date and keep the order they came in, as the sort is stable. The slash in
  // an id must be escaped, or it would split the path.
  expect(byDeleteAt(entries).map(cleanupTitlePath)).toEqual(['/film/a%2Fb', '/series/s', '/film/late'])
  // The sort works on a copy; the list passed in still begins with 'late'.
  expect(entries[0]?.item_id).toBe('late')
  // The word comes from the server, and every object inherits this one.
  expect(cleanupTitlePath({ kind: 'toString' as 'movie', item_id: 'x' })).toBeUndefined()
})
