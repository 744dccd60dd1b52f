/*
 * Runs the request counter against a played hub and prepared answers, and compares what it reports
 * with how often it read. `watch` starts the counter and hands back the means to send messages,
 * along with the growing lists of reads and reports.
 */
import { expect, onTestFinished, test } from 'vitest'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { playHub } from '../testing.ts'
import { watchRequestCount } from './watch-request-count.ts'

/**
 * One approval is always waiting, so each reported number is `active` plus 1.
 */
const counts = (active: number) => ({ visible: true, active, approvals: 1 })

/** Each read takes the next answer. */
function watch(...answers: unknown[]) {
  const tell = playHub()
  const sent = answerApi({ 'GET /requests/count': () => answers.shift() })
  const reported: (number | undefined)[] = []
  onTestFinished(watchRequestCount((count) => reported.push(count)))
  // Every update concerns the same request `a`, so only a change in its state or in who must
  // decide can count as news.
  const update = (more: object) => tell({ type: 'request.update', data: { id: 'a', ref: 'r', ...more } })
  return { tell, update, sent, reported }
}

test('news during a read cause one more read, and mere progress none', async () => {
  const [first, second] = [deferred<object>(), deferred<object>()]
  const { tell, update, sent, reported } = watch(first.promise, second.promise, counts(4))
  update({ state: 'requested', can_decide: true })
  update({ state: 'downloading' })
  tell({ type: 'request.removed', data: { id: 'b' } })
  first.resolve(counts(0))
  // The three messages during the first read add up to a single second read.
  await expect.poll(() => sent.length).toBe(2)
  for (const progress of [0.1, 0.2, 0.3]) update({ state: 'downloading', progress })
  second.resolve(counts(2))
  await expect.poll(() => reported).toEqual([1, 3])
  // Leaving the active states is news again, so a third read follows and reports 4 + 1.
  update({ state: 'available' })
  await expect.poll(() => reported).toEqual([1, 3, 5])
  expect(sent).toHaveLength(3)
})

test.each([
  ['a viewer without requests', { ...counts(3), visible: false }, [undefined, 1]],
  ['a refusal', refusal(403, 'forbidden'), [undefined, 1]],
  ['any other failure', refusal(500, 'internal'), [1]],
])('what is reported for %s', async (_, answer, expected) => {
  const { tell, reported } = watch(answer, ...Array(50).fill(counts(0)))
  await expect
    .poll(() => {
      // A `hello` always counts as news and brings on the next read without waiting for the
      // interval. Several may be sent before the poll succeeds, hence the fifty spare answers and
      // the comparison of only the first reports.
      tell({ type: 'hello' })
      return reported.slice(0, expected.length)
    })
    .toEqual(expected)
})
