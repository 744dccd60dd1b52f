/*
 * Makes up a list of earlier clean-up actions from films that are not in the library, dated
 * backwards from the given time. Each entry of daysAgo becomes one action, and its place in the
 * list decides what kind it is, who set it off and whether something went wrong.
 */
import type { CleanupAction, CleanupStep } from '#admin/cleanup/records.ts'
import { iso } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { randomOf } from '../../library/random.ts'
import { DAY } from '../../library/titles/entries.ts'
import { totalBytes } from '../files.ts'
import { NO_ANSWER, stepsOf } from './actions.ts'

/**
 * Newest first; the positions matter, as mishaps and the conditions below refer to them.
 */
const daysAgo = [1.2, 3.4, 6.1, 11.3, 17.2, 26.4, 38.1, 52.3, 67.2, 84.1]

/** The newest actions did not all go well. */
const mishaps: Record<number, { state: CleanupAction['state']; at: CleanupStep['step'] }> = {
  1: { state: 'partial', at: 'torrents' },
  3: { state: 'failed', at: 'arr' },
}

/** Three months of history, about titles that the library does not have any more. */
export function pastActions({ elsewhere }: Library, now: number): CleanupAction[] {
  const random = randomOf('cleanup history')
  const films = elsewhere.filter(({ item }) => item.kind === 'film')
  return daysAgo.map((days, i) => {
    const titles = random.some(films, random.whole(1, 4))
    const [action, dry_run, mishap] = [i === 5 ? 'replace' : 'delete', i === 2, mishaps[i]] as const
    // Infinity stands for no failure: each place then lies before it, and all steps come out as
    // done.
    const failedAt = mishap ? stepsOf[action].indexOf(mishap.at) : Number.POSITIVE_INFINITY
    // Steps before the failure are done and those after it never ran. If the second of three
    // fails, the states are done, failed, planned. A dry run has only planned steps.
    const stateAt = (place: number) => (dry_run || place > failedAt ? 'planned' : place < failedAt ? 'done' : 'failed')
    const expected_bytes = totalBytes(titles)
    return {
      id: `past-${i + 1}`,
      action,
      dry_run,
      expected_bytes,
      created_at: iso(now - days * DAY),
      ...(i % 3 === 0 ? { trigger: 'schedule' } : { trigger: 'admin', by: 'Anna' }),
      ...(!dry_run && mishap?.state !== 'failed' && { freed_bytes: expected_bytes }),
      state: mishap?.state ?? 'done',
      items: titles.map(({ item }) => ({ item_id: item.id, title: item.name })),
      steps: titles.flatMap(({ item }) =>
        stepsOf[action].map((step, place) => ({
          item_id: item.id,
          step,
          state: stateAt(place),
          ...(place === failedAt && { detail: NO_ANSWER }),
        })),
      ),
    }
  })
}
