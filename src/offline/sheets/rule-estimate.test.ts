/*
 * Checks the estimate that a rule shows, from the seasons of a series down to a count and a size.
 * The fixture runs through ruleEpisodes once, upcomingEpisodes then cuts the list at the next
 * episode, and ruleEstimate multiplies the kept seconds by a rate.
 */
import { expect, test } from 'vitest'
import type { SeasonEpisodes } from '#library/api/seasons.ts'
import { ruleEpisodes, ruleEstimate, upcomingEpisodes } from './rule-estimate.ts'

const season = (season_number: number | undefined, ...runtimes: number[]): SeasonEpisodes => ({
  card: { id: `${season_number}`, kind: 'season', name: '', season_number },
  episodes: runtimes.map((runtime_s, n) => ({ id: `${season_number}x${n + 1}`, kind: 'episode', name: '', runtime_s })),
})
/**
 * Five episodes remain: season 0 is dropped, and the runtime of 0 becomes 2700 s, so that the
 * whole adds up to 3400 s.
 */
const episodes = ruleEpisodes([season(1, 100, 200), season(2, 100, 0), season(0, 999), season(undefined, 300)])
/**
 * 1000 bytes over 100 s make the original weigh 10 bytes per second.
 */
const offer = {
  presets: [{ preset: { id: 'original' }, offered: true, size_bytes: 1000 }],
  default_preset: 'original',
  duration_s: 100,
}

test.each([
  ['season', '1x2', 1, 200],
  ['2', '1x2', 2, 300],
  ['10', '2x2', 2, 3000],
  ['all', '1x1', 5, 3400],
  ['all', '0x1', 0, 0],
  // Nobody has begun the series.
  ['season', undefined, 2, 300],
])('keeping %s from %s on', (keep, next, count, seconds) => {
  const upcoming = upcomingEpisodes(episodes, next)
  expect(ruleEstimate(upcoming, keep, 'original', offer)).toEqual({ count, bytes: seconds * 10 })
  expect(ruleEstimate(upcoming, keep, 'phone', offer)).toEqual({ count, bytes: seconds * 520_000 })
})

test('a series that was watched to its end has no upcoming episodes', () => {
  expect(upcomingEpisodes([{ id: 'e', season: 1, runtimeS: 1, watched: true }], undefined)).toEqual([])
})

test('an original of unknown length has no estimate', () => {
  expect(ruleEstimate(episodes, 'all', 'original', { ...offer, duration_s: 0 })).toBeUndefined()
})
