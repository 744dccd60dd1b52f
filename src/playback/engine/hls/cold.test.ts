/*
 * Checks how the cold window opens, shrinks and closes, and how waits and transfer times are read.
 */
import { expect, test } from 'vitest'
import { ColdSegments, transferMs, waitedForTranscoder } from './cold.ts'

test('after a change fragments are cold until one did not wait, or the window is used up', () => {
  const cold = new ColdSegments(4)
  // The answer is taken before `received` uses up a part of the window.
  const load = (level: number, sn: number, waited: boolean) => {
    const answer = cold.loading(level, sn)
    cold.received(level, waited)
    return answer
  }
  // The window goes 4, 3, 2, 1, 0, so the fifth fragment is not cold.
  expect([10, 11, 12, 13, 14].map((sn) => load(1, sn, true))).toEqual([true, true, true, true, false])
  // A jump starts again, the next fragment after it does not.
  expect([load(1, 16, false), load(1, 17, true), load(2, 18, true)]).toEqual([true, false, true])
  // Only the fragment that was loaded last can be cold.
  expect([cold.isCold(2, 18), cold.isCold(1, 17)]).toEqual([true, false])
})

// The name must match in full, and parameters after a semicolon do not count.
test.each([
  ['cdn;dur=3, transcode-wait;dur=4000', true],
  ['transcode-wait', true],
  ['transcode-waited;dur=1, x;desc="transcode-wait"', false],
  [null, false],
])('the timing %o tells of a wait: %s', (header, waited) => {
  expect(waitedForTranscoder(header)).toBe(waited)
})

test('a transfer is measured from its first byte', () => {
  expect(transferMs({ start: 5, first: 100, end: 400 })).toBe(300)
  expect([transferMs({ start: 5, first: 0, end: 400 }), transferMs({ start: 5, first: 9, end: 9 })]).toEqual([
    undefined,
    undefined,
  ])
})
