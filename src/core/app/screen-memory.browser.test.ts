/*
 * Checks how remembered screens are kept apart and dropped, by profile scope, history entry and
 * age.
 */
import { expect, test } from 'vitest'
import { router } from './router.svelte.ts'
import { bumpScope } from './scope.ts'
import { recallScreen, rememberScreen } from './screen-memory.ts'

test('keeps the twelve screens stored last, for the current profile only', () => {
  for (let i = 1; i <= 12; i++) rememberScreen(`screen ${i}`, i, 0)
  // Storing it again makes it the newest, so the thirteenth screen pushes out 'screen 2' instead.
  rememberScreen('screen 1', 'again', 40)
  rememberScreen('screen 13', 13, 0)
  expect(recallScreen('screen 1')).toEqual({ snapshot: 'again', scrollY: 40, requestRevision: 0 })
  expect(recallScreen('screen 2')).toBeUndefined()
  expect(recallScreen('screen 3')).toBeDefined()
  bumpScope()
  expect(recallScreen('screen 13')).toBeUndefined()
})

test('each entry of the history has its own, also of the same address', async () => {
  for (const place of [100, 200]) {
    router.go('/library/films')
    // A pushed entry gets a new name, so the second visit finds nothing from the first.
    expect(recallScreen('films')).toBeUndefined()
    rememberScreen('films', undefined, place)
  }
  history.back()
  // The entry changes only once `popstate` arrives, hence the polling.
  await expect.poll(() => recallScreen('films')?.scrollY).toBe(100)
  history.forward()
  await expect.poll(() => recallScreen('films')?.scrollY).toBe(200)
})
