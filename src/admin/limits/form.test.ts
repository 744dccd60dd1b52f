/*
 * Checks the way from the server's limits to the typed form and back, and the steps of the plus
 * and minus buttons at the ends of a range.
 */
import { expect, test } from 'vitest'
import { GIB } from '../amounts.ts'
import { limitsBody, stepLimit, toLimitsForm } from './form.ts'
import type { LimitsBody } from './records.ts'

test('bytes go round in whole GiB, what is no number is sent as -1, and empty texts stay behind', () => {
  const values = { offline_bytes_per_account: 1.5 * GIB } as LimitsBody['values']
  const form = toLimitsForm({ values, messages: { transcodes: { en: 'Busy.' } } })
  // 1.5 GiB is rounded up to 2, and a limit that the answer lacks shows as 0.
  expect(form.values).toMatchObject({ offline_bytes_per_account: '2', transcode_slots: '0' })

  Object.assign(form.values, { streams_per_account: 'abc', streams_per_server: ' 2.6 ', engine_memory_mb: '' })
  form.messages.transcodes.en = '  '
  form.messages.devices_per_account.ru = ' Хватит {limit '
  const body = limitsBody(form)
  expect(body.values).toMatchObject({
    offline_bytes_per_account: 2 * GIB,
    streams_per_account: -1,
    streams_per_server: 3,
    engine_memory_mb: -1,
  })
  // Blanks alone drop `transcodes` altogether, while a text with an open brace is sent as it is,
  // only trimmed.
  expect(body.messages).toEqual({ devices_per_account: { ru: 'Хватит {limit' } })

  form.values.offline_bytes_per_account = 'lots'
  // -1 must not be multiplied by the unit, or it would no longer be the mark for "no number".
  expect(limitsBody(form).values.offline_bytes_per_account).toBe(-1)
})

// An empty or negative text counts as the minimum before the step: `-7` becomes 0, then 1. From
// 20000 one step down is 19999, which is cut to 10000.
test.each([
  ['offline_preparations', '', -1, '1'],
  ['offline_preparations', '', 1, '2'],
  ['offline_preparations', '64', 1, '64'],
  ['streams_per_server', '20000', -1, '10000'],
  ['streams_per_server', '-7', 1, '1'],
] as const)('%s at "%s" steps by %i to %s', (field, text, delta, stepped) => {
  expect(stepLimit(field, text, delta)).toBe(stepped)
})
