/*
 * Hovers links of several kinds and watches whether the film screen's loader is called.
 */
import { expect, test, vi } from 'vitest'
import { router } from '../app/router.svelte.ts'
import { features } from './features.ts'
import { warmLink } from './warm-link.ts'

test('the screen behind a link is fetched before the press, and only that', () => {
  // Never settles, so no screen has to be rendered or cleared away.
  const load = vi.fn(() => new Promise<never>(() => {}))
  Object.assign(features, { screens: { film: load, search: () => new Promise(() => {}) } })
  document.body.addEventListener('pointerover', warmLink)
  const reach = (href: string) => {
    const link = document.body.appendChild(document.createElement('a'))
    link.href = href
    link.append(document.createElement('b'))
    // Starts on a child of the link, as a real pointer would, and must go out while the link is
    // still in the page to bubble to the body.
    link.firstElementChild?.dispatchEvent(new PointerEvent('pointerover', { bubbles: true }))
    link.remove()
  }
  for (const href of ['https://example.org/film/1', '/api/v1/film/1', router.href('/search')]) reach(href)
  expect(load).not.toHaveBeenCalled()
  reach(router.href('/film/1?t=5'))
  expect(load).toHaveBeenCalledOnce()
  document.body.removeEventListener('pointerover', warmLink)
})
