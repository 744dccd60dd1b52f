/*
 * Checks when the level cap rises by one: the first row meets the conditions for climbing, the
 * others each spoil one.
 */
import { expect, test } from 'vitest'
import { playbackPolicy } from '../policy.ts'
import { levelCap } from './tuning.ts'

/**
 * By default policy, 10 seconds just suffices, and 5,000,000 * 0.7 = 3,500,000 covers 3,000,000
 * but not 4,000,000.
 */
const full = { bufferAheadS: 10, sinceSwitchMs: 2500, estimateBps: 5_000_000, nextPeakBps: 3_000_000 }

test.each([
  ['a full buffer and a fast line', 1, {}, 2],
  ['no level yet', -1, {}, -1],
  ['a short buffer', 1, { bufferAheadS: 9.9 }, 1],
  ['a change just before', 1, { sinceSwitchMs: 1500 }, 1],
  ['a next level that needs too much', 1, { nextPeakBps: 4_000_000 }, 1],
  ['the highest level', 1, { nextPeakBps: undefined }, 1],
  ['nothing measured', 1, { estimateBps: undefined }, 1],
])('the limit of quality with %s', (_name, level, conditions, cap) => {
  expect(levelCap(level, { ...full, ...conditions }, playbackPolicy())).toBe(cap)
})
