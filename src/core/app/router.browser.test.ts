/*
 * Drives the shared router through the browser's own history, so what one test leaves there is
 * still present for the next.
 */
import { expect, test } from 'vitest'
import { router } from './router.svelte.ts'

test('go changes path, query and match at once', () => {
  router.go('/film/a%20b?t=1')
  expect(router.match).toMatchObject({ route: { id: 'film' }, params: { id: 'a b' } })
  expect(router.query.get('t')).toBe('1')
})

// Replacing '/play/a' with '/play/b' leaves '/film/a' as the entry before. The null state then
// lacks `orvanInner`, so back goes straight to the parent, without waiting for the history.
test('back leads to the screen before, or to the parent where the tab began with this one', async () => {
  router.go('/film/a')
  router.go('/play/a')
  router.go('/play/b', true)
  router.back()
  await expect.poll(() => router.path).toBe('/film/a')

  history.replaceState(null, '', router.href('/play/a'))
  dispatchEvent(new PopStateEvent('popstate'))
  router.back()
  expect(router.path).toBe('/home')
})
