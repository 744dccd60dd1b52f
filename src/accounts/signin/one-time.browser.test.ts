/*
 * Plays a link that works once against `OneTimeUse.run`, with the request or the answer of the
 * first try lost, and checks how `run` ends and that the link is spent afterwards.
 */
import { expect, test } from 'vitest'
import { ApiError, networkError } from '#core/api/errors.ts'
import { OneTimeUse } from './one-time.ts'

const usedUp = new ApiError({
  status: 422,
  code: 'validation_failed',
  messageKey: '',
  fields: [{ field: '/token', code: 'invalid' }],
})

test.each([
  { what: 'was used before', works: false, loses: undefined, done: false },
  { what: 'was used by a try that lost its answer', works: true, loses: 'the answer', done: true },
  { what: 'was not reached by a try', works: true, loses: 'the request', done: true },
])('a link that works once and $what tells whether it has done its work', async ({ works, loses, done }) => {
  let isGood = works
  let lost = loses
  const use = async () => {
    const now = lost
    lost = undefined
    if (now === 'the request') throw networkError()
    if (!isGood) throw usedUp
    isGood = false
    // The link is spent before its answer goes missing, so the second try meets `usedUp`, which
    // `run` has to count as success.
    if (now) throw networkError()
  }
  const ended = await new OneTimeUse().run(use).then(
    () => true,
    () => false,
  )
  expect([ended, isGood]).toEqual([done, false])
})
