/*
 * Checks which text key a request gets in the long form and in the short one for cards, and how a
 * progress becomes a percentage.
 */
import { expect, test } from 'vitest'
import type { LiveRequest } from './live-request.ts'
import { requestStatusShort, requestStatusText } from './request-status.ts'

const NOW = Date.parse('2026-05-01T12:00:00Z')

// A known wait shows only in the long text and never hides a failure; an unknown one is ignored. A
// ready time needs a progress beside it and must lie after `NOW`: 14:00 counts, 11:59 does not.
test.each<[LiveRequest, string, string]>([
  [{ state: 'requested', observation: { wait: 'awaiting_approval' } }, 'wait.awaiting_approval', 'state.requested'],
  [{ state: 'failed', observation: { wait: 'awaiting_approval' } }, 'state.failed', 'state.failed'],
  [{ state: 'searching', observation: { wait: 'moon_phase' } }, 'state.searching', 'state.searching'],
  [{ state: 'failed', reason: 'unreleased' }, 'state.wait_expired', 'state.wait_expired'],
  [{ state: 'downloading' }, 'state.downloading', 'state.downloading'],
  [
    { state: 'downloading', progress: 0.426, eta: '2026-05-01T14:00:00Z' },
    'state.downloadingPctEta',
    'state.downloadingPct',
  ],
  [{ state: 'importing', progress: 0.426, eta: '2026-05-01T11:59:00Z' }, 'state.importingPct', 'state.importingPct'],
])('%j reads %s, on a card %s', (live, long, short) => {
  expect(requestStatusText(live, () => 'soon', NOW).key).toBe(`requests.${long}`)
  expect(requestStatusShort(live).key).toBe(`requests.${short}`)
})

test('percentages are whole and stay between 0 and 100', () => {
  const percent = (progress: number) => requestStatusShort({ state: 'importing', progress }).params?.percent
  // 0.426 rounds to 43; 1.2 would be 120 and -0.1 would be -10, so both are clamped.
  expect([0.426, 1.2, -0.1, 0].map(percent)).toEqual([43, 100, 0, 0])
})
