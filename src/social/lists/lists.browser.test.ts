/*
 * Checks the page of one list and the screen of all lists in a real browser, against scripted API
 * answers. Tests of what is seen and focused render a component through `open`; tests of the order
 * of requests drive an `OpenList` directly through `load`. Both go through `serve`, whose result
 * gives the bodies of the changes sent so far. Deferred answers hold a request open, so that a
 * test can act while it is under way. Changes to a list wait for one another, and most of the
 * cases turn on that.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { untilBack } from '#core/api/held-up.ts'
import { router } from '#core/app/router.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal, type Sent } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { watchAs } from '#core/testing/viewer.ts'
import ListPage from './ListPage.svelte'
import ListsScreen from './ListsScreen.svelte'
import { OpenList } from './open-list.svelte.ts'

await i18n.ready()
await i18n.ensure('social', 'screens', 'server')

const list = { id: 'l', title: 'Evenings', visibility: 'private', item_count: 3 }
const items = ['a', 'b', 'c'].map((id) => ({ item: { id, kind: 'film', name: id } }))

beforeEach(() => watchAs())

/**
 * Answers of a test come last and so replace the common ones. The function that is returned leaves
 * out readings, and a request without a body, such as a DELETE, counts as undefined.
 */
function serve(answers: Parameters<typeof answerApi>[0]) {
  const sent = answerApi({ 'GET /lists/l': { list, items }, 'GET /me/public-links': { links: [] }, ...answers })
  return () => sent.filter(({ call }) => !call.startsWith('GET')).map(({ body }) => body)
}

async function open(answers: Parameters<typeof answerApi>[0]) {
  const changes = serve(answers)
  const screen = await render(ListPage, { id: 'l' })
  // The exact name matters: "Delete" would otherwise match "Delete the list" as well.
  const button = (name: string) => screen.getByRole('button', { name, exact: true })
  return { ...screen, changes, button, chip: (name: string) => screen.getByRole('radio', { name }) }
}

/**
 * The store without a page around it. `order` joins the ids as they are shown, so the untouched
 * list reads "abc".
 */
async function load(answers: Parameters<typeof answerApi>[0]) {
  const changes = serve(answers)
  const store = new OpenList('l')
  await store.page.load()
  return { store, changes, order: () => store.entries.map(({ item }) => item.id).join('') }
}

test('visibilities are sent one after another, and the share section follows the server', async () => {
  const [first, second] = [deferred(), deferred()]
  const turns = [first, second]
  const screen = await open({
    async 'PATCH /lists/l'({ body }: Sent) {
      // Each request takes the next promise and is held until the test resolves it.
      await turns.shift()?.promise
      return { ...list, ...(body as object) }
    },
  })
  const section = screen.getByRole('region', { name: 'Share by link' })
  await screen.chip('Anyone with the link').click()
  await screen.chip('Only me').click()
  // The second choice is held back while the first is unanswered.
  expect(screen.changes()).toEqual([{ visibility: 'public' }])
  expect(section.elements()).toEqual([])
  first.resolve()
  // The stored list is public for this moment, so the section shows, while the chip already stands
  // on the later choice.
  await expect.element(section).toBeVisible()
  await expect.element(screen.chip('Only me')).toBeChecked()
  second.resolve()
  await expect.element(section).not.toBeInTheDocument()
  expect(screen.changes()).toEqual([{ visibility: 'public' }, { visibility: 'private' }])
})

test('a visibility that waits for its turn goes out when the page is left', async () => {
  const answer = deferred<object>()
  const { store, changes } = await load({ 'PATCH /lists/l': () => answer.promise })
  // Not awaited here, for neither can finish before `answer` is resolved.
  const picks = [store.pick('public'), store.pick('private')]
  await expect.poll(changes).toEqual([{ visibility: 'public' }])
  // Leaving the page lets the waiting change go at once, although the first still has no answer.
  dispatchEvent(new Event('pagehide'))
  await expect.poll(changes).toEqual([{ visibility: 'public' }, { visibility: 'private' }])
  // One promise answers both requests; waiting for both picks keeps them from running on into the
  // next test.
  answer.resolve(list)
  await Promise.all(picks)
})

test('a link waits for the visibility that was picked before it, so the chip tells what is stored', async () => {
  const picked = deferred<object>()
  const screen = await open({
    'GET /lists/l': { list: { ...list, visibility: 'public' }, items },
    'PATCH /lists/l': () => picked.promise,
    'POST /me/public-links': { id: 'p', kind: 'list', ref: 'l', expires_at: '2026-06-01T00:00:00Z' },
  })
  await screen.chip('Only me').click()
  await screen.button('Create link').click()
  // Only the visibility is out; the creation of the link is not sent yet.
  expect(screen.changes()).toEqual([{ visibility: 'private' }])
  picked.resolve(list)
  // The answer to the pick says private, and the link made after it opens the list again. In the
  // other order the chip would end on "Only me" beside a working link.
  await expect.element(screen.chip('Anyone with the link')).toBeChecked()
})

test('revoking the link makes the list private, and the focus goes to that chip', async () => {
  const screen = await open({
    'GET /lists/l': { list: { ...list, visibility: 'public' }, items },
    'GET /me/public-links': { links: [{ id: 'p', kind: 'list', ref: 'l', expires_at: '2026-06-01T00:00:00Z' }] },
    'DELETE /me/public-links/p': undefined,
  })
  await screen.button('Revoke').click()
  await expect.element(screen.chip('Only me')).toBeChecked()
  // The button that was pressed goes away with the link, so the focus needs a new place.
  await expect.element(screen.chip('Only me')).toHaveFocus()
})

test('a refused visibility puts the stored chip back', async () => {
  const screen = await open({ 'PATCH /lists/l': refusal(500, 'internal') })
  await screen.chip('Friends').click()
  await expect.element(screen.getByRole('alert')).toHaveTextContent('The change was not saved.')
  await expect.element(screen.chip('Only me')).toBeChecked()
})

test('quick moves show at once, and the last order is the one that is stored', async () => {
  const answer = deferred()
  const { store, changes, order } = await load({ 'PUT /lists/l/order': () => answer.promise })
  store.move('c', -1)
  // The first move has to be on its way, so that the next two meet an open request.
  await vi.waitFor(() => expect(changes()).toHaveLength(1))
  store.move('c', -1)
  store.move('c', -1)
  // From "acb" the second move gives "cab"; the third finds c at the top and changes nothing.
  expect(order()).toBe('cab')
  answer.resolve()
  // `page.value` holds what the server has confirmed, while `entries` may run ahead of it.
  await vi.waitFor(() => expect(store.page.value?.items[0]?.item.id).toBe('c'))
  // Three presses make two requests, as the last order alone is sent once the first is answered.
  expect(changes()).toEqual([{ item_ids: ['a', 'c', 'b'] }, { item_ids: ['c', 'a', 'b'] }])
})

test('a failed move shows the confirmed order without what was removed meanwhile', async () => {
  const { store, changes, order } = await load({
    'DELETE /lists/l/items/b': undefined,
    'PUT /lists/l/order': refusal(500, 'internal'),
  })
  void store.remove('b')
  store.move('a', 1)
  store.move('a', 1)
  // The moves lead from "abc" over "bac" to "bca"; b still shows, for its removal is not answered
  // yet.
  expect(order()).toBe('bca')
  await store.remove('b')
  // The refused order falls back to "abc" less b, and the count goes from 3 to 2.
  expect([order(), store.failure?.key, store.page.value?.list.item_count]).toEqual(['ac', 'social.list.saveError', 2])
  // One DELETE for two calls of `remove`, and the order sent after it no longer names b.
  expect(changes()).toEqual([undefined, { item_ids: ['c', 'a'] }])
})

test('why a change was not saved stays until the next press, also when another one waited with it', async () => {
  // The waiting message appears only after some time, which the test moves on by a second at each
  // poll.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const [away, back] = [deferred<unknown>(), deferred<unknown>()]
  // The first PATCH waits for `away`, the second for `back`.
  const outages = [away, back]
  const { store } = await load({
    'PATCH /lists/l': () => untilBack(outages.shift()?.promise ?? Promise.resolve()),
    'DELETE /lists/l/items/a': undefined,
    'DELETE /lists/l/items/b': undefined,
  })
  const said = () => store.failure?.key
  const changes = [store.pick('users'), store.remove('a')]
  await expect.poll(() => vi.advanceTimersByTimeAsync(1000).then(said)).toBe('error.waiting')
  changes.push(store.remove('b'))
  expect(said()).toBe('error.waiting')
  away.resolve(refusal(500, 'internal'))
  await Promise.all(changes)
  // Both removals went through after the refused visibility, so only c is left, and their success
  // did not wipe out the reason.
  expect([said(), store.entries]).toEqual(['social.list.saveError', [items[2]]])
  const again = store.pick('users')
  // Cleared by the press itself, before any answer.
  expect(said()).toBeUndefined()
  await expect.poll(() => vi.advanceTimersByTimeAsync(1000).then(said)).toBe('error.waiting')
  // Lets the held request end within this test.
  back.resolve(list)
  await again
})

test('the focus stays on a moved row, and at the top goes to its other button', async () => {
  const screen = await open({ 'PUT /lists/l/order': undefined })
  await screen.button('Move c up').click()
  await expect.element(screen.button('Move c up')).toHaveFocus()
  await screen.button('Move c up').click()
  // At the top the button for up can no longer be used, and one that is disabled cannot keep the
  // focus.
  await expect.element(screen.button('Move c down')).toHaveFocus()
  await userEvent.keyboard('{Shift}{Enter}')
  await expect.element(screen.button('Move b up')).toBeEnabled()
  await expect.element(screen.button('Move c down')).toHaveFocus()
})

/**
 * The events have to bubble to reach handlers further up, and be cancelable so that
 * `dispatchEvent` can tell whether one was stopped.
 */
const passes = { bubbles: true, cancelable: true }

test('a key that is pressed on at the end of the way leaves the row there, and after a pause leads back', async () => {
  const screen = await open({ 'PUT /lists/l/order': undefined })
  const [up, back] = [screen.button('Move b up'), screen.button('Move b down')]
  await expect.element(up).toBeEnabled()
  const start = performance.now()
  // Plays one press of Enter: the key, then the click that a browser makes of it unless the key
  // was cancelled. The time stamps are set by hand, so pauses cost no waiting.
  const enter = (control: typeof up, ms: number) => {
    for (const event of [new KeyboardEvent('keydown', { key: 'Enter', ...passes }), new MouseEvent('click', passes)])
      if (!control.element().dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: start + ms }))) return
  }
  enter(up, 0)
  await expect.element(back).toHaveFocus()
  // None of these moves the row back, not even the one at 1300, for it comes only 500 after the
  // one before.
  for (const ms of [400, 800, 1300]) enter(back, ms)
  await expect.element(up).toBeDisabled()
  // A pause of 1200 since the last press makes this a new one, and b goes down again.
  enter(back, 2500)
  await expect.element(up).toBeEnabled()
})

test('pressed again on the same spot, an arrow goes on with the row that has moved away, then with the next', async () => {
  const screen = await open({ 'PUT /lists/l/order': undefined })
  const start = performance.now()
  // Plays a press with a pointer; a `detail` of 1 marks the click as one, where a click from the
  // keyboard has 0.
  const press = (name: string, ms: number) => {
    for (const event of [new PointerEvent('pointerdown', passes), new MouseEvent('click', { ...passes, detail: 1 })])
      screen
        .button(name)
        .element()
        .dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: start + ms }))
  }
  await expect.element(screen.button('Move a down')).toBeEnabled()
  press('Move a down', 0)
  await expect.element(screen.button('Move b up')).toBeDisabled()
  // After the first press b stands where a was, so its button lies under the pointer. Within 900
  // the press is still meant for a, which goes on from "bac" to "bca".
  press('Move b down', 900)
  await expect.element(screen.button('Move a down')).toBeDisabled()
  await expect.poll(() => screen.changes().at(-1)).toEqual({ item_ids: ['b', 'c', 'a'] })
  // Now 1300 have passed, so the button moves its own row and "bca" becomes "cba".
  press('Move b down', 2200)
  await expect.poll(() => screen.changes().at(-1)).toEqual({ item_ids: ['c', 'b', 'a'] })
})

test('the focus outlives a move that is taken back', async () => {
  const answer = deferred<unknown>()
  const screen = await open({ 'PUT /lists/l/order': () => answer.promise })
  await screen.button('Move c up').click()
  // With c moved up b is last, which shows that the move is on screen before it is refused.
  await expect.element(screen.button('Move b down')).toBeDisabled()
  answer.resolve(refusal(500, 'internal'))
  await expect.element(screen.getByRole('alert')).toBeVisible()
  // The rows change places twice, and the focus has to follow c both times.
  await expect.element(screen.button('Move c up')).toHaveFocus()
})

test('once the list is left, its answers neither name nor replace the page', async () => {
  // Replaced by nothing, so that a call would be noticed without taking the test elsewhere.
  const go = vi.spyOn(router, 'go').mockImplementation(() => {})
  // Still does its work; the spy gives access to the promise that the page started.
  const deleted = vi.spyOn(OpenList.prototype, 'delete')
  const renamed = deferred<object>()
  const screen = await open({ 'PATCH /lists/l': () => renamed.promise, 'DELETE /lists/l': undefined })
  await screen.button('Rename').click()
  await screen.getByLabelText('Name').fill('Nights')
  await screen.button('Save').click()
  await screen.button('Delete the list').click()
  await screen.button('Delete').click()
  // The page goes while the new name is unanswered, and the title is then set as the next page
  // would do it.
  await screen.unmount()
  document.title = 'A film'
  renamed.resolve({ ...list, title: 'Nights' })
  // Waiting for the deletion to succeed keeps the checks below from passing merely because nothing
  // has happened yet.
  expect(await deleted.mock.results[0]?.value).toBe(true)
  expect(document.title).toBe('A film')
  expect(go).not.toHaveBeenCalled()
})

test('a kids profile is offered no link, even to a list that is public', async () => {
  watchAs({}, { kids: true })
  const screen = await open({ 'GET /lists/l': { list: { ...list, visibility: 'public' }, items } })
  // Shows that the page has loaded; before that, a missing button would say nothing.
  await expect.element(screen.button('Delete the list')).toBeVisible()
  expect(screen.button('Create link').elements()).toEqual([])
})

test('a kids profile makes private lists, and no list without a name', async () => {
  watchAs({}, { kids: true })
  const changes = serve({ 'GET /me/lists': { lists: [list] }, 'POST /me/lists': { ...list, id: 'n', title: 'Cats' } })
  const screen = await render(ListsScreen)
  await screen.getByRole('button', { name: 'Create list' }).click()
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Give the list a name')
  // With one choice left, a list can only be private.
  expect(screen.getByRole('radio').elements()).toHaveLength(1)
  await screen.getByLabelText('Name').fill(' Cats ')
  await screen.getByRole('button', { name: 'Create list' }).click()
  await expect.element(screen.getByRole('listitem').first()).toHaveTextContent('Cats')
  await expect.element(screen.getByRole('status')).toHaveTextContent('The list “Cats” has been created.')
  // A single request: the press without a name sent nothing, and the spaces around the name were
  // cut off.
  expect(changes()).toEqual([{ title: 'Cats', visibility: 'private' }])
  expect(screen.getByRole('alert').elements()).toEqual([])
})

test('a new list whose answer was lost is not made twice, and only those see it who may by now', async () => {
  const made = { ...list, id: 'new', visibility: 'users' }
  let lists = [list]
  let isAway = false
  const changes = serve({
    'GET /me/lists': () => (isAway ? refusal(503, 'unavailable') : { lists }),
    'POST /me/lists': () => {
      // The server has made the list, but the answer is lost and the reading after it fails too,
      // so the screen cannot know yet.
      lists = [made, list]
      isAway = true
      return Promise.reject(new TypeError('lost'))
    },
    'PATCH /lists/new': ({ body }: Sent) => ({ ...made, ...(body as object) }),
  })
  const screen = await render(ListsScreen)
  const create = screen.getByRole('button', { name: 'Create list' })
  await screen.getByLabelText('Name').fill('Evenings')
  await screen.getByRole('radio', { name: 'Friends' }).click()
  await create.click()
  await expect.element(screen.getByRole('alert')).toBeVisible()
  // From here on the lists can be read again, which is how the next press can find the one already
  // made.
  isAway = false
  await screen.getByRole('radio', { name: 'Only me' }).click()
  await create.click()
  // The names are alike, so two links mean the old list and one new one.
  await expect.poll(() => screen.getByRole('link', { name: /Evenings/ }).elements()).toHaveLength(2)
  // The second press changes the list that was found instead of posting again, and sends the
  // visibility chosen last.
  expect(changes()).toEqual([{ title: 'Evenings', visibility: 'users' }, { visibility: 'private' }])
})
