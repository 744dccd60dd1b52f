/*
 * Checks which error texts are translated and where the tone of an allowance changes.
 */
import { expect, test } from 'vitest'
import { jobErrorText, usagePct, usageTone } from './rules.ts'

// The third text only begins like a known reason, so it stays as it came. Blanks alone count as no
// error.
test.each([
  [' Canceled by an Administrator ', { key: 'admin.jobs.reason.cancelled' }],
  ['interrupted: the server stopped at 03:12', { key: 'admin.jobs.reason.interrupted' }],
  ['canceled by an administrator of the engine', 'canceled by an administrator of the engine'],
  ['  ', undefined],
])('the last error "%s"', (text, shown) => {
  expect(jobErrorText(text)).toEqual(shown)
})

test('an allowance worries from 85 % on, and never without a limit', () => {
  const tones = [usagePct(84, 100), usagePct(85, 100), usagePct(100, 100), usagePct(900, 0)].map(usageTone)
  expect(tones).toEqual(['ok', 'warn', 'bad', 'ok'])
})
