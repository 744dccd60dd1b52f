/*
 * Tests the home screen in a real browser, and its state class `Home` directly where the order of
 * answers matters. The API is stubbed: an answer given as a function is worked out at each
 * request, so a case can change a variable and have the next load see it. Cases on overlapping
 * loads keep the resolvers of their promises and release them in the order they need. The item
 * menu and the profiles are shared module state, which cases reset where leftovers would matter.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { settled } from '#core/app/milestones.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { routeById } from '#core/app/routes.ts'
import { noteWatched } from '#core/app/video.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { itemMenu } from '#core/shell/item-menu.svelte.ts'
import type { ItemMenuRequest } from '#core/shell/menu-subject.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import type { HomeEntry, HomeRow } from '../records.ts'
import { homeRefreshMs } from '../refresh.ts'
import HomeScreen from './Home.svelte'
import { Home } from './home.svelte.ts'

await i18n.ready()
await i18n.ensure('home', 'browse')

/**
 * Has to match the call exactly, limit included, as the stub looks answers up by it.
 */
const ROWS = 'GET /me/home?limit=12'
const entry = (id: string, more: Partial<HomeEntry> = {}): HomeEntry => ({
  item: { id, kind: 'film', name: id },
  ...more,
})
/**
 * The kind doubles as the id, which is also what the path of a row's next page contains.
 */
const row = (kind: string, items: HomeEntry[], more: Partial<HomeRow> = {}): HomeRow => ({
  id: kind,
  kind,
  items,
  ...more,
})
/**
 * 3600 of 5400 seconds: 1800 remain, shown as "30m left", and the link continues from 1:00:00.
 */
const resume = { position_s: 3600, duration_s: 5400, updated_at: '', thread: [] }
const names = (container: Element, selector: string) =>
  [...container.querySelectorAll(selector)].map((element) => element.textContent?.trim())

/**
 * Gives undefined when the focus is outside a link or the link has no data-id.
 */
const focusedCard = () => document.activeElement?.closest('a')?.dataset.id

const open = async () => {
  const screen = await render(HomeScreen, { route: routeById('home') as never })
  // The screen is busy until its first load ends, whether with rows or with an error.
  await vi.waitFor(() => expect(screen.container.querySelector('[aria-busy]')).toBeNull())
  return screen
}

test('rows without a title say that nothing is here yet, unless more may follow', async () => {
  let rows = [row('new_films', []), row('friends', [])]
  // A function, so that the second screen gets the rows assigned further down.
  answerApi({ [ROWS]: () => ({ rows }) })
  const { container, unmount } = await open()
  expect(container.textContent).toContain('Nothing here yet')
  await unmount()
  // An empty page with a cursor is not the end: titles may still follow, so the message would be
  // wrong.
  rows = [row('new_films', [], { next_cursor: 'a' })]
  expect((await open()).container.textContent).not.toContain('Nothing here yet')
})

test('an episode without a still has its name within the card, also among films', async () => {
  const name = 'The Lamplighters of Lower Harbour'
  const episode: HomeEntry = { item: { id: 'e', kind: 'episode', name: 'Fog', series_name: name } }
  answerApi({ [ROWS]: { rows: [row('friends', [episode, entry('Salt')])] } })
  const { container } = await open()
  const card = container.querySelector('[data-id=e] .art')?.getBoundingClientRect()
  // A range measures the text itself; the box of the span could fit the card while its text runs
  // out of it.
  const text = document.createRange()
  text.selectNodeContents(container.querySelector('[data-id=e] .picture > span') as Element)
  const { left, right } = text.getBoundingClientRect()
  expect([left > (card?.left ?? 0), right < (card?.right ?? 0)]).toEqual([true, true])
})

test('two rows stand first, the others follow, and then the page has settled', async () => {
  answerApi({
    [ROWS]: {
      rows: [
        row('continue', [entry('Salt', { resume }), entry('Embers', { next: true })]),
        row('from_the_future', [entry('Unnamed')], { title_key: 'home.row.from_the_future' }),
        row('new_films', [entry('Orchard')]),
        row('sale', [entry('Signal')], { title_key: 'home.row.watchlist' }),
        row('friends', []),
      ],
    },
    'GET /leaving-soon': { items: [{ item_id: 'x', kind: 'movie', title: 'Gone', delete_at: '2026-03-12T00:00:00Z' }] },
  })
  // Holds back every frame: the callbacks are recorded but not run, so the screen stays at its
  // first stage.
  const frame = vi.spyOn(globalThis, 'requestAnimationFrame').mockReturnValue(0)
  const { container } = await open()
  // Only the first two rows that can be shown have a heading yet.
  expect(names(container, 'h2')).toEqual(['Continue watching', 'New in films'])

  // Taken before the spy is restored, so that the held callbacks can be run by hand.
  const paint = frame.mock.calls.map(([run]) => run)
  // Frames requested from now on are real again, so later stages go on without help.
  frame.mockRestore()
  for (const run of paint) run(0)
  await settled
  // The row with an unknown title key and the empty one get no heading. The kind 'sale' is just as
  // unknown, but its title key has a text, so it is shown.
  await vi.waitFor(() =>
    expect(names(container, 'h2')).toEqual([
      'Continue watching',
      'New in films',
      'From your watchlist',
      'Leaving soon',
    ]),
  )
  const hero = container.querySelector('article')
  expect(hero?.textContent).toContain('30m left')
  expect(names(hero as Element, 'a')).toEqual(['Continue from 1:00:00', ''])
  // The key m opens the menu of the focused title, here from the link that continues it.
  hero?.querySelector('a')?.dispatchEvent(new KeyboardEvent('keydown', { key: 'm', bubbles: true, cancelable: true }))
  expect(itemMenu.request).toMatchObject({ subject: { id: 'Salt' }, continuing: true })
  // Salt stands in the hero, so the row below does not repeat it.
  expect(names(container, '[aria-labelledby=home-continue] .name')).toEqual(['Embers'])
  // An entry marked as next leads straight to playing instead of to its own page.
  expect(container.querySelector('section .card')?.getAttribute('href')).toBe('/play/Embers')
})

test('a title that leaves on a day that is none still stands among the others', async () => {
  const leaving = (title: string, delete_at: string) => ({ item_id: title, kind: 'movie', title, delete_at })
  // Noon in UTC falls on the same day in nearly all time zones, which keeps the expected date
  // stable. The second date has no valid month or day.
  answerApi({
    [ROWS]: { rows: [row('new_films', [entry('Orchard')])] },
    'GET /leaving-soon': { items: [leaving('Gone', '2026-03-12T12:00:00Z'), leaving('Odd', '2026-00-00')] },
  })
  const { getByRole } = await open()
  const soon = getByRole('region', { name: 'Leaving soon' })
  await expect.element(soon).toHaveTextContent(/Gone\s*Leaves on Mar 12, 2026/)
  // The text ends with the title, so no date line follows it.
  await expect.element(soon).toHaveTextContent(/Odd$/)
})

test('a failed load says so and can be repeated; an empty home shows where to begin', async () => {
  let answer: unknown = refusal(500, 'internal')
  answerApi({ [ROWS]: () => answer })
  const { container, getByRole } = await open()
  // The failure is itself a heading, and no row stands beside it.
  expect(names(container, 'h2')).toEqual(['Home could not be loaded. Check the connection and try again.'])
  answer = { rows: [] }
  // The locator accepts a single match only, so the button to try again has to be the only one.
  await getByRole('button').click()
  await expect.element(getByRole('link', { name: 'Browse films' })).toHaveAttribute('href', '/library/films')
})

test('a row brings its next titles, also after a failure, and each only once', async () => {
  let answer: unknown = refusal(500, 'internal')
  // Keeps the output quiet while the next page is refused.
  vi.spyOn(console, 'error').mockReturnValue()
  answerApi({
    [ROWS]: { rows: [row('new_films', [entry('a'), entry('b')], { next_cursor: 'c' })] },
    'GET /me/home/rows/new_films?cursor=c&limit=12': () => answer,
  })
  const { container, getByRole } = await open()
  await getByRole('button', { name: 'Show more' }).click()
  await expect.element(getByRole('alert')).toHaveTextContent('The next titles did not load.')
  // 'b' is already in the row, as happens when titles shift between two pages. It must not appear
  // twice.
  answer = { items: [entry('b'), entry('c')] }
  await getByRole('button', { name: 'Show more' }).click()
  await vi.waitFor(() => expect(names(container, '.name')).toEqual(['a', 'b', 'c']))
  expect(container.querySelector('[role=alert]')).toBeNull()
  // The second answer has no cursor, so there is no more to ask for.
  expect(names(container, 'button')).not.toContain('Show more')
  // The button that had the focus is gone. The focus goes to the first title that is really new,
  // not to the repeated 'b'.
  await expect.poll(focusedCard).toBe('c')
})

test('a dismissed recommendation goes, whichever page of the inbox holds it', async () => {
  const friend = { profile_id: 'p', name: 'Anna', color: 'red' }
  // The first inbox page holds the same title from another profile, 'q'. Matching by title alone
  // would delete that one, so the search has to go on to the second page, where sender and title
  // both fit.
  const sent = answerApi({
    [ROWS]: { rows: [row('recommended', [entry('a', { friend }), entry('b', { friend })])] },
    'GET /me/recommendations?limit=30': {
      items: [{ id: 1, item: { id: 'a' }, from: { profile_id: 'q' } }],
      next_cursor: 'c',
    },
    'GET /me/recommendations?limit=30&cursor=c': { items: [{ id: 'r', item: { id: 'a' }, from: friend }] },
    'DELETE /me/recommendations/r': undefined,
  })
  const { container, getByRole } = await open()
  const dismiss = getByRole('button', { name: 'Dismiss the recommendation of Anna' })
  // Both cards have a button of this name until the first one is dismissed.
  await dismiss.first().click()
  await vi.waitFor(() => expect(names(container, '.name')).toEqual(['b']))
  expect(sent.at(-1)?.call).toBe('DELETE /me/recommendations/r')
  // The dismissed card took its button with it, so the focus moves to the card that is left.
  expect(focusedCard()).toBe('b')
  // The inbox knows nothing of this one any more.
  await dismiss.click()
  await vi.waitFor(() => expect(container.querySelector('.name')).toBeNull())
})

test('what the item menu changed is read again, and the row starts afresh', async () => {
  const rows = [row('new_films', [entry('a')], { next_cursor: 'c' })]
  answerApi({ [ROWS]: () => ({ rows }), 'GET /me/home/rows/new_films?cursor=c&limit=12': { items: [entry('b')] } })
  const { container, getByRole } = await open()
  await getByRole('button', { name: 'Show more' }).click()
  await vi.waitFor(() => expect(names(container, '.name')).toEqual(['a', 'b']))
  // The options button is reached with the mouse over the card.
  await getByRole('link').first().hover()
  await getByRole('button', { name: 'Options for a' }).click()
  ;(itemMenu.request as ItemMenuRequest).onchange?.()
  // 'b' came from a second page. The load after a change starts the row afresh, so only the titles
  // of the first answer remain.
  await vi.waitFor(() => expect(names(container, '.name')).toEqual(['a']))
})

test('an episode without a page of its own has its menu behind a button, which the keyboard finds', async () => {
  const friend = { profile_id: 'p', name: 'Anna', color: 'red' }
  const item = { id: 'e', kind: 'episode', name: 'Power Cut', series_name: 'Greyfriars Lane' } as const
  // The mouse may still rest on one of them, which alone would show its button.
  const items = [{ ...item, id: 'd', name: 'Low Tide' }, item].map((each) => ({ item: each, friend }))
  answerApi({ [ROWS]: { rows: [row('friends', items)] } })
  // The menu is shared between the cases, and a request left by an earlier one would spoil the
  // check for undefined below.
  itemMenu.close()
  const { container, getByRole } = await open()
  const card = container.querySelector('[data-id=e]')
  // The event is sent to the card itself, which has no link; its menu must stay closed and wait
  // for the button.
  card?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
  expect([card?.tagName, itemMenu.request]).toEqual(['DIV', undefined])
  // The first Tab lands on a button, as the cards themselves cannot take the focus.
  await userEvent.tab()
  await expect.element(getByRole('button', { name: 'Options for Low Tide' })).toHaveFocus()
  await userEvent.tab()
  await expect.element(getByRole('button', { name: 'Options for Power Cut' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(itemMenu.request).toMatchObject({ subject: { id: 'e', kind: 'episode' }, continuing: false })
})

test('a video that ends beside the rows leaves each as long as it was made, and the focus where it is', async () => {
  let answer: unknown = { rows: [row('new_films', [entry('a')], { next_cursor: 'c' })] }
  answerApi({ [ROWS]: () => answer, 'GET /me/home/rows/new_films?cursor=c&limit=12': { items: [entry('b')] } })
  const { container, getByRole } = await open()
  await getByRole('button', { name: 'Show more' }).click()
  // Waits until the focus has reached the new card, since the end of the case checks that it is
  // still there.
  await vi.waitFor(() => expect(focusedCard()).toBe('b'))
  // The new answer puts a row in front and again holds only 'a' for the films.
  answer = { rows: [row('continue', [entry('a')]), row('new_films', [entry('a')], { next_cursor: 'c' })] }
  noteWatched()
  // The first 'a' belongs to the new row. 'b' is kept although the answer lacks it, because nobody
  // asked for this load.
  await vi.waitFor(() => expect(names(container, '.name')).toEqual(['a', 'a', 'b']))
  expect(focusedCard()).toBe('b')
})

test('a home that could not be read says so still when a video ends and it cannot be read again', async () => {
  // Each entry refuses one request, so the case decides which load fails first.
  const answers: (() => void)[] = []
  answerApi({ [ROWS]: () => new Promise((resolve) => answers.push(() => resolve(refusal(500, 'internal')))) })
  const home = new Home()
  // The first load was asked for, the second was not, as after a video.
  const loads = [home.load(), home.load(true)]
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  // The later load fails first. It has no rows to fall back on, so its error is kept in spite of
  // being unasked. The older failure then comes too late to count, and the error must still stand.
  for (const turn of [1, 0]) {
    answers[turn]?.()
    await loads[turn]
    expect(home.error).toBeDefined()
  }
})

test('closing the layout reads the rows again, and once more when the last save is through', async () => {
  // Set when the PUT arrives; calling it lets the save end.
  let store: (() => void) | undefined
  const layout = { rows: [{ id: 'new_films', kind: 'new_films', hidden: false }], customized: false }
  const sent = answerApi({
    [ROWS]: { rows: [row('new_films', [entry('a')])] },
    'GET /me/home/layout': layout,
    'PUT /me/home/layout': () => new Promise((resolve) => (store = () => resolve({ ...layout, customized: true }))),
  })
  // Counts the readings of the rows alone, leaving out the calls for the layout.
  const loads = () => sent.filter(({ call }) => call === ROWS).length
  const { getByRole } = await open()

  await getByRole('button', { name: 'Customize' }).click()
  await getByRole('button', { name: 'Done' }).click()
  // The sheet was closed without a change, so the rows are not read again.
  expect(loads()).toBe(1)

  await getByRole('button', { name: 'Customize' }).click()
  const hide = getByRole('button', { name: 'Hide New in films' })
  await hide.click()
  // The button changes its name with the state of the row and keeps the focus.
  await expect.element(getByRole('button', { name: 'Show New in films' })).toHaveFocus()
  await getByRole('button', { name: 'Done' }).click()
  // The save is still open here: closing does not wait for it before reading.
  await vi.waitFor(() => expect(loads()).toBe(2))
  store?.()
  // The reading before may have come too early for the new layout, so the end of the save brings
  // another.
  await vi.waitFor(() => expect(loads()).toBe(3))
})

test('an older answer never replaces a newer one', async () => {
  const answers: ((rows: HomeRow[]) => void)[] = []
  answerApi({ [ROWS]: () => new Promise((resolve) => answers.push((rows) => resolve({ rows }))) })
  const home = new Home()
  const loads = [home.load(), home.load()]
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  // Turn 2 is answered first and noted as the newest. When turn 1 follows, 1 is below 2 and its
  // rows are dropped.
  answers[1]?.([row('new', [])])
  await loads[1]
  answers[0]?.([row('old', [])])
  await loads[0]
  expect(home.rows?.[0]?.id).toBe('new')
})

test('rows that arrive end the failure of an older load', async () => {
  const answers: ((answer: object) => void)[] = []
  answerApi({ [ROWS]: () => new Promise((resolve) => answers.push(resolve)) })
  const home = new Home()
  const loads = [home.load(), home.load()]
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  // Turn 1 fails first and counts, as nothing newer has been answered yet, so the error is set for
  // a while.
  answers[0]?.(refusal(500, 'internal'))
  await loads[0]
  answers[1]?.({ rows: [] })
  await loads[1]
  // The rows of turn 2 clear it. An empty list is still an answer, unlike undefined.
  expect([home.rows, home.error]).toEqual([[], undefined])
})

test('the focus stays with its title while friends come and change places', async () => {
  // Only timeouts and intervals are faked, so frames and dates stay real. The fake clock also
  // moves along with real time, which keeps anything else that waits on a timer from hanging.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  let watched = ['a', 'b']
  answerApi({
    [ROWS]: () => ({
      rows: [
        row(
          'friends',
          watched.map((id) => entry(id)),
        ),
      ],
    }),
  })
  const { container } = await open()
  container.querySelector<HTMLElement>('a[data-id=a]')?.focus()
  // The loop assigns to the outer variable, which the stub reads at each request. The steps add a
  // friend's title in front, swap two, and move the focused one to the front.
  for (watched of [
    ['c', 'a', 'b'],
    ['c', 'b', 'a'],
    ['a', 'c', 'b'],
  ]) {
    // One interval brings one refresh.
    await vi.advanceTimersByTimeAsync(homeRefreshMs)
    await vi.waitFor(() => expect(names(container, '.name')).toEqual(watched))
    // Moving an element within the DOM can cost it the focus, so the same id has to be checked
    // after each change.
    expect(focusedCard()).toBe('a')
  }
})

test('friends and other devices are followed, by children only these, and not behind the layout sheet', async () => {
  let rows = [row('continue', [entry('e5')]), row('new_films', [entry('a')]), row('friends', [entry('b')])]
  let answered: Promise<void> | undefined
  const sent = answerApi({
    // The rows are taken when the request arrives and handed out only when the gate opens, so a
    // late answer holds what was true when it was asked for.
    async [ROWS]() {
      const now = { rows }
      await answered
      return now
    },
  })
  const home = new Home()
  const shown = () => home.rows?.flatMap(({ items }) => items.map(({ item }) => item.id))
  // Before the first load there are no rows to update, so this sends no request.
  await home.refresh()
  await home.load()
  rows = [row('continue', [entry('e6')]), row('new_films', [entry('c')]), row('friends', [entry('d')])]
  await home.refresh()
  // The films keep 'a', although the answer has 'c': a refresh touches only the rows of the viewer
  // and of friends. It does not count as a load either.
  expect([shown(), home.loads]).toEqual([['e6', 'a', 'd'], 1])

  home.customizing = true
  await home.refresh()
  home.customizing = false
  // One load and one refresh; the refresh behind the layout sheet sent nothing.
  expect(sent).toHaveLength(2)
  const child = { id: 'k', name: 'K', color: 'red', kids: true, has_pin: false, selected: true }
  profileState.set({ items: [child], max: 5 })
  rows = [row('continue', [entry('e7')]), row('friends', [entry('x')])]
  await home.refresh()
  profileState.clear()
  // For a child the viewer's own row moves on to 'e7', while the friends stay at 'd' instead of
  // becoming 'x'.
  expect(shown()).toEqual(['e7', 'a', 'd'])

  // An answer that was on its way when something was taken out does not bring it back.
  const answer = deferred()
  answered = answer.promise
  const late = home.refresh()
  // The fourth request has to have taken its rows, still with 'e7', before they are replaced.
  await vi.waitFor(() => expect(sent).toHaveLength(4))
  // Lets the load below be answered at once, ahead of the refresh that still waits at the old
  // gate.
  answered = undefined
  rows = [row('friends', [entry('x')])]
  await home.load()
  answer.resolve()
  await late
  // The load raised the turn while the refresh was waiting, so the late answer is dropped and 'e7'
  // stays away.
  expect(shown()).toEqual(['x'])
})
