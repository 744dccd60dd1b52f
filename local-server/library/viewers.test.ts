/*
 * Follows one viewer through a single episode, from first reports to watched. The same state is
 * checked three ways: the stored stretches, whether the episode is begun, and which episode comes
 * next.
 */
import { expect, test } from 'vitest'
import { sampleTitles } from './library.ts'
import type { Entry } from './titles/entries.ts'
import { isBegun, nextEpisode, progress, type Viewer } from './viewers.ts'

const watching = (): Viewer => ({
  seen: new Map(),
  watchlist: new Map(),
  favourites: new Set(),
  downloaded: new Set(),
  private: new Set(),
  searches: [],
})

test('reports grow into stretches per device, and the end counts as watched', () => {
  const series = sampleTitles().library.find(({ item }) => item.id === 'harbour-watch') as Entry
  const episodes = series.children.slice(1).flatMap(({ children }) => children)
  const [first, second] = episodes as [Entry, Entry]
  const viewer = watching()
  // The position doubles as the time, so later reports are also newer. Of 1000 seconds, 950 count
  // as watched.
  const report = (position_s: number, device = 'TV') =>
    progress(viewer, first, { position_s, duration_s: 1000, device, at: position_s, private: false })

  // From 30 to 400 is a jump of 60 seconds or more, so a second stretch begins.
  for (const position of [10, 20, 30, 400, 410]) report(position)
  // Only five seconds on, but another device starts its own stretch.
  report(415, 'Phone')
  expect(viewer.seen.get(first.item.id)?.thread).toEqual([
    { from_s: 10, to_s: 30, device: 'TV' },
    { from_s: 400, to_s: 410, device: 'TV' },
    { from_s: 415, to_s: 415, device: 'Phone' },
  ])
  expect(isBegun(viewer.seen.get(first.item.id))).toBe(true)
  expect(nextEpisode(viewer, episodes)).toBe(first)

  report(960)
  expect(viewer.seen.get(first.item.id)).toMatchObject({ watched: true, position_s: 0 })
  // Nothing is begun any more, so the search goes on after the last watched episode.
  expect(nextEpisode(viewer, episodes)).toBe(second)
})
