/*
 * Drives the search page in a browser, and `LiveSearch` once directly, against canned API answers.
 * Typed text goes into the address and, after a pause, to the server; the tests follow that path
 * in both directions and check which requests went out as well as which names are drawn. `open`
 * mounts the page with a chip and a recent search already answered. Deferred answers hold a
 * request open, so that a test can look at the page in between or let an old answer arrive late.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { PagedList } from '#core/lists/paged-list.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import type { LibraryItem, SearchHit } from '../records.ts'
import { LiveSearch } from './live.svelte.ts'
import Search from './Search.svelte'

await i18n.ready()
await i18n.ensure('search', 'browse', 'discover')

/**
 * Must match the request text exactly: parameters in this order and a space as `%20`, unlike the
 * `+` in the page's own address. `path('a', 'c')` gives `GET /search?q=a&limit=40&cursor=c`.
 */
const path = (q: string, cursor = '') => `GET /search?q=${q}&limit=40${cursor && `&cursor=${cursor}`}`
const hit = (name: string, more: Partial<LibraryItem> = {}): SearchHit => ({
  type: 'film',
  source: 'library',
  item: { id: name, kind: 'film', name, ...more },
})
/**
 * Without `next_cursor` the list ends after this page.
 */
const page = (...items: SearchHit[]) => ({ items, total: items.length })

// The router outlives a test, so a query left in the address would otherwise carry over into the
// next one.
beforeEach(() => router.go('/search', true))

async function open(answers: Parameters<typeof answerApi>[0]) {
  const sent = answerApi({
    'GET /search/chips': { items: [{ kind: 'genre', name: 'Drama' }] },
    'GET /search/recent': { items: [{ id: 'r', q: 'lighthouse', at: '' }] },
    'POST /search/recent': undefined,
    ...answers,
  })
  const screen = await render(Search)
  const searches = () => sent.filter(({ call }) => call.startsWith('GET /search?')).map(({ call }) => call)
  // Reads the drawn hits in page order; a person, drawn as a chip, does not appear here.
  const names = () => [...screen.container.querySelectorAll('[data-testid] .name')].map((each) => each.textContent)
  return { ...screen, sent, searches, names, field: screen.getByRole('searchbox') }
}

test('typing sends what is left when it pauses, and old results stay until the new ones are there', async () => {
  const slow = deferred<object>()
  const screen = await open({ [path('ab')]: page(hit('Abbey')), [path('abc')]: () => slow.promise })
  await screen.field.fill('ab')
  await vi.waitFor(() => expect(screen.names()).toEqual(['Abbey']))
  // The trailing space reaches the address, but trimmed the text is still `ab`, so no second
  // search for it may show up in the calls checked below.
  await userEvent.keyboard(' ')
  expect(router.search).toBe('?q=ab+')
  await screen.field.fill('abc')
  await vi.waitFor(() => expect(screen.searches()).toEqual([path('ab'), path('abc')]))
  expect(screen.names()).toEqual(['Abbey'])
  expect(screen.container.querySelector('[aria-busy=true]')).not.toBeNull()
  slow.resolve(page(hit('Alphabet')))
  await vi.waitFor(() => expect(screen.names()).toEqual(['Alphabet']))
})

test('a search that was given up shows nothing, not even that it ended', async () => {
  const newest = deferred<object>()
  const sent = answerApi({ [path('a')]: page(hit('Atlas')), [path('ab')]: () => newest.promise })
  const load = vi.spyOn(PagedList.prototype, 'load')
  const live = new LiveSearch()
  live.set('a', true)
  live.set('ab', true)
  // Waits for the given-up load itself to end. Only then does an empty `shown` prove that its
  // outcome was ignored, and `loading` that it still belongs to the search for `ab`.
  await load.mock.results[0]?.value
  await vi.waitFor(() => expect(sent.at(-1)?.call).toBe(path('ab')))
  expect([live.shown, live.loading]).toEqual([undefined, true])
  newest.resolve(page(hit('Abbey')))
  await expect.poll(() => live.shown?.q).toBe('ab')
})

test('Enter searches at once, and not again for what is shown', async () => {
  const slow = deferred<object>()
  const asked = deferred()
  const late = () => {
    asked.resolve()
    return slow.promise
  }
  const screen = await open({ [path('a')]: late, [path('ab')]: page(hit('Abbey')) })
  // With the clock stopped the typing never pauses: only Enter can search.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  await userEvent.keyboard('a{Enter}')
  await asked.promise
  vi.useRealTimers()
  expect(screen.searches().at(-1)).toEqual(path('a'))
  await userEvent.keyboard('b{Enter}')
  await vi.waitFor(() => expect(screen.names()).toEqual(['Abbey']))
  const sent = screen.searches().length
  // The answer for `a` comes after `ab` is shown and must not replace it.
  slow.resolve(page(hit('Atlas')))
  await userEvent.keyboard('{Enter}')
  expect(screen.searches()).toHaveLength(sent)
  expect(screen.names()).toEqual(['Abbey'])
  const remembered = () => screen.sent.filter(({ call }) => call.startsWith('POST')).map(({ body }) => body)
  await expect.poll(remembered).toContainEqual({ q: 'ab' })
})

test('results come in groups, and a name searches for itself', async () => {
  const card = { ref: 'tmdb:film:1', kind: 'film', name: 'Salt Flats', score: 7 } as const
  const screen = await open({
    [path('salt')]: page(
      { type: 'person', source: 'library', name: 'Ada Salt', count: 2 },
      hit('Salt'),
      hit('Salt, part 2', { kind: 'episode', series_id: 's' }),
      { type: 'studio', source: 'library', name: 'Salt Pictures' },
      { type: 'film', source: 'discovery', discovery: card },
    ),
    [path('Ada%20Salt')]: page(),
  })
  await screen.field.fill('salt')
  await vi.waitFor(() => expect(screen.names()).toEqual(['Salt', 'Salt, part 2', 'Salt Flats']))
  expect(screen.container.querySelector('[data-id="Salt, part 2"]')?.getAttribute('href')).toBe('/series/s')
  // A type the page does not draw is left out, without disturbing the hits around it.
  expect(screen.container.textContent).not.toContain('Salt Pictures')
  await screen.getByRole('button', { name: 'Ada Salt 2 titles' }).click()
  await expect.element(screen.getByText('Nothing found for “Ada Salt”')).toBeVisible()
  // The pressed chip goes away with the old results, so the focus has to move to the field.
  await expect.element(screen.field).toHaveFocus()
  expect(router.search).toBe('?q=Ada+Salt')
})

test('further pages come by themselves, one that fails only when asked again', async () => {
  // The first page holds just a chip and a cursor, and the next page is asked for without any
  // scrolling.
  const first = { items: [{ type: 'person', source: 'library', name: 'Ada' }], next_cursor: 'c', total: 2 }
  let more: unknown = refusal(500, 'internal')
  const screen = await open({ [path('a')]: first, [path('a', 'c')]: () => more })
  await userEvent.keyboard('a')
  await expect.element(screen.getByText('The next results did not load.')).toBeVisible()
  more = page(hit('Atlas'))
  await screen.getByRole('button', { name: 'Try again' }).click()
  await vi.waitFor(() => expect(screen.names()).toEqual(['Atlas']))
  // The first page, the refused one and its repeat: three calls mean the failure was not retried
  // by itself.
  expect(screen.searches()).toHaveLength(3)
})

test('a search that failed is repeated once the server is back, and whoever is typing goes on', async () => {
  let answer: unknown = refusal(503, 'unavailable')
  const screen = await open({ [path('ab')]: () => answer })
  await screen.field.fill('ab')
  await expect.element(screen.getByText('The search did not work.', { exact: false })).toBeVisible()
  answer = page(hit('Abbey'))
  // Only the events are dispatched; the connection itself does not change. They make the page
  // repeat the failed search.
  dispatchEvent(new Event('offline'))
  dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect(screen.names()).toEqual(['Abbey']))
  await expect.element(screen.field).toHaveFocus()
})

test('the address decides, also on the way back', async () => {
  // Set before mounting, so the page has to search from the address with nothing typed.
  router.go('/search?q=ab', true)
  let answer: unknown = refusal(503, 'unavailable')
  const screen = await open({ [path('ab')]: () => answer })
  await expect.element(screen.getByText('The search did not work.', { exact: false })).toBeVisible()
  answer = page(hit('Abbey'))
  await screen.getByRole('button', { name: 'Try again' }).click()
  await vi.waitFor(() => expect(screen.names()).toEqual(['Abbey']))

  // An address without a query must empty the field and bring back the recent searches and chips.
  router.go('/search')
  await expect.element(screen.getByRole('button', { name: 'Search for lighthouse' })).toBeVisible()
  await expect.element(screen.field).toHaveValue('')
  await screen.getByRole('button', { name: 'Drama' }).click()
  await vi.waitFor(() => expect(screen.searches().at(-1)).toBe(path('Drama')))
})

test('coming back from a title finds the results as they were', async () => {
  const answers = { [path('ab')]: page(hit('Abbey')) }
  const first = await open(answers)
  await first.field.fill('ab')
  await vi.waitFor(() => expect(first.names()).toEqual(['Abbey']))
  router.go('/film/Abbey')
  await first.unmount()

  history.back()
  // `history.back()` returns before the router has followed, so mounting right away could still
  // see the film's address.
  await vi.waitFor(() => expect(router.path).toBe('/search'))
  // This answer never comes, so the name can only stem from results kept before leaving.
  const again = await open({ [path('ab')]: () => deferred().promise })
  await vi.waitFor(() => expect(again.names()).toEqual(['Abbey']))
})

test('removing recent searches by keyboard goes from one to the next, and never loses the focus', async () => {
  const items = ['lighthouse', 'fox'].map((q) => ({ id: q, q, at: '' }))
  const screen = await open({
    'GET /search/recent': { items },
    'DELETE /search/recent/lighthouse': undefined,
    'DELETE /search/recent/fox': undefined,
  })
  const remove = (q: string) => screen.getByRole('button', { name: `Remove ${q} from recent searches` })
  await expect.element(remove('lighthouse')).toBeVisible()
  remove('lighthouse').element().focus()
  await userEvent.keyboard('{Enter}')
  // The pressed button leaves the page with its entry, which would drop the focus to the body; it
  // must land on the next remove button instead.
  await expect.element(remove('fox')).toHaveFocus()
  await userEvent.keyboard('{Shift}{Enter}')
  await expect.element(remove('fox')).not.toBeInTheDocument()
  // With no recent search left, the focus goes on to the chip.
  await expect.poll(() => document.activeElement?.textContent?.trim()).toBe('Drama')
})
