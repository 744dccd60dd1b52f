/*
 * Checks that queuing a trip stops asking for downloads as soon as another profile is chosen, and
 * that the queuing then reports it did not finish.
 */
import { expect, test, vi } from 'vitest'
import { deferred } from '#core/testing/deferred.ts'
import { watchAs } from '#core/testing/viewer.ts'
import { offline } from '../offline.svelte.ts'
import type { TripPlan } from './plan.ts'
import { Trip } from './trip.svelte.ts'

test('what is not packed yet when somebody else comes is not downloaded for them', async () => {
  const answer = deferred()
  const download = vi.spyOn(offline, 'download').mockReturnValueOnce(answer.promise).mockResolvedValue()
  const picks = ['first', 'second'].map((id) => ({ candidate: { card: { id } }, preset: 'phone' }))
  watchAs()
  const trip = new Trip()
  // `plan` prefers what `progress` holds, so the trip has two picks here without reading any
  // sources.
  trip.progress = { plan: { picks } as unknown as TripPlan, done: 0 }
  const packed = trip.queueTrip()
  watchAs({}, { id: 'child', kids: true })
  answer.resolve()
  expect(await packed).toBe(false)
  expect(download).toHaveBeenCalledOnce()
})
