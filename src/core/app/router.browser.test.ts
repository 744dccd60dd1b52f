import { expect, test } from 'vitest'
import { router } from './router.svelte.ts'

test('go changes path, query and match at once', () => {
  router.go('/film/a%20b?t=1')
  expect(router.match).toMatchObject({ route: { id: 'film' }, params: { id: 'a b' } })
  expect(router.query.get('t')).toBe('1')
})
