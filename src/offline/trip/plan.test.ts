/*
 * Checks which titles a trip takes, in which quality and with which warning, and where those
 * titles come from. Most cases start from a trip of 5 hours with ample space and change one or two
 * wishes. Films of 6000 s make the sums easy to follow: three of them cover the 18,000 s exactly.
 */
import { expect, test } from 'vitest'
import type { HomeRow, LibraryItem } from '#library/records.ts'
import { TRIP_GROUPS, type TripCandidate, tripCandidates } from './candidates.ts'
import { planTrip, presetLadder, type TripWishes } from './plan.ts'

/** Of a film of 100 minutes. */
const PHONE_BYTES = 3_120_000_000
/**
 * 6000 s at 203,500 bytes per second.
 */
const SAVER_BYTES = 1_221_000_000

const title = (id: string, more: Partial<TripCandidate> = {}): TripCandidate => ({
  id,
  kind: 'film',
  group: 'movies',
  runtimeS: 6000,
  card: { id, name: id, kind: 'film' },
  ...more,
})
/**
 * The first letter of the id is the series, so A1 and A2 belong together. At 60 s each, episodes
 * hardly use up the time and the limits decide.
 */
const episode = (id: string) => title(id, { kind: 'episode', seriesId: id[0], runtimeS: 60 })
const films = ['a', 'b', 'c', 'd'].map((id) => title(id))

const plan = (wishes: Partial<TripWishes>) =>
  planTrip({
    hours: 5,
    budget: 1e12,
    candidates: films,
    limitOf: () => 3,
    leftOut: new Set(),
    video: { presets: ['data_saver', 'phone', 'tablet'], preferred: 'phone' },
    audio: { presets: ['audio_standard'], preferred: '' },
    ...wishes,
  })

// An arrow marks a title in a smaller quality than the chosen one. When stepping down, `a` takes
// the phone size, `b` fits as data saver, and `c` finds no room, hence the warning about space. In
// the last case A3 is past its limit and is not counted as considered, so the warning is about
// content and not space.
test.each<[string, Partial<TripWishes>, string, string[]]>([
  ['stops when the time is covered', {}, 'a b c', []],
  [
    'leaves out what is there, and takes nothing twice',
    { candidates: [...films, ...films], leftOut: new Set('bc') },
    'a d',
    ['content'],
  ],
  ['steps down to fit', { budget: PHONE_BYTES + SAVER_BYTES }, 'a b↓', ['space']],
  [
    'goes on after a title that is too large',
    { candidates: [title('long', { runtimeS: 1e6 }), title('a')], budget: PHONE_BYTES },
    'a',
    ['space'],
  ],
  ['has nothing for no hours', { hours: 0 }, '', ['empty']],
  ['has nothing for no space', { budget: 0 }, '', ['space']],
  [
    'lets the series take turns up to their limits',
    { candidates: [title('x'), ...['A1', 'A2', 'A3', 'B1'].map(episode), title('y'), episode('B2')], limitOf: () => 2 },
    'x A1 B1 A2 B2 y',
    ['content'],
  ],
])('a plan %s', (_, wishes, picked, warned) => {
  const { picks, warnings } = plan(wishes)
  expect(picks.map(({ candidate, stepped }) => candidate.id + (stepped ? '↓' : '')).join(' ')).toBe(picked)
  expect(warnings).toEqual(warned)
})

// The film counts its remaining 1000 s but is stored whole. The album has no runtime and goes by
// the usual 2700 s, at 20,000 bytes per second.
test('a begun title counts what is left of it, and weighs all of it', () => {
  const candidates = [title('a', { watchS: 1000 }), title('album', { kind: 'album', runtimeS: 0 })]
  expect(plan({ candidates })).toMatchObject({ coveredS: 1000 + 2700, bytes: PHONE_BYTES + 2700 * 20_000 })
})

// `compact_hd` and `phone` have the same bit rate, so the preferred one is moved to the front.
// `original` has no known rate and rules nothing out. `data_saver` lies below all four, which
// would leave no rung, so the whole list is used.
test.each([
  ['compact_hd', ['compact_hd', 'phone', 'av1']],
  ['original', ['tablet', 'phone', 'compact_hd', 'av1']],
  ['data_saver', ['tablet', 'phone', 'compact_hd', 'av1']],
])('the qualities to try for %s', (preferred, ladder) => {
  expect(presetLadder({ presets: ['av1', 'phone', 'tablet', 'compact_hd'], preferred })).toEqual(ladder)
})

// The rows are given in the reverse of the group order, so the result shows that the groups decide
// and not the rows. The series on the watchlist is dropped, and the begun film has 100 - 30 = 70 s
// left.
test('candidates come from the rows of the home screen, group by group', () => {
  const item = (id: string, more: Partial<LibraryItem> = {}): LibraryItem => ({ id, name: id, kind: 'film', ...more })
  const next = item('e2', { kind: 'episode', series_id: 's', series_name: 'Tide', season_number: 1, episode_number: 2 })
  const rows = Object.entries({
    new_music: [{ item: item('album', { kind: 'album' }) }],
    new_films: [{ item: item('new') }],
    watchlist: [{ item: item('series', { kind: 'series' }) }, { item: item('later') }],
    continue: [
      { item: item('begun', { runtime_s: 100 }), resume: { position_s: 30 } },
      { item: next, next: true },
    ],
  }).map(([kind, items]) => ({ id: kind, kind, items }) as HomeRow)
  const all = tripCandidates(rows, TRIP_GROUPS, new Map([['s', [{ ...next, id: 'e3' }]]]))
  expect(all.map(({ id }) => id)).toEqual(['e2', 'e3', 'begun', 'later', 'new', 'album'])
  expect([all[0]?.card.subtitle, all[2]?.watchS]).toEqual(['Tide, S1·E2', 70])
  expect(tripCandidates(rows, ['music'], new Map()).map(({ id }) => id)).toEqual(['album'])
})
