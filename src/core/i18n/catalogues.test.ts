/*
 * Holds the catalogue files to each other and to the sources that use them. The namespaces are the
 * entries of the catalogue folder, listed once on load, and each holds a file per locale. One test
 * formats both languages of a namespace, the next looks for keys shared between namespaces, and
 * the last searches the sources for keys that are not in English.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { formatMessage } from './format.ts'

const SOURCES = join(import.meta.dirname, '../..')
const FOLDER = join(SOURCES, 'catalogues')
const namespaces = readdirSync(FOLDER)

const read = (namespace: string, locale: string): Record<string, string> =>
  JSON.parse(readFileSync(join(FOLDER, namespace, `${locale}.json`), 'utf8'))

/**
 * Takes a word after `{` that ends at `,` or `}`, so "{n, plural, other {# of {name}}}" gives `n`
 * and `name`. The lower-case filter drops a branch made of one capitalised word, which looks the
 * same.
 */
const placeholders = (text: string) =>
  new Set(text.match(/(?<=\{)\w+(?=[,}])/g)?.filter((name) => /^[a-z_0-9]+$/.test(name)))

test.each(namespaces)('%s says the same in both languages', (namespace) => {
  const en = read(namespace, 'en')
  const ru = read(namespace, 'ru')
  // Arrays are compared in order, so both files must list their keys in the same sequence.
  expect(Object.keys(ru)).toEqual(Object.keys(en))
  for (const [key, text] of Object.entries(en)) {
    const other = ru[key] as string
    // Throws for a text that cannot be formatted.
    for (const [locale, pattern] of [
      ['en', text],
      ['ru', other],
    ] as const) {
      // In Russian these reach every plural category: 0 and 5 are many, 1 is one, 2 is few, 1.5 is
      // other.
      for (const value of [0, 1, 2, 5, 1.5]) {
        const params = Object.fromEntries([...placeholders(pattern)].map((name) => [name, value]))
        expect(formatMessage(pattern, locale, params), key).not.toMatch(/[{}]/)
      }
    }
  }
})

test('no key is defined twice', () => {
  const owners = new Map<string, string>()
  for (const namespace of namespaces) {
    for (const key of Object.keys(read(namespace, 'en'))) {
      // Loaded namespaces are merged into one flat object, where a second owner's text would
      // replace the first.
      expect(owners.get(key), key).toBeUndefined()
      owners.set(key, namespace)
    }
  }
})

// Only keys written as a single-quoted literal in the call are found; one that is computed or
// passed in a variable goes unnoticed.
test('every text a screen names exists', () => {
  const known = new Set(namespaces.flatMap((namespace) => Object.keys(read(namespace, 'en'))))
  const missing = readdirSync(SOURCES, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.(svelte|ts)$/.test(file) && !file.includes('.test.'))
    .flatMap((file) =>
      [...readFileSync(join(SOURCES, file), 'utf8').matchAll(/\b(?:translate|translateServer|i18n\.t)\(\s*'([^']+)'/g)]
        .filter(([, key]) => !known.has(key as string))
        .map(([, key]) => `${file}: ${key}`),
    )
  expect(missing).toEqual([])
})
