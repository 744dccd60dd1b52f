/*
 * Runs the whole library screen in a browser against scripted answers and a replaced hub. A test
 * opens an address through the router, waits for the names of the drawn tiles, then acts by click,
 * history, hub message or remote. `answerApi` returns the list of requests sent, and its length
 * shows whether something was read again or taken from memory. Router, history, hub listeners and
 * the TV layout are shared by all tests, so the order of setup matters: the hub is replaced before
 * the screen's module is loaded, and the scope is renewed before each test.
 */
import { tick } from 'svelte'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page as browser } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { bumpScope } from '#core/app/scope.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import type { HubMessage } from '#core/hub/messages.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { device } from '#core/tv/device.ts'
import * as engine from '#core/tv/engine.ts'
import { useEngine } from '#core/tv/focus.ts'
import type { LibraryItem, LibraryItemsPage } from '../records.ts'

await i18n.ready()
await i18n.ensure('browse', 'discover')

/**
 * Not emptied between tests: what the modules register on loading is registered once and has to
 * last for the whole run.
 */
const listeners = new Set<(message: HubMessage) => void>()
const hearHub = () =>
  vi.spyOn(hub, 'listen').mockImplementation((listener) => {
    listeners.add(listener)
    return () => listeners.delete(listener)
  })
const say = (type: string, data: Record<string, unknown> = {}) => {
  for (const listener of listeners) listener({ type, data })
}

// The screen's module listens from the moment it is loaded.
hearHub()
/**
 * A static import would be evaluated before any statement here, and the module would then listen
 * to the real hub.
 */
const { default: Browse } = await import('./Browse.svelte')
const { setWatchedOverride } = await import('../actions/overrides.svelte.ts')

/**
 * The id is the name unless `more` says otherwise, which lets tests find a tile by `data-id` and
 * its title.
 */
const film = (name: string, more: Partial<LibraryItem> = {}): LibraryItem => ({ id: name, kind: 'film', name, ...more })
const page = (items: LibraryItem[], more: Partial<LibraryItemsPage> = {}): LibraryItemsPage => ({
  items,
  total: items.length,
  ...more,
})
/**
 * As many titles as one request asks for with `limit=60`.
 */
const many = Array.from({ length: 60 }, (_, i) => film(`film ${i}`))
const requested = film('Salt', { id: 'r', catalog_ref: 'tmdb:1', request: { status: 'available' } })

const LIBRARIES = 'GET /libraries'
/**
 * Builds the key under which a listing is answered and later counted; further filters go between
 * the order and the limit.
 */
const items = (library: string, query = '', order = 'sort=name&order=asc') =>
  `GET /libraries/${library}/items?view=titles&${order}${query}&limit=60`
const libraries = {
  items: [
    { id: 'f', name: 'Films', kind: 'movies' },
    { id: 'g', name: '', kind: 'movies' },
    { id: 's', name: 'Series', kind: 'series' },
  ],
}

beforeEach(() => {
  hearHub()
  // A listing remembered under the old scope is not used again, so no test starts with the titles
  // of the one before.
  bumpScope()
})

async function open(path: string) {
  router.go(path)
  const screen = await render(Browse, {
    // As the frame hands it over: it changes with the address.
    get route() {
      return router.route
    },
  })
  // Only tiles that are drawn have a name here. Long listings are therefore checked with
  // `toContain`, not compared as a whole.
  const names = () => [...screen.container.querySelectorAll('[data-grid] .name')].map((name) => name.textContent)
  return { ...screen, names }
}

test('the address says what is listed, and every filter writes itself there', async () => {
  const filtered = deferred<LibraryItemsPage>()
  const sent = answerApi({
    [LIBRARIES]: libraries,
    [items('g', '&filter=4k')]: page([film('a')], { total: 1200, requested_count: 200 }),
    // Held back to allow a look at the screen between the click and the answer.
    [items('g', '&filter=4k&filter=hdr')]: () => filtered.promise,
  })
  const entries = history.length
  const { container, getByRole, names } = await open('/library/films?lib=g&filter=4k')
  await vi.waitFor(() => expect(names()).toEqual(['a']))
  // The available ones are worked out: 1200 in total less 200 requested leaves 1000.
  expect(container.querySelector('[data-total]')?.textContent).toBe('1,200 films · 1,000 available · 200 requested')
  await expect.element(getByRole('button', { name: 'Library: Requested' })).toBeVisible()

  await getByRole('button', { name: 'HDR' }).click()
  // The address joins the filters with an encoded comma, while the request repeats `filter=` for
  // each.
  expect(location.search).toBe('?lib=g&filter=4k%2Chdr')
  // The libraries, the first listing and the one with both filters.
  await vi.waitFor(() => expect(sent).toHaveLength(3))
  // What was there stays until there is something to show instead.
  expect(names()).toEqual(['a'])
  filtered.resolve(page([film('b')]))
  await vi.waitFor(() => expect(names()).toEqual(['b']))
  // Opening the screen may add an entry, but the filter has to replace it, or Back would step
  // through every chip.
  expect(history.length - entries).toBeLessThanOrEqual(1)
})

test('back brings the reader to the same place without asking; a link starts at the top', async () => {
  const sent = answerApi({
    [LIBRARIES]: libraries,
    [items('f')]: page(many),
    [items('s')]: page([film('Series')]),
  })
  const { names } = await open('/library/films')
  await vi.waitFor(() => expect(names()).toContain('film 0'))
  scrollTo(0, 700)
  router.go('/library/series')
  await vi.waitFor(() => expect(names()).toEqual(['Series']))
  expect(scrollY).toBe(0)

  history.back()
  await vi.waitFor(() => expect(scrollY).toBe(700))
  await vi.waitFor(() => expect(names()).toContain('film 30'))
  // Still the libraries, the films and the series: going back asked for nothing.
  expect(sent).toHaveLength(3)

  router.go('/library/films')
  // The same address reached by a link is read afresh, as the fourth request.
  await vi.waitFor(() => expect(sent).toHaveLength(4))
  expect(scrollY).toBe(0)

  // Opened twice, it was left at two places.
  await vi.waitFor(() => expect(names()).toContain('film 0'))
  // Both entries have the same address, so the place must be kept by history entry: 700 for the
  // first, 300 for the second.
  scrollTo(0, 300)
  history.back()
  await vi.waitFor(() => expect(scrollY).toBe(700))
  history.forward()
  await vi.waitFor(() => expect(scrollY).toBe(300))
})

// Covers both orders. If the profile changes first, the listing must not be remembered for the new
// one on leaving; if it changes afterwards, what was remembered must no longer count.
test.each([
  ['after', () => {}, bumpScope],
  ['before', bumpScope, () => {}],
])('another profile, chosen %s the listing was left, never sees it', async (_, before, after) => {
  const sent = answerApi({ [LIBRARIES]: libraries, [items('f')]: page(many), [items('s')]: page([]) })
  const { names } = await open('/library/films')
  await vi.waitFor(() => expect(names()).toContain('film 0'))
  before()
  router.go('/library/series')
  after()
  history.back()
  // The second reading shows that the list in memory was not used.
  await vi.waitFor(() => expect(sent.filter(({ call }) => call === items('f'))).toHaveLength(2))
})

// Turning changes the number of columns, so the same scroll offset would show other titles. The
// place has to be found again by title.
test('who has turned the phone meanwhile comes back to the same titles', async () => {
  // Registered before the first change, so the size is restored even if the test fails midway.
  onTestFinished(() => browser.viewport(1280, 800))
  await browser.viewport(390, 844)
  const films = Array.from({ length: 300 }, (_, i) => film(`film ${i}`))
  answerApi({ [LIBRARIES]: libraries, [items('f')]: page(films), [items('s')]: page([film('Series')]) })
  const { container, names } = await open('/library/films')
  // Rows are also drawn beyond the edges of the screen, so the cards are measured against the
  // viewport.
  const inView = () => {
    const cards = [...container.querySelectorAll('[data-grid] li')].filter((card) => {
      const { top, bottom } = card.getBoundingClientRect()
      return top < innerHeight && bottom > 0
    })
    return cards.map((card) => card.querySelector('.name')?.textContent)
  }
  await vi.waitFor(() => expect(names()).toContain('film 0'))
  scrollTo(0, 12_000)
  await vi.waitFor(() => expect(inView()).toContain('film 64'))
  const [first] = inView()
  router.go('/library/series')
  await vi.waitFor(() => expect(names()).toEqual(['Series']))

  await browser.viewport(844, 390)
  history.back()
  await vi.waitFor(() => expect(inView()).toContain(first))
})

test('a requested title that has arrived takes its place, and the focus stays', async () => {
  // Both are read when a request is answered, so assigning them later changes what the server says
  // next.
  let listed = [film('Embers'), requested]
  let found = [requested]
  const sent = answerApi({
    [LIBRARIES]: libraries,
    [items('f')]: () => page(listed),
    'GET /libraries/f/items?ref=tmdb%3A1&limit=1': () => page(found),
  })
  const { container, names } = await open('/library/films')
  await vi.waitFor(() => expect(names()).toEqual(['Embers', 'Salt']))
  container.querySelector<HTMLElement>('[data-id=Embers]')?.focus()
  say('library.index_changed')
  await vi.waitFor(() => expect(sent).toHaveLength(3))

  // The title found no longer carries a `request`, which is how `Arrivals.look` tells that it has
  // arrived.
  found = [film('Salt')]
  listed = [film('Aria'), film('Embers'), ...found]
  // `waitFor` runs this again until it passes, so the message is repeated for as long as no
  // further request has gone out.
  await vi.waitFor(() => {
    // Not heard while the first question waits for its answer.
    if (sent.length === 3) say('library.index_changed')
    expect(names()).toEqual(['Aria', 'Embers', 'Salt'])
  })
  // Requested tiles are known by `data-ref`, those in the library by `data-id`.
  expect(container.querySelector('[data-ref]')).toBeNull()
  // Aria now stands before Embers, so the focus has to follow the title and not the position.
  expect(document.activeElement).toBe(container.querySelector('[data-id=Embers]'))
})

test('a download moves its own tile and reads nothing; a title that is gone leaves the listing', async () => {
  const coming = film('Salt', { id: 'r', catalog_ref: 'tmdb:1', request: { id: '7', status: 'searching' } })
  let listed = [film('Embers'), film('Gone'), coming]
  const sent = answerApi({ [LIBRARIES]: libraries, [items('f')]: () => page(listed) })
  const { getByText, names } = await open('/library/films')
  await vi.waitFor(() => expect(names()).toEqual(['Embers', 'Gone', 'Salt']))
  // The id matches the request of Salt, so `libraryNews.current` puts the new state into that
  // tile. "downloading" does not count as a new request and causes no reading.
  say('request.update', { id: '7', ref: 'tmdb:1', state: 'downloading', progress: 0.5 })
  await expect.element(getByText(/50/)).toBeVisible()

  listed = [film('Embers'), coming]
  say('library.index_changed')
  await vi.waitFor(() => expect(names()).toEqual(['Embers', 'Salt']))
  // One reading for the index, none for the download.
  expect(sent.filter(({ call }) => call === items('f'))).toHaveLength(2)
})

test('a series is read again once one of its episodes was marked', async () => {
  let episodes_watched = 3
  // A function, so each answer carries the count of that moment: 3 of 10 first, then 4.
  const tide = () => film('Tide', { kind: 'series', episodes_watched, episode_count: 10 })
  answerApi({ [LIBRARIES]: libraries, [items('s')]: () => page([tide()]) })
  const { getByText } = await open('/library/series')
  await expect.element(getByText('3/10')).toBeVisible()
  episodes_watched++
  // The episode is not in the listing itself. Its series is named in the last argument, and that
  // is the tile to bring up to date.
  setWatchedOverride('pilot', true, ['Tide'])
  await expect.element(getByText('4/10')).toBeVisible()
})

test('news of requests come in bursts and cause one refresh', async () => {
  const sent = answerApi({ [LIBRARIES]: libraries, [items('f')]: page([film('a')]) })
  const { names } = await open('/library/films')
  await vi.waitFor(() => expect(names()).toEqual(['a']))
  // At least "hello" and "request.removed" each count as a change of the library, yet they must
  // share one reading.
  for (const type of ['hello', 'request.update', 'request.removed', 'state']) say(type)
  await vi.waitFor(() => expect(sent).toHaveLength(3))
  // Gives a second refresh time to show up; without the wait the count of three could be right
  // only for the moment.
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(sent).toHaveLength(3)
})

// Goes through four states in turn: the libraries fail, a search finds nothing, the listing fails
// once the search is cleared, and music has no library at all.
test('what cannot be listed says why and what to do', async () => {
  let answer: unknown = refusal(500, 'internal')
  answerApi({
    [LIBRARIES]: () => answer,
    [items('f', '&q=zz')]: () => page([]),
    [items('f')]: () => refusal(500, 'internal'),
  })
  const { getByRole, getByText } = await open('/library/films?q=zz')
  await expect.element(getByRole('alert')).toHaveTextContent('The library could not be loaded.')
  answer = libraries
  await getByRole('button', { name: 'Try again' }).click()
  await expect.element(getByText('Nothing matches')).toBeVisible()
  // The filter bar can offer a button of this name too; the last one belongs to the message.
  await getByRole('button', { name: 'Clear filters' }).last().click()
  expect(location.search).toBe('')
  await expect.element(getByRole('alert')).toHaveTextContent('The library could not be loaded.')
  router.go('/library/music')
  await expect.element(getByText('Nothing here yet')).toBeVisible()
})

// The genres come with a listing and a refusal brings none, so the chips of the last good answer
// have to stay.
test('a filter that could not be applied stays in reach, and the next try leads on to the titles', async () => {
  const facets = { genres: ['Drama', 'Western'], years: [] }
  let found: unknown = refusal(500, 'internal')
  answerApi({
    [LIBRARIES]: libraries,
    [items('f')]: page([film('a')], { facets }),
    [items('f', '&genre=Drama')]: () => found,
  })
  const { getByRole } = await open('/library/films')
  await getByRole('button', { name: 'Genres' }).click()
  const drama = getByRole('button', { name: 'Drama' })
  await drama.click()
  await expect.element(getByRole('alert')).toBeVisible()
  // The failure must not take the focus from the chip, or a keyboard user could not undo the
  // choice from there.
  expect(document.activeElement).toBe(drama.element())
  found = page([film('b')], { facets })
  await getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => document.activeElement?.matches('[data-id=b]')).toBe(true)
})

function layOutForTv() {
  useEngine(engine)
  // The wider type makes `tv` writable. The object is shared, so the value is put back when the
  // test ends.
  const layout: { tv: boolean } = device
  layout.tv = true
  onTestFinished(() => {
    layout.tv = false
  })
}

test.each([
  ['begins at the first title', false],
  ['stays where somebody has taken it before the titles came', true],
])('a remote %s', async (_, early) => {
  layOutForTv()
  const titles = deferred<LibraryItemsPage>()
  answerApi({ [LIBRARIES]: libraries, [items('f')]: () => titles.promise })
  const { container, getByRole } = await open('/library/films')
  const sort = getByRole('button', { name: /^Sort/ })
  await expect.element(sort).toBeVisible()
  engine.focus.startScreen()
  engine.focus.focusItem('panel:sort')
  if (early) engine.focus.move('left')
  const start = document.activeElement
  // Makes sure that the move to the left really led away from the sort button, or the early case
  // would prove nothing.
  expect(start === sort.element()).toBe(!early)

  titles.resolve(page(many))
  const first = () => container.querySelector('[data-id="film 0"]')
  await vi.waitFor(() => expect(first()).not.toBeNull())
  // A focus set a few frames late would still be noticed, which matters most where it must not
  // move.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  expect(document.activeElement).toBe(early ? start : first())
})

test.each([
  ['', false],
  [', however late the picture is drawn', true],
])('a remote comes back to the tile that it left while Back is still down%s', async (_, late) => {
  layOutForTv()
  answerApi({ [LIBRARIES]: libraries, [items('f')]: page(many), [items('s')]: page([film('Series')]) })
  const { container, names } = await open('/library/films')
  const tile = (id: string) => container.querySelector(`[data-id="${id}"]`)
  await vi.waitFor(() => expect(tile('film 2')).not.toBeNull())
  // Tiles far below are not drawn at first, so film 50 can take the focus only after scrolling.
  scrollTo(0, document.body.scrollHeight)
  await vi.waitFor(() => expect(tile('film 50')).not.toBeNull())
  engine.focus.focusItem('item:film 50')
  const left = scrollY
  router.go('/library/series')
  await vi.waitFor(() => expect(document.activeElement).toBe(tile('Series')))

  const frames = new Map<number, FrameRequestCallback>()
  const frame = vi.spyOn(globalThis, 'requestAnimationFrame')
  const cancelled = vi.spyOn(globalThis, 'cancelAnimationFrame')
  // Holds back every frame that is asked for, as if the picture were drawn only after the key
  // event. In the other case the spies pass everything through.
  if (late) {
    let id = 0
    frame.mockImplementation((run) => {
      // Negative ids cannot be confused with those the browser gives out, which are positive.
      frames.set(--id, run)
      return id
    })
    cancelled.mockImplementation((each) => void frames.delete(each))
  }
  history.back()
  await vi.waitFor(() => expect(names()[0]).toMatch(/^film/))
  await tick()
  // A repeated keydown is the Back key still held from the step before. It must not count as the
  // person having gone on, or the tile would not get its focus.
  dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', repeat: true }))
  // Restored before the held frames run, so that frames they ask for in turn are real ones.
  frame.mockRestore()
  cancelled.mockRestore()
  for (const run of frames.values()) run(performance.now())
  await vi.waitFor(() => expect(document.activeElement).toBe(tile('film 50')))
  // Bringing the focus back must not scroll the page away from where it was left.
  expect(scrollY).toBe(left)
})
