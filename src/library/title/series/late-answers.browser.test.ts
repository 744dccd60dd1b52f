import { expect, onTestFinished, test, vi } from 'vitest'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import type { SeasonEpisodes } from '../../api/seasons.ts'
import type { Title } from '../title.svelte.ts'
import { Series } from './series.svelte.ts'

/** A series whose server refuses to mark the first episode, and can hold back one reading of the episodes. */
async function open() {
  const watched = new Set<string>()
  let held: { asked: () => void; until: Promise<void> } | undefined
  answerApi({
    'GET /items/tide': { id: 'tide', kind: 'series' },
    'GET /items/tide/children': { items: [{ id: 's1', kind: 'season', season_number: 1 }] },
    'GET /items/s1/children': async () => {
      // The list is made before the wait, so a held answer tells the state at the time of asking
      // and is out of date once released.
      const items = ['e1', 'e2'].map((id) => ({ id, kind: 'episode', watch: { watched: watched.has(id) } }))
      const hold = held
      // Cleared before waiting, so only one reading is held and the next one passes.
      held = undefined
      hold?.asked()
      await hold?.until
      return { items }
    },
    'POST /items/e1/watched': refusal(500, 'internal'),
    'POST /items/e2/watched': () => void watched.add('e2'),
  })
  const series = new Series({ item: { id: 'tide' }, update: vi.fn() } as unknown as Title)
  await series.load()
  // Looked up anew at each use, because a reading may replace the season object.
  const season = () => series.season as SeasonEpisodes
  return {
    series,
    mark: (index: number) => series.mark(season(), true, season().episodes[index]),
    seen: () => season().episodes.flatMap(({ id, watch }) => (watch?.watched ? id : [])),
    holdReading() {
      const [asked, released] = [deferred(), deferred()]
      held = { asked: asked.resolve, until: released.promise }
      return { asked: asked.promise, release: released.resolve }
    },
  }
}

test.each(['a reload', 'the reading after a refused mark'])('%s does not undo a newer mark', async (older) => {
  const { series, mark, seen, holdReading } = await open()
  const { asked, release } = holdReading()
  const reading = older === 'a reload' ? series.load() : mark(0)
  // The older reading must have taken its list before e2 is marked; otherwise its answer would
  // already contain the mark.
  await asked
  await mark(1)
  release()
  await reading
  expect(seen()).toEqual(['e2'])
})

test.each([
  [0, 'is away', false],
  [5000, 'does not answer', true],
])('a press on "Watch" waits %i ms for what is next when the server %s', async (ms, _, online) => {
  const { series, holdReading } = await open()
  const { asked, release } = holdReading()
  // Six minutes after loading, what is next counts as out of date, and untilFresh has to ask
  // again.
  vi.useFakeTimers({ now: Date.now() + 360_000 })
  onTestFinished(() => void vi.useRealTimers())
  vi.spyOn(connectivity, 'online', 'get').mockReturnValue(online)
  const since = Date.now()
  const waited = Promise.resolve(series.untilFresh()).then(() => Date.now() - since)
  await asked
  await vi.advanceTimersByTimeAsync(5000)
  expect(await waited).toBe(ms)
  release()
})

test('a press on "Watch" asks again what is next when the server refused to say so just before', async () => {
  const { series } = await open()
  expect(series.untilFresh()).toBeUndefined()
  // With no routes left the refresh fails, and after that even a recent answer is not enough.
  answerApi({})
  await series.refresh()
  expect(series.untilFresh()).toBeInstanceOf(Promise)
})
