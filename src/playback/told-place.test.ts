import { expect, test } from 'vitest'
import { deferred } from '#core/testing/deferred.ts'
import { ToldPlace } from './told-place.ts'

test('what was told last is what the server has, in whatever order its answers come', async () => {
  const place = new ToldPlace()
  const [first, second] = [deferred(), deferred()]
  const told = [place.tell(first.promise, 100, 'film'), place.tell(second.promise, 900, 'film')]
  second.resolve()
  await told[1]
  first.resolve()
  await told[0]
  expect([place.has(900.5, 'film'), place.has(100, 'film'), place.has(900, 'other')]).toEqual([true, false, false])
})

test.each([
  ['refused', () => Promise.reject(new Error('503'))],
  ['kept for later', () => Promise.resolve(false)],
])('what was %s has yet to be told', async (_, answer) => {
  const place = new ToldPlace()
  place.known(100)
  await place.tell(answer(), 100)
  expect(place.has(100)).toBe(false)
})
