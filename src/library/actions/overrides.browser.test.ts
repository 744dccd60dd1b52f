/*
 * Tests the watched marks that lie over what the lists say until those are read again. The marks
 * live in one map shared by the whole module, so they carry over from step to step, and the steps
 * depend on their order. Marks are set directly or through markWatched with a held-back answer,
 * then read through applyWatchedOverride.
 */
import { flushSync } from 'svelte'
import { expect, test } from 'vitest'
import { setOpenVideo } from '#core/app/video.svelte.ts'
import type { MenuSubject } from '#core/shell/menu-subject.ts'
import { answerApi } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { watchAs } from '#core/testing/viewer.ts'
import { applyWatchedOverride, markWatched, setWatchedOverride } from './overrides.svelte.ts'
import { isWatched, watchedBadge } from './watched.ts'

const film: MenuSubject = { id: 'f', kind: 'film', name: 'F', watch: { position_s: 60, duration_s: 600 } }
const series: MenuSubject = { id: 's', kind: 'series', name: 'S', episodesWatched: 3, episodeCount: 10 }

test('a mark wins over what the lists still say', () => {
  // Without a mark the very same object comes back, not a copy.
  expect(applyWatchedOverride(film)).toBe(film)
  setWatchedOverride('f', true)
  // The mark replaces all of watch, so the position of 60 seconds is gone too.
  expect(applyWatchedOverride(film).watch).toEqual({ watched: true })
  setWatchedOverride('f', false)
  expect(applyWatchedOverride(film).watch).toEqual({ watched: false })

  setWatchedOverride('s', true)
  expect(isWatched(applyWatchedOverride(series))).toBe(true)
  // Watched means episodesWatched equals the total; with no total there is nothing to set, and so
  // no badge.
  expect(watchedBadge(applyWatchedOverride({ ...series, episodeCount: undefined }))).toBeUndefined()
  setWatchedOverride('s', false)
  expect(watchedBadge(applyWatchedOverride(series))).toBeUndefined()
})

test('a mark ends when the title is played again, and with its profile', async () => {
  watchAs({}, { id: 'anna' })
  setWatchedOverride('f', true)
  setWatchedOverride('s', true)
  setOpenVideo('f')
  // The effect that forgets marks of the playing title runs later by itself; this runs it before
  // the next line looks.
  flushSync()
  expect(applyWatchedOverride(film)).toBe(film)
  expect(applyWatchedOverride(series)).not.toBe(series)
  const answer = deferred<object>()
  answerApi({ 'POST /items/f/watched': () => answer.promise })
  // The profile changes while the answer is held back, so the mark for f is never set. The change
  // itself also clears the mark on s.
  const marking = markWatched('f', true, [])
  watchAs({}, { id: 'ben' })
  answer.resolve({})
  await marking
  expect([applyWatchedOverride(series), applyWatchedOverride(film)]).toEqual([series, film])
  setOpenVideo()
})

test('marks of a series and of its episodes never contradict each other', () => {
  const episode: MenuSubject = { id: 'e', kind: 'episode', name: 'E' }
  const watched = (subject: MenuSubject) => isWatched(applyWatchedOverride(subject))
  setWatchedOverride('s', true)
  // Marking a part drops the marks of its wholes, so the series shows its listed 3 of 10 again.
  setWatchedOverride('e', false, ['s', 's1'])
  expect(applyWatchedOverride(series)).toBe(series)

  // The mark on e names s1 among its wholes and is turned to true with it; the mark on s below
  // turns both to false.
  setWatchedOverride('s1', true, ['s'])
  expect(watched(episode)).toBe(true)
  setWatchedOverride('s', false)
  expect([watched(episode), watched({ id: 's1', kind: 'season', name: '1', allWatched: true })]).toEqual([false, false])

  // The playing episode has no mark of its own, yet the marks of its series and season end.
  setOpenVideo('another episode', ['s', 's1'])
  flushSync()
  expect(applyWatchedOverride(series)).toBe(series)
  setOpenVideo()
})
