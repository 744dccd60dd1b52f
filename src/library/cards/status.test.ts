/*
 * Checks that progress is held at 1 (600 of 400 seconds), that a watched mark wins over it, and
 * that a duration of 0 or no watch data leaves a film merely available.
 */
import { expect, test } from 'vitest'
import { libraryCardStatus } from './status.ts'

test.each([
  [
    { position_s: 600, duration_s: 400 },
    { kind: 'progress', fraction: 1 },
  ],
  [
    { position_s: 100, duration_s: 400 },
    { kind: 'progress', fraction: 0.25 },
  ],
  [
    { position_s: 100, duration_s: 400, watched: true },
    { kind: 'watched', badge: { kind: 'check' }, episode: false },
  ],
  [{ position_s: 100, duration_s: 0 }, { kind: 'available' }],
  [undefined, { kind: 'available' }],
])('a film watched to %j shows %j', (watch, status) => {
  expect(libraryCardStatus({ id: 'f', kind: 'film', name: 'F', watch })).toEqual(status)
})
