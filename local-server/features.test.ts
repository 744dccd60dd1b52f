import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createFeatures } from './features.ts'
import { createHousehold } from './household.ts'

test('every call that the client makes is answered', () => {
  const { handlers } = createFeatures(createHousehold())
  const calls = readdirSync('src', { recursive: true, encoding: 'utf8' })
    .filter((file) => /(?<!\.test)\.(ts|svelte)$/.test(file))
    .flatMap((file) => [
      ...readFileSync(`src/${file}`, 'utf8').matchAll(/\.(GET|POST|PUT|PATCH|DELETE)\(\s*'([^']+)'/g),
    ])
  expect(calls).not.toEqual([])
  const unanswered = calls.filter(([, method = '', path = '']) => !(method.toLowerCase() in (handlers[path] ?? {})))
  expect(unanswered.map(([, method, path]) => `${method} ${path}`)).toEqual([])
})
