/*
 * Checks the labels of episodes, the share of one that has been seen, and the choice of the
 * episode to go on with after watching.
 */
import { expect, test } from 'vitest'
import { episodeCode, episodeLabel, episodeProgress, watchedOn } from './episodes.ts'

test('an episode is named by its numbers, as far as it has some', () => {
  expect(episodeCode({ season_number: 3, episode_number: 12 })).toBe('3×12')
  expect(episodeCode({})).toBe('0×00')
  expect(episodeLabel('Salt', { season_number: 1, episode_number: 2 })).toBe('Salt, 1×02')
  // Season 0 is a number like the others; only a missing season leaves the bare name.
  expect(episodeLabel('Salt', { season_number: 0, episode_number: 2 })).toBe('Salt, 0×02')
  expect(episodeLabel('Salt', { episode_number: 2 })).toBe('Salt')
})

// The length reported with the progress goes before the run time: 600 of 1200 gives 0.5, although
// runtime_s is 60. The share stops at 1, and a watched episode counts as 0.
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

test.each([
  ['nothing', ['', '', '', '', ''], undefined],
  ['an episode', ['', 'done', '', '', ''], '1×03'],
  ['an episode, and the next in part', ['done', '60', '', '', ''], '1×02'],
  ['episodes seen long ago', ['done', '60', 'done', '', ''], '1×02', ['done', 'done', 'done', '', '']],
  ['a whole season', ['done', 'done', 'done', '', ''], '2×01', ['done', 'done', '', '', '']],
  ['all but the specials', ['done', 'done', 'done', 'done', ''], undefined, ['done', 'done', 'done', '', '']],
])('who has watched %s goes on with the next one', (_, now, next, before = ['', '', '', '', '']) => {
  // The special stands last, directly after 2×01, so finishing that episode must not lead into it.
  const places = [
    [1, 1],
    [1, 2],
    [1, 3],
    [2, 1],
    [0, 1],
  ] as const
  const list = (states: string[]) =>
    places.map(([season_number, episode_number], i) => ({
      id: `s${season_number}e${episode_number}`,
      kind: 'episode' as const,
      name: '',
      season_number,
      episode_number,
      watch: states[i] === 'done' ? { watched: true } : { position_s: Number(states[i]) },
    }))
  // Only entries that differ between the lists count. With 1×02 alone changed to 60 seconds, it is
  // the answer even though 1×03 is done.
  const found = watchedOn(list(before), list(now))
  expect(found && episodeCode(found)).toBe(next)
})
