/*
 * Checks that request news noted in the shared `libraryNews` does not outlast a change of viewer.
 */
import { expect, test } from 'vitest'
import { watchAs } from '#core/testing/viewer.ts'
import type { LibraryItem } from '../records.ts'
import { libraryNews } from './library-news.svelte.ts'

test('what was heard of requests is for whoever watched then', () => {
  const salt: LibraryItem = { id: 'salt', kind: 'film', name: 'Salt', request: { id: '7', status: 'requested' } }
  watchAs({}, { id: 'anna' })
  libraryNews.hear({ type: 'request.update', data: { id: '7', ref: 'tmdb:film:1', state: 'downloading' } })
  expect(libraryNews.current(salt).request?.status).toBe('downloading')
  watchAs({}, { id: 'mia', kids: true })
  // `toBe` asks for the very same object: with nothing noted for its request, `current` hands the
  // title back uncopied.
  expect(libraryNews.current(salt)).toBe(salt)
})
