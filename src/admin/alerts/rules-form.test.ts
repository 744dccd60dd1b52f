/*
 * Checks the limits on typed alert rules and their way from server values to texts and back.
 */
import { expect, test } from 'vitest'
import { formToRules, ruleProblem, rulesToForm } from './rules-form.ts'

// '0.6' would round to an allowed 1 but is refused as typed.
test.each([
  ['sustained_minutes', '0.6', 'error.field.too_small'],
  ['sustained_minutes', '1440', undefined],
  ['clear_margin_pct', '50.5', 'error.field.too_large'],
  ['cpu_pct', ' ', 'error.field.required'],
  ['cpu_pct', '80 %', 'error.field.invalid'],
] as const)('%s typed as "%s"', (field, text, key) => {
  expect(ruleProblem(field, text)?.key).toBe(key)
})

test('free space is typed in GiB and sent in bytes, and counts are sent whole', () => {
  const rules = {
    cpu_pct: 80,
    gpu_pct: 12.5,
    sustained_minutes: 10,
    clear_margin_pct: 5,
    free_space_pct: 0,
    failed_jobs: 3,
  }
  const form = rulesToForm({ ...rules, free_space_bytes: 10_737_418_240 }, 'ru')
  expect(form).toMatchObject({ free_space_gb: '10', gpu_pct: '12,5' })
  // 2.5 × 2^30 is 2,684,354,560, and 1.4 minutes become 1.
  expect(formToRules({ ...form, free_space_gb: '2,5', sustained_minutes: '1.4' })).toEqual({
    ...rules,
    sustained_minutes: 1,
    free_space_bytes: 2_684_354_560,
  })
})
