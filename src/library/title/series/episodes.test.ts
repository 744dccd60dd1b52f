import { expect, test } from 'vitest'
import { episodeCode, episodeLabel, episodeProgress } from './episodes.ts'

test('an episode is named by its numbers, as far as it has some', () => {
  expect(episodeCode({ season_number: 3, episode_number: 12 })).toBe('3×12')
  expect(episodeCode({})).toBe('0×00')
  expect(episodeLabel('Salt', { season_number: 1, episode_number: 2 })).toBe('Salt, 1×02')
  expect(episodeLabel('Salt', { season_number: 0, episode_number: 2 })).toBe('Salt, 0×02')
  expect(episodeLabel('Salt', { episode_number: 2 })).toBe('Salt')
})

test.each([
  [{ watch: { position_s: 600, duration_s: 1200 }, runtime_s: 60 }, 0.5],
  [{ watch: { position_s: 600 }, runtime_s: 1000 }, 0.6],
  [{ watch: { position_s: 2000 }, runtime_s: 1000 }, 1],
  [{ watch: { position_s: 600 } }, 0],
  [{ watch: { position_s: 600, duration_s: 1200, watched: true } }, 0],
  [{ runtime_s: 1000 }, 0],
])('%j is seen to %d', (episode, share) => {
  expect(episodeProgress(episode)).toBe(share)
})
