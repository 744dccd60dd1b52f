/*
 * Searches the client's sources for calls written as text and looks up each method and path among
 * the joined handlers.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createFeatures } from './features.ts'
import { createHousehold } from './household.ts'

test('every call that the client makes is answered', () => {
  const { handlers } = createFeatures(createHousehold())
  const calls = readdirSync('src', { recursive: true, encoding: 'utf8' })
    .filter((file) => /(?<!\.test)\.(ts|svelte)$/.test(file))
    .flatMap((file) => [
      // The lite front end names a call as one text.
      ...readFileSync(`src/${file}`, 'utf8').matchAll(/(?:\.|')(GET|POST|PUT|PATCH|DELETE)(?:\(\s*'| )(\/[^']+)'/g),
    ])
  const names = calls.map(([, method, path]) => `${method} ${path}`)
  // Proves that the pattern still finds calls; with no matches the check below would pass on an
  // empty list.
  expect(names).toEqual(expect.arrayContaining(['POST /requests', 'PUT /me/device/capabilities']))
  // Paths are compared as written, placeholders included.
  const unanswered = calls.filter(([, method = '', path = '']) => !(method.toLowerCase() in (handlers[path] ?? {})))
  expect(unanswered.map(([, method, path]) => `${method} ${path}`)).toEqual([])
})
