/*
 * Pins down how patterns turn into text: plural choice, number style, nested placeholders and
 * punctuation. The last group covers texts that come with the parameters, where a malformed one
 * gives undefined and does not throw.
 */
import { describe, expect, test } from 'vitest'
import { formatMessage, serverText } from './format.ts'

const bytes = {
  en: '{n, plural, one {# byte} other {# bytes}}',
  ru: '{n, plural, one {# байт} few {# байта} many {# байтов} other {# байта}}',
}

// Russian goes by the last digits, with exceptions: 22 is few but 11 is many, and a fraction takes
// other. `#` is written in the style of the locale, hence the commas.
test.each([
  ['ru', 1, '1 байт'],
  ['ru', 22, '22 байта'],
  ['ru', 11, '11 байтов'],
  ['ru', 1.5, '1,5 байта'],
  ['en', 1, '1 byte'],
  ['en', 1234, '1,234 bytes'],
] as const)('%s writes %d as %s', (locale, n, text) => {
  expect(formatMessage(bytes[locale], locale, { n })).toBe(text)
})

// The `=0` branch is empty and must still count as found. For 1, English asks for `one`, which is
// missing here, so `other` is taken.
test('an exact match wins over the category, and a branch may name other values', () => {
  const pattern = 'Busy{named, plural, =0 {} other { for {viewer}}}.'
  expect(formatMessage(pattern, 'en', { named: 0, viewer: 'Ann' })).toBe('Busy.')
  expect(formatMessage(pattern, 'en', { named: 1, viewer: 'Ann' })).toBe('Busy for Ann.')
})

test('a sentence that ends with an abbreviation has one full stop', () => {
  expect(formatMessage('До {date}. Потом {date}.', 'ru', { date: '1 янв. 2027 г.' })).toBe(
    'До 1 янв. 2027 г. Потом 1 янв. 2027 г.',
  )
})

// Values are appended after the pattern has been split, so braces, `#` and `$&` inside them are
// never read as syntax.
test('a value is text, whatever it looks like', () => {
  expect(formatMessage('{name}: {count, plural, other {# of {name}}}', 'en', { name: '{x} # $&', count: 2 })).toBe(
    '{x} # $&: 2 of {x} # $&',
  )
})

describe('the server’s own text', () => {
  test('is taken in the page’s language only, and formatted', () => {
    const params = { message_ru: 'Не больше {limit}', limit: 3 }
    expect(serverText('ru', params)).toBe('Не больше 3')
    expect(serverText('en', params)).toBeUndefined()
  })
  // The blank text and the number are turned down before formatting; the two with unbalanced
  // braces throw inside and are caught.
  test.each(['  ', 'Не больше {limit', 'Лишняя }', 7])(
    'is left aside when it says nothing or is malformed: %j',
    (message_ru) => {
      expect(serverText('ru', { message_ru, limit: 3 })).toBeUndefined()
    },
  )
})
