/*
 * Checks the conversions behind the versions view without a server: settings to a form and back, a
 * draft to a rule, and an item to its title.
 */
import { expect, test } from 'vitest'
import { itemTitle, newRule, type RuleDraft } from './model.ts'
import type { VersionRule, VersionsSettings } from './records.ts'
import { formToSettings, settingsToForm } from './settings-form.ts'

const settings: VersionsSettings = {
  enabled: true,
  window: '23:00-05:00',
  parallel: 2,
  allow_software: false,
  presets: ['phone'],
}

test('an automatic budget sends no size, a set one counts in 10^9, and 0 is a size', () => {
  const form = settingsToForm(settings, 2.5e9)
  expect(formToSettings(form)).toStrictEqual(settings)
  // The 2.5e9 bytes from above come back as 3e9, because the form holds whole units of 10^9.
  expect(formToSettings({ ...form, automatic: false }).budget_bytes).toBe(3e9)
  expect(formToSettings({ ...form, automatic: false, gb: null }).budget_bytes).toBe(0)
  // The budget in the settings, even 0, wins over the 5e9 passed beside it, and a window without
  // an end gets 07:00.
  expect(settingsToForm({ ...settings, budget_bytes: 0, window: '02:00' }, 5e9)).toMatchObject({
    automatic: false,
    gb: 0,
    to: '07:00',
  })
})

test('a new rule comes last, and carries a label only where one applies', () => {
  const draft: RuleDraft = { library_id: 'films', pattern: ' */x ', action: 'ignore', label: 'Small' }
  // Out of order and with a gap: the new position is 6, one past the highest, and not 2, the
  // number of rules.
  const rules = [5, 0].map((position) => ({ position }) as VersionRule)
  expect(newRule('r', draft, rules)).toStrictEqual({
    id: 'r',
    library_id: 'films',
    pattern: '*/x',
    action: 'ignore',
    position: 6,
  })
  expect(newRule('r', { ...draft, action: 'versions_of_main' }, [])).toMatchObject({ label: 'Small', position: 0 })
  expect(newRule('r', { ...draft, pattern: '  ' }, [])).toBeUndefined()
})

test('an episode is named with its series, and a film with its year when it has one', () => {
  // The episode has no season, which reads as S0, and a year of 0 counts as none.
  const items = [{ series_name: 'Lane', episode_number: 3, year: 1999 }, { year: 1927 }, { year: 0 }]
  expect(items.map((item) => itemTitle({ name: 'Salt', ...item }))).toEqual([
    'Lane, S0 E3 · Salt',
    'Salt (1927)',
    'Salt',
  ])
})
