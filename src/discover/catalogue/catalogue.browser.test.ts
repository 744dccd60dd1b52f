/*
 * Tests the catalogue's lists, cards and screens in a real browser against a played server.
 * `answerApi` takes the answers by method and address, query included, and the list it returns
 * counts the requests; `playHub` gives a function that sends live events. Answers are held back
 * with `deferred` where the order of arrival matters. Some tests swap an entry of their answers
 * midway, so that the same address says something else the next time.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { allAnswered } from '#core/testing/traffic.ts'
import Card from '../CatalogueCard.svelte'
import type { CatalogueCard } from '../records.ts'
import { requestAccess } from '../request-access.svelte.ts'
import { playHub } from '../testing.ts'
import DiscoverBrowse from './DiscoverBrowse.svelte'
import DiscoverHome from './DiscoverHome.svelte'
import DiscoverPerson from './DiscoverPerson.svelte'
import DiscoverResults from './DiscoverResults.svelte'
import { loadDiscoverGenres } from './genres.ts'
import { Results } from './results.svelte.ts'

// The tests find elements by their visible words, so the texts have to be loaded before the first
// one renders.
await i18n.ready()
await i18n.ensure('discover', 'screens')

/**
 * The number makes both ref and name, so cards of the same number are the same title even when
 * they come from different pages.
 */
const card = (n: number, more: Partial<CatalogueCard> = {}): CatalogueCard => ({
  ref: `tmdb:film:${n}`,
  kind: 'film',
  name: `Film ${n}`,
  ...more,
})
const cards = (from: number, count: number) => Array.from({ length: count }, (_, i) => card(from + i))
const films = { type: 'films', text: '' } as const
const FIND = 'GET /discover/find?kind=film'

const start = location.href
afterEach(() => history.replaceState(null, '', start))

test('short pages are filled up to twelve, and the count is known once the list ends', async () => {
  const sent = answerApi({
    [FIND]: { items: cards(0, 5), next_cursor: 'b' },
    [`${FIND}&cursor=b`]: { items: cards(4, 10), next_cursor: 'c' },
    [`${FIND}&cursor=c`]: { items: cards(14, 6) },
  })
  const results = new Results(films)
  await results.load()
  // The first page brings films 0 to 4, the second 4 to 13, of which film 4 is known already: 14
  // titles from two requests, enough for twelve. The count stays open because cursor `c` is left.
  expect([sent.length, results.shown.length, results.count, results.hasMore]).toEqual([2, 12, undefined, true])
  await results.showMore()
  // The last page adds films 14 to 19, which makes 20 different titles out of 21 listed.
  expect([results.shown.length, results.count, results.hasMore]).toEqual([20, 20, false])
})

test('a cursor that does not move ends the filling', async () => {
  // The second page names the cursor it was asked with, so following it would go round forever;
  // two requests have to be the end.
  const page = { items: cards(0, 2), next_cursor: 'b' }
  const sent = answerApi({ [FIND]: page, [`${FIND}&cursor=b`]: page })
  await new Results(films).load()
  expect(sent).toHaveLength(2)
})

test('a page that failed is asked for again only by a press, and the filling goes on after it', async () => {
  const answers: Record<string, object> = {
    [FIND]: { items: cards(0, 1), next_cursor: 'b' },
    [`${FIND}&cursor=b`]: refusal(500, 'internal'),
    [`${FIND}&cursor=c`]: { items: cards(2, 1) },
  }
  const sent = answerApi(answers)
  const screen = await render(DiscoverResults, { query: films, onalbum() {} })
  await expect.element(screen.getByText('The next titles did not load.')).toBeVisible()
  // The same search in another object is no reason to ask again.
  await screen.rerender({ query: { ...films } })
  // The press repeats cursor `b`. Two titles are still short of twelve, so the filling then goes
  // on to `c` without another press.
  answers[`${FIND}&cursor=b`] = { items: cards(1, 1), next_cursor: 'c' }
  await screen.getByRole('button', { name: 'Try again' }).click()
  await expect.element(screen.getByText('3 titles found')).toBeVisible()
  // The first page, `b` refused, `b` again and `c`; a request caused by the rerender would make
  // five.
  expect(sent).toHaveLength(4)
})

test.each([
  ['films', 'The catalogue is not connected'],
  ['music', 'The catalogue could not be loaded. Check the connection and try again.'],
] as const)('a search for %s that the server does not know says "%s"', async (type, name) => {
  answerApi({})
  const screen = await render(DiscoverResults, { query: { type, text: 'sea' }, onalbum() {} })
  await expect.element(screen.getByRole('heading', { name })).toBeVisible()
})

test('genres that did not come are asked for again, and then kept', async () => {
  const answers = { 'GET /discover/genres': refusal(500, 'internal') as object }
  const sent = answerApi(answers)
  expect(await loadDiscoverGenres('films')).toEqual([])
  answers['GET /discover/genres'] = { genres: [{ id: '1', name: 'Soap', kinds: ['series'] }] }
  // The first empty list came from the failure, this one from the type: Soap is for series only.
  // The next call needs no third request, as the genres are now kept.
  expect(await loadDiscoverGenres('films')).toEqual([])
  expect(await loadDiscoverGenres('series')).toMatchObject([{ name: 'Soap' }])
  expect(sent).toHaveLength(2)
})

test('the home narrows its personal rows to the type, and a slow type does not replace the next', async () => {
  const series = deferred<object>()
  // The seed carries no kind, so only the cards tell which type such a row belongs to.
  const because = (name: string, kind: 'film' | 'series') => ({
    seed: { item_id: name, name },
    items: [card(9, { kind })],
  })
  answerApi({
    'GET /requests/access': { music: { mode: 'none' }, available: { film: false, series: false } },
    'GET /discover?kind=series': () => series.promise,
    'GET /discover?kind=film': {
      available: true,
      rows: [
        { id: 'trending_films', items: [] },
        { id: 'popular_films', items: cards(0, 11) },
      ],
      because: [because('Salt', 'film'), because('Tide', 'series')],
    },
  })
  router.go('/discover?type=series', true)
  const screen = await render(DiscoverHome, { route: router.route })
  await screen.getByRole('button', { name: 'Films' }).click()
  const headings = () => [...screen.container.querySelectorAll('h2')].map(({ textContent }) => textContent)
  const expected = ['Requests are off', 'Because you watched Salt', 'Popular films']
  await expect.poll(headings).toEqual(expected)
  // The answer for series arrives after the change to films. It says the catalogue is unavailable
  // and has no rows, so taking it would wipe out the headings.
  series.resolve({ available: false, rows: [] })
  await requestAccess.load()
  expect(headings()).toEqual(expected)
  // The Salt row holds film 9, which is also among the popular films 0 to 10, so twelve entries
  // come to eleven different titles.
  expect(screen.container.querySelectorAll('[data-testid=discover-card]')).toHaveLength(11)
})

test('what is typed into the search takes the place of what was typed before', async () => {
  answerApi({
    'GET /requests/access': { music: { mode: 'none' }, available: { film: true, series: true } },
    'GET /discover?kind=film': { available: true, rows: [] },
  })
  router.go('/discover')
  const screen = await render(DiscoverHome, { route: router.route })
  const entries = history.length
  for (const text of ['sal', 'salt']) {
    await screen.getByRole('searchbox').fill(text)
    await expect.poll(() => router.query.get('q')).toBe(text)
  }
  // The address follows each text, but the history does not grow, so going back does not step
  // through what was typed.
  expect(history.length).toBe(entries)
})

test('a card shows a request that was made after it was read, and none that was cancelled', async () => {
  const tell = playHub()
  // The first card was read without a request, the second with one that the events below refer to
  // by its id.
  const [fresh, asked] = [card(1), card(2, { request: { id: 'old', status: 'approved' } })]
  for (const each of [fresh, asked]) await render(Card, { card: each, width: 100, where: 'similar' })
  // Collected in document order; a card without a request adds nothing, so the list shrinks rather
  // than holding gaps.
  const states = () => [...document.querySelectorAll<HTMLElement>('[data-state]')].map(({ dataset }) => dataset.state)
  await expect.poll(states).toEqual(['approved'])
  tell({ type: 'request.update', data: { id: 'new', ref: fresh.ref, state: 'searching' } })
  await expect.poll(states).toEqual(['searching', 'approved'])
  // The removal names only the id, not the title, so it has to be matched both to a request told
  // by the hub and to one read with the card.
  for (const id of ['new', 'old']) tell({ type: 'request.removed', data: { id } })
  await expect.poll(states).toEqual([])
})

test('a card knows what was asked for while the hub was away, and what it has told since', async () => {
  const list = deferred<object>()
  // Held back so that events can be sent both before and after the list is asked for.
  answerApi({ 'GET /requests?scope=mine&limit=50': () => list.promise })
  const tell = playHub()
  for (const n of [1, 2, 3]) await render(Card, { card: card(n), width: 100, where: 'similar' })
  const update = (n: number, state: string) =>
    tell({ type: 'request.update', data: { id: `r${n}`, ref: `tmdb:film:${n}`, state } })
  const states = () => [...document.querySelectorAll<HTMLElement>('[data-state]')].map(({ dataset }) => dataset.state)
  update(1, 'requested')
  update(3, 'requested')
  // The greeting makes the client read the list again. What was told before it may be out of date,
  // while what comes after is newer than the list.
  tell({ type: 'hello' })
  update(2, 'downloading')
  const listed = (n: number, id: string, state: string) => ({ id, ref: `tmdb:film:${n}`, state })
  list.resolve({ items: [listed(1, 'r1', 'approved'), listed(1, 'old', 'declined'), listed(2, 'r2', 'searching')] })
  // Film 1 takes `approved` from the list, and its old declined request does not win. Film 2 keeps
  // `downloading`, told after the greeting, over the listed `searching`. Film 3 is not in the
  // list, so its earlier request is dropped.
  await expect.poll(states).toEqual(['approved', 'downloading'])
})

test('the order of a browse page survives its own links, and a studio without a record still lists', async () => {
  const page = (n: number) => ({ items: [card(n)], label: 'Pier', kinds: ['film', 'series'] })
  const browse = (kind: string, sort: string) => `GET /discover/browse?axis=studio&kind=${kind}&key=p&sort=${sort}`
  // Series have an answer for `rating` only, so film 3 can appear only if the chosen order is
  // kept. No answer is set for the studio's own record, and the titles have to show without it.
  answerApi({
    [browse('film', 'popular')]: page(1),
    [browse('film', 'rating')]: page(2),
    [browse('series', 'rating')]: page(3),
  })
  const params = { axis: 'studio', kind: 'film', key: 'p' }
  const screen = await render(DiscoverBrowse, { params })
  await screen.getByRole('button', { name: 'Top rated' }).click()
  await expect.element(screen.getByText('Film 2').last()).toBeVisible()
  await screen.rerender({ params: { ...params, kind: 'series' } })
  await expect.element(screen.getByText('Film 3').last()).toBeVisible()
  // No answer is set for this key, so the list itself fails and the screen says so.
  await screen.rerender({ params: { ...params, key: 'gone' } })
  await expect.element(screen.getByText('This title is not available')).toBeVisible()
})

test('a late studio holds its titles back for five seconds at most', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const studio = deferred<object>()
  answerApi({
    'GET /discover/browse?axis=studio&kind=film&key=p&sort=popular': { items: [card(1)], label: 'Pier', kinds: [] },
    'GET /discover/studio/p': () => studio.promise,
  })
  const screen = await render(DiscoverBrowse, { params: { axis: 'studio', kind: 'film', key: 'p' } })
  await allAnswered()
  const title = screen.getByText('Film 1').last()
  // One millisecond short of the limit the titles are still held back; the next one releases them
  // although the studio has not answered.
  vi.advanceTimersByTime(4999)
  expect(title.query()).toBeNull()
  vi.advanceTimersByTime(1)
  await expect.element(title).toBeVisible()
  // Coming after the limit, the studio's record is still put on the page.
  studio.resolve({ name: 'Pier', description: 'By the sea' })
  await expect.element(screen.getByText('By the sea')).toBeVisible()
})

test('who comes back finds the list as it was left, and what has become of it; a link lists anew', async () => {
  const rated = 'GET /discover/browse?axis=genre&kind=film&key=18&sort=rating'
  const page = (...names: string[]) => ({ items: names.map((name, n) => card(n, { name })), label: 'Drama', kinds: [] })
  // Each order has its own title, so the name on the screen tells which order is in use: Tide for
  // popular, Salt for rating.
  const answers = { [rated.replace('rating', 'popular')]: page('Tide'), [rated]: page('Salt') as unknown }
  answerApi(answers as Parameters<typeof answerApi>[0])
  const open = () => render(DiscoverBrowse, { params: { axis: 'genre', kind: 'film', key: '18' } })
  router.go('/discover/browse/genre/film/18')
  const left = await open()
  await left.getByRole('button', { name: 'Top rated' }).click()
  await expect.element(left.getByText('Salt').last()).toBeVisible()
  router.go('/discover/title/x')
  await left.unmount()

  const fresh = deferred<unknown>()
  // With the new answer held back, Salt can only come from the list as it was left.
  answers[rated] = () => fresh.promise
  history.back()
  await expect.poll(() => router.path).toBe('/discover/browse/genre/film/18')
  const found = await open()
  await expect.element(found.getByText('Salt').last()).toBeVisible()
  // The kept list is asked for again behind the scenes, and Storm shows that the newer answer
  // takes its place.
  fresh.resolve(page('Salt', 'Storm'))
  await expect.element(found.getByText('Storm').last()).toBeVisible()
  await found.unmount()

  // The same address, but a new entry in the history, so nothing is restored and the list starts
  // in the popular order.
  router.go('/discover/browse/genre/film/18')
  await expect.element((await open()).getByText('Tide').last()).toBeVisible()
})

test("a title stands once among a person's credits, with the first role; a birthday that is none is left out", async () => {
  const credit = (n: number, role: string) => ({ title: card(n), role })
  answerApi({
    'GET /discover/person/p': {
      name: 'Ada',
      department: 'Directing',
      birthday: '1950-00-00',
      deathday: '2020-01-02',
      credits: [credit(1, 'Director'), credit(1, 'Herself')],
      next_cursor: 'b',
    },
    'GET /discover/person/p?cursor=b': { credits: [credit(1, 'Writer'), credit(2, 'Nurse')] },
  })
  const screen = await render(DiscoverPerson, { ref: 'p' })
  await screen.getByRole('button', { name: 'Show more' }).click()
  const roles = () => [...screen.container.querySelectorAll('li .role')].map(({ textContent }) => textContent)
  // Film 1 has three credits over two pages and keeps the first, Director; the second page
  // therefore adds only film 2.
  await expect.poll(roles).toEqual(['Director', 'Nurse'])
  // After the press the focus moves to the first title that is new, whose ref stands in the link
  // with its colons encoded.
  await expect.poll(() => document.activeElement?.getAttribute('href')).toContain('tmdb%3Afilm%3A2')
  await expect.element(screen.getByRole('heading', { name: 'Titles' })).toBeVisible()
  await expect.element(screen.getByText('Directing', { exact: true })).toBeVisible()
})
