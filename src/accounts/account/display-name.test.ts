/*
 * Pins the limits of a display name and the colours computed from account ids, so that a changed
 * hash or palette shows.
 */
import { expect, test } from 'vitest'
import { accountColor, checkDisplayName, normalizeDisplayName } from './display-name.ts'

test('a name has 1 to 40 characters, whatever the spaces around them', () => {
  expect(normalizeDisplayName('  Anna \n  Maria ')).toBe('Anna Maria')
  expect([' \t ', 'x'.repeat(41)].map(checkDisplayName)).toEqual(Array(2).fill({ key: 'account.profile.nameBad' }))
  // An owl takes two UTF-16 units, so 40 of them pass by code points though their length is 80.
  expect(['x', ` ${'🦉'.repeat(40)} `].map(checkDisplayName)).toEqual([undefined, undefined])
})

test('an account keeps its colour', () => {
  expect(['abc', 'abc🦉', ''].map((id) => accountColor({ id }))).toEqual(['#ffe58f', '#d79bff', '#6c8cff'])
  expect(accountColor(undefined)).toBe('#6c8cff')
})
