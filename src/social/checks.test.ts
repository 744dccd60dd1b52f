/*
 * Pins down the limits on list names, notes and recipients at their edges, with the last value
 * that passes beside the first that does not.
 */
import { expect, test } from 'vitest'
import { checkListName, checkNote, toggleRecipient } from './checks.ts'

test('lengths count characters, without the space around them', () => {
  // Each 🎬 is two UTF-16 units, so 80 of them have a `length` of 160 and pass only if characters
  // are counted.
  const names = [' Salt ', '  ', '🎬'.repeat(80), 'a'.repeat(81)]
  expect(names.map((name) => checkListName(name))).toEqual(['Salt', undefined, '🎬'.repeat(80), undefined])
  // A note has two ways to fail: `null` when too long, `undefined` when blank.
  expect([` ${'🎬'.repeat(280)} `, 'a'.repeat(281), '  '].map(checkNote)).toEqual(['🎬'.repeat(280), null, undefined])
})

test('the twenty-first person is not taken, and one who is chosen can go', () => {
  const full = Array.from({ length: 20 }, (_, i) => `p${i}`)
  // At 20 a new person changes nothing, but removal must still work.
  expect(toggleRecipient(full, 'new')).toEqual(full)
  expect(toggleRecipient(full, 'p3')).toHaveLength(19)
  expect(toggleRecipient(['a'], 'b')).toEqual(['a', 'b'])
})
