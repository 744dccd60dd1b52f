/*
 * Runs `RecentSearches` against canned answers to check that its list changes at once while
 * requests queue up behind it, and that a server answer replaces the list only when no newer
 * change is waiting.
 */
import { expect, test, vi } from 'vitest'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { RecentSearches } from './recent.svelte.ts'

const RECENT = 'GET /search/recent'
const entry = (id: string, q: string) => ({ id, q, at: '2026-05-01T00:00:00Z' })

test('a search comes to the front once, and ten are shown until the server has answered', async () => {
  const server = Array.from({ length: 12 }, (_, i) => entry(`s${i}`, `search ${i}`))
  answerApi({ [RECENT]: { items: server }, 'POST /search/recent': undefined })
  const recent = new RecentSearches()
  await recent.load()
  expect(recent.items).toHaveLength(12)
  recent.commit('  ')
  recent.commit('Amélie')
  recent.commit(' AMELIE! ')
  // The two spellings normalize alike, so the later one replaces the earlier; the blank text adds
  // nothing.
  expect(recent.items.map(({ q }) => q).slice(0, 2)).toEqual(['AMELIE!', 'search 0'])
  expect(recent.items).toHaveLength(10)
  // The first commit's read still finds a second change waiting and is not drawn; the last one
  // brings the server's 12 back.
  await vi.waitFor(() => expect(recent.items).toHaveLength(12))
})

test('changes go out one after another, and no older answer undoes a newer one', async () => {
  const added = deferred()
  const sent = answerApi({
    [RECENT]: { items: [entry('s1', 'Salt')] },
    'POST /search/recent': () => added.promise,
    'DELETE /search/recent/s1': undefined,
  })
  const recent = new RecentSearches()
  recent.commit('salt')
  recent.commit('gone')
  const [gone, salt] = recent.items
  // Both entries have local ids. Their server ids are looked up by text once the queued removals
  // run: `salt` matches s1, `gone` matches nothing.
  for (const each of [gone, salt]) if (each) recent.remove(each)
  added.resolve()
  // The server never heard of "gone", so there is nothing to delete there.
  await vi.waitFor(() => expect(sent.at(-1)?.call).toBe('DELETE /search/recent/s1'))
  expect(sent.map(({ call }) => call)).toEqual([
    'POST /search/recent',
    RECENT,
    'POST /search/recent',
    RECENT,
    'DELETE /search/recent/s1',
  ])
  expect(recent.items).toEqual([])
})

test('a refused change stays as the user made it', async () => {
  const sent = answerApi({
    [RECENT]: { items: [entry('s1', 'Salt')] },
    'DELETE /search/recent': refusal(500, 'internal'),
  })
  const recent = new RecentSearches()
  await recent.load()
  recent.clear()
  await vi.waitFor(() => expect(sent).toHaveLength(2))
  expect(recent.items).toEqual([])
})
