/*
 * Feeds `pageAccent` placeholders built from known colours and compares the resulting CSS colours.
 */
import { expect, test } from 'vitest'
import { pageAccent } from './accent.ts'

const DIGITS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz#$%*+,-.:;=?@[]^_{|}~'

/** A BlurHash of one colour. */
function hashOf(red: number, green: number, blue: number) {
  let value = (red << 16) | (green << 8) | blue
  let digits = ''
  // Four base-83 digits hold 47,458,321 values, enough for the 24 bits of a colour.
  for (let i = 0; i < 4; i++) {
    digits = DIGITS[value % 83] + digits
    value = Math.floor(value / 83)
  }
  return `00${digits}`
}

// For 200, 150, 100 the saturation is 48, kept in `acc` but cut to 45 in `wash`.
test.each([
  [[200, 150, 100], 'hsl(30 48% 70%)', 'hsl(30 45% 15%)', 'hsl(30 45% 13%)'],
  [[128, 128, 128], 'hsl(0 38% 70%)', 'hsl(0 38% 15%)', 'hsl(0 0% 13%)'],
  [[255, 255, 255], 'hsl(0 38% 70%)', 'hsl(0 38% 15%)', 'hsl(0 0% 13%)'],
  [[255, 0, 0], 'hsl(0 78% 70%)', 'hsl(0 45% 15%)', 'hsl(0 45% 13%)'],
  [[255, 0, 128], 'hsl(330 78% 70%)', 'hsl(330 45% 15%)', 'hsl(330 45% 13%)'],
])('artwork of %j gives %s on %s or %s', ([red = 0, green = 0, blue = 0], acc, wash, glow) => {
  expect(pageAccent(hashOf(red, green, blue))).toEqual({ acc, wash, glow })
})

test('no colours without a placeholder', () => {
  // The last string has five characters, one short of the required six.
  expect([undefined, '', '00abc'].map(pageAccent)).toEqual([undefined, undefined, undefined])
})
