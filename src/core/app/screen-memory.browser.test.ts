import { expect, test } from 'vitest'
import { bumpScope } from './scope.ts'
import { recallScreen, rememberScreen } from './screen-memory.ts'

test('keeps the twelve screens stored last, for the current profile only', () => {
  for (let i = 1; i <= 12; i++) rememberScreen(`screen ${i}`, i, 0)
  rememberScreen('screen 1', 'again', 40)
  rememberScreen('screen 13', 13, 0)
  expect(recallScreen('screen 1')).toEqual({ snapshot: 'again', scrollY: 40, requestRevision: 0 })
  expect(recallScreen('screen 2')).toBeUndefined()
  expect(recallScreen('screen 3')).toBeDefined()
  bumpScope()
  expect(recallScreen('screen 13')).toBeUndefined()
})
