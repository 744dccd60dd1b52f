/*
 * Pins down which actions a title's menu offers and in what order, and how progress and counts
 * turn into begun, watched and a badge. Subjects are built by a small helper and run through the
 * real rules, with two contexts at the extremes of what a profile and device allow. The last test
 * covers the step before that, from a library item to a subject.
 */
import { expect, test } from 'vitest'
import type { MenuSubject } from '#core/shell/menu-subject.ts'
import { type ItemMenuContext, isResumable, itemActions } from './actions.ts'
import { toMenuSubject } from './subject.ts'
import { isWatched, watchedBadge } from './watched.ts'

/**
 * The two ends of the range; kids is false in both, because true takes actions away instead of
 * adding them.
 */
const nothing: ItemMenuContext = { admin: false, kids: false, offline: false, fileDownload: false, request: false }
const everything: ItemMenuContext = { admin: true, kids: false, offline: true, fileDownload: true, request: true }

const subject = (kind: MenuSubject['kind'], more: Partial<MenuSubject> = {}): MenuSubject => ({
  id: 'x',
  kind,
  name: 'X',
  ...more,
})
/**
 * One minute into ten. Only the position counts for isResumable, which never reads the duration.
 */
const begun = { watch: { position_s: 60, duration_s: 600 } }

// Each row holds a name, the subject, the context, whether it stands in “Continue watching”, and
// the expected actions in menu order. Where that fourth value is undefined, itemActions falls back
// to false.
test.each([
  [
    'a begun film, for an administrator',
    subject('film', begun),
    everything,
    undefined,
    'play fromStart download downloadFile watched later favourite list recommend share device private removeContinue optimize delete',
  ],
  [
    'a film, for a child',
    subject('film'),
    { ...nothing, kids: true },
    undefined,
    'play watched later favourite list device',
  ],
  ['the next episode in “Continue watching”', subject('episode'), nothing, true, 'play watched device removeContinue'],
  ['the same episode elsewhere', subject('episode'), nothing, false, 'play watched device'],
  [
    'a watched film that stopped before its end',
    subject('film', { watch: { position_s: 9, watched: true } }),
    nothing,
    undefined,
    'play watched later favourite list recommend share device private',
  ],
  ['a season', subject('season'), everything, undefined, 'downloadFile watched optimize delete'],
  [
    'an album',
    subject('album'),
    everything,
    undefined,
    'play shuffle download downloadFile favourite list recommend share delete',
  ],
  ['a track', subject('track'), everything, undefined, 'play delete'],
  ['an artist', subject('artist'), everything, undefined, ''],
  ['a title to request', subject('film', { catalogue: { ref: 'r' } }), everything, undefined, 'open request'],
  [
    'a requested title',
    subject('series', { catalogue: { ref: 'r', request: { status: 'failed' } } }),
    everything,
    undefined,
    'open',
  ],
  ['an album that may not be requested', subject('album', { catalogue: { ref: 'r' } }), nothing, undefined, ''],
])('the menu of %s', (_, item, context, continuing, actions) => {
  // Joining keeps the order, so moving a row of libraryActions fails here as well as adding or
  // dropping one.
  expect(itemActions(item, context, { continuing }).join(' ')).toBe(actions)
})

test('what counts as begun and as watched', () => {
  // A position of 0 is not a beginning, and a series is never resumable even with a position of
  // 60.
  expect(isResumable(subject('film', { watch: { position_s: 0, duration_s: 9 } }))).toBe(false)
  expect(isResumable(subject('series', begun))).toBe(false)

  const series = (episodesWatched: number | undefined, episodeCount: number | undefined) =>
    subject('series', { episodesWatched, episodeCount })
  // 3 of 10 is a count, while 10 and 11 of 10 are both a check, since the badge asks for at least
  // the total. Nothing watched, no episodes or an unknown total gives no badge.
  expect(
    [series(3, 10), series(10, 10), series(11, 10), series(0, 10), series(0, 0), series(2, undefined)].map(
      watchedBadge,
    ),
  ).toEqual([
    { kind: 'count', watched: 3, total: 10 },
    { kind: 'check' },
    { kind: 'check' },
    undefined,
    undefined,
    undefined,
  ])
  // isWatched wants the counts to be equal, so 11 of 10 is not watched although its badge is a
  // check.
  expect([series(10, 10), series(11, 10), series(0, 0)].map(isWatched)).toEqual([true, false, false])
  expect(isWatched(subject('season', { allWatched: true }))).toBe(true)
})

test('a subject names what it belongs to', () => {
  // Given both ids, a track belongs to its album.
  expect(toMenuSubject({ id: 't', kind: 'track', name: 'T', album_id: 'a', series_id: 's' })).toMatchObject({
    parentId: 'a',
  })
  // Season 0 and a count of 0 are real values and must not get lost as if they were missing.
  expect(toMenuSubject({ id: 's0', kind: 'season', name: 'S', series_id: 's', episode_count: 0 })).toMatchObject({
    parentId: 's',
    seasonNumber: 0,
    childCount: 0,
  })
})
