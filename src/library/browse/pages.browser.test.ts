/*
 * Drives the library pages in a real browser. Each test lists the answers of the API by method and
 * path, sends the router to an address, renders `Browse` and checks what the reader sees; one test
 * loads an `ItemPage` without any markup. The list that `answerApi` returns tells which requests
 * went out, and an answer given as a function is worked out per request, so a test can change it
 * halfway. Router, player and device are shared by all tests, which spy on them or set them back.
 */
import { createRawSnippet } from 'svelte'
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { itemMenu } from '#core/shell/item-menu.svelte.ts'
import type { ItemMenuRequest } from '#core/shell/menu-subject.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { device } from '#core/tv/device.ts'
import * as engine from '#core/tv/engine.ts'
import { useEngine } from '#core/tv/focus.ts'
import Button from '#core/ui/Button.svelte'
import { music } from '#playback/music.ts'
import type { LibraryItem } from '../records.ts'
import Browse from './Browse.svelte'
import { ItemPage } from './item-page.svelte.ts'

// The tests find elements by their visible wording, so the texts have to be loaded before the
// first page is rendered.
await i18n.ready()
await i18n.ensure('browse')
// The page's music player comes with the first command, and stays.
await music.setVolume(1)

/**
 * With 61 seconds each, two tracks make 122 seconds, shown as "2m", and a single one makes "1m".
 */
const track = (id: string, track_number: number): LibraryItem => ({
  id,
  kind: 'track',
  name: `Track ${id}`,
  track_number,
  runtime_s: 61,
})
/**
 * `child_count` differs from the two tracks listed below, so a heading reveals its source: "2
 * tracks" was counted from the loaded list, "9 tracks" from this field.
 */
const album: LibraryItem = {
  id: 'a',
  kind: 'album',
  name: 'Tides',
  year: 1999,
  child_count: 9,
  artists: [{ name: 'X' }],
}
/**
 * The children come in the wrong order and with an album among them. The page has to sort them by
 * track number and leave the album out.
 */
const albumAnswers = {
  'GET /items/a': album,
  'GET /items/a/children': { items: [track('2', 2), track('1', 1), { ...album, id: 'z' }] },
}

async function open(path: string) {
  router.go(path)
  // The route is a getter, so the rendered page follows a later `router.go` or `history.back()`; a
  // plain value would stay at the first address.
  return render(Browse, {
    get route() {
      return router.route
    },
  })
}

test('an album plays from the start, from a track, or in an order that the player chooses', async () => {
  answerApi(albumAnswers)
  const play = vi.spyOn(music, 'play').mockResolvedValue()
  const { container, getByRole, getByText } = await open('/album/a')
  await expect.element(getByText('1999 · 2 tracks · 2m')).toBeVisible()
  const order = () => [...container.querySelectorAll('li .name')].map((name) => name.textContent?.trim())
  expect(order()).toEqual(['Track 1', 'Track 2'])
  await expect.element(getByRole('button', { name: 'Play Track 1 next' })).toHaveAttribute('title', 'Play next')
  expect(document.title).toBe('Tides — Orvan')

  await getByRole('button', { name: 'Play', exact: true }).click()
  // On an album this button only changes the order. The three calls expected below come from the
  // two presses of Play and the one on a track.
  await getByRole('button', { name: 'Shuffle' }).click()
  expect(order()).toEqual(['Track 2', 'Track 1'])
  await getByRole('button', { name: 'Play', exact: true }).click()
  await getByText('Track 2').click()
  const album = { type: 'album', id: 'a' }
  // Shuffled, Play names no track to start with and leaves that to the player, while a pressed
  // track is still named.
  expect(play.mock.calls).toEqual([
    [album, { shuffle: false, startItemId: '1' }],
    [album, { shuffle: true }],
    [album, { shuffle: true, startItemId: '2' }],
  ])
})

test('the album says what became of the queue, the last word the full time', async () => {
  answerApi(albumAnswers)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { getByRole } = await open('/album/a')
  const status = getByRole('status')
  // This server has no queue.
  await getByRole('button', { name: 'Add to queue', exact: true }).click()
  await expect.element(status).toHaveTextContent('Could not change the queue')

  const addNext = vi.spyOn(music, 'addNext').mockResolvedValue()
  vi.useFakeTimers()
  // Clicks the element directly and then moves the fake clock by two seconds, so the second press
  // comes at 2000 ms and the check after it at 4000 ms.
  const press = (name: string) => {
    ;(getByRole('button', { name, exact: true }).element() as HTMLElement).click()
    return vi.advanceTimersByTimeAsync(2000)
  }
  await press('Play next')
  await press('Play Track 2 next')
  expect(status.element().textContent).toBe('Will play next')
  expect(addNext.mock.lastCall).toEqual([{ type: 'track', id: '2' }])
  // The message is gone 3500 ms after the second press. Had the timer of the first message kept
  // running, it would have fired by 3500 ms on the clock and emptied the status before the check
  // at 4000 ms.
  await vi.advanceTimersByTimeAsync(1500)
  vi.useRealTimers()
  expect(status.element().textContent).toBe('')
})

test('what the menu of a track changed is read again', async () => {
  const sent = answerApi(albumAnswers)
  const { getByRole } = await open('/album/a')
  await getByRole('button', { name: 'Actions for Track 1' }).click()
  const { subject, onchange } = itemMenu.request as ItemMenuRequest
  expect(subject).toMatchObject({ id: '1', kind: 'track', parentId: 'a' })
  // Called here in place of a menu entry that changed something. Opening the page took two
  // requests, for the album and its children, and reading both again makes four.
  onchange?.()
  await vi.waitFor(() => expect(sent).toHaveLength(4))
})

test.each([
  ['comes with its tracks', false],
  ['waits five seconds for them at most', true],
])('an album %s', async (_, isLate) => {
  const children = deferred<object>()
  const sent = answerApi({ ...albumAnswers, 'GET /items/a/children': () => children.promise })
  const shown = new ItemPage('album', 'a')
  vi.useFakeTimers()
  // Registered before anything can fail, so that a failed expectation does not leave the fake
  // clock to the tests that follow.
  onTestFinished(() => void vi.useRealTimers())
  const loading = shown.load()
  await vi.waitFor(() => expect(sent).toHaveLength(2))
  // `vi.waitFor` moves a fake clock too, by 50 ms a check unless told otherwise. Stopping at 4900
  // leaves room for that below the five seconds, and the 100 ms further down then pass them.
  await vi.advanceTimersByTimeAsync(4900)
  expect(shown.item).toBeUndefined()
  if (isLate) {
    await vi.advanceTimersByTimeAsync(100)
    expect(shown.item?.name).toBe('Tides')
  }
  // Late tracks are not lost: in both cases loading ends with true and the two tracks are there,
  // even if the album was shown without them first.
  children.resolve(albumAnswers['GET /items/a/children'])
  expect(await loading).toBe(true)
  expect([shown.item?.name, shown.children.length]).toEqual(['Tides', 2])
})

test('tracks that do not load are asked for alone', async () => {
  let children: unknown = refusal(500, 'internal')
  const sent = answerApi({ 'GET /items/a': album, 'GET /items/a/children': () => children })
  const { getByRole, getByText } = await open('/album/a')
  await expect.element(getByText('1999 · 9 tracks')).toBeVisible()
  // `query()` does not wait, so this only means something after the heading above has appeared.
  expect(getByRole('button', { name: 'Play', exact: true }).query()).toBeNull()
  children = { items: [track('1', 1)] }
  await getByRole('button', { name: 'Try again' }).click()
  await expect.element(getByText('1999 · 1 track · 1m')).toBeVisible()
  // The album, its failed children and the children again: trying again does not ask for the album
  // a second time.
  expect(sent).toHaveLength(3)
})

test.each([
  ['/artist/a', '/album/a'],
  ['/album/f', '/film/f'],
])('%s is about something else and leads to %s, not back to itself', async (wrong, right) => {
  answerApi({ ...albumAnswers, 'GET /items/f': { id: 'f', kind: 'film', name: 'Salt' } })
  router.go('/home')
  const entries = history.length
  await open(wrong)
  await vi.waitFor(() => expect(router.path).toBe(right))
  // Opening the wrong address adds one entry and the redirect replaces it, so going back leads to
  // /home and not into the redirect again. Browsers keep at most 50 entries, where the length
  // stops growing.
  expect(history.length).toBe(Math.min(50, entries + 1))
})

test.each([
  ['/album/x', 'This album is not in your library', '/library/music'],
  ['/artist/x', 'This artist is not in your library', '/library/music?view=artists'],
  ['/collections/x', 'No such collection', '/collections'],
])('%s that does not exist leads on', async (path, title, way) => {
  answerApi({})
  const { getByText, getByRole } = await open(path)
  await expect.element(getByText(title)).toBeVisible()
  await expect.element(getByRole('link')).toHaveAttribute('href', way)
})

test('an artist plays only what is there, and says when that failed', async () => {
  let children: unknown = refusal(500, 'internal')
  const artist = { id: 'x', kind: 'artist', name: 'X', child_count: 7 }
  answerApi({ 'GET /items/x': artist, 'GET /items/x/children': () => children })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { getByRole, getByText } = await open('/artist/x')
  await expect.element(getByText('7 albums')).toBeVisible()
  await expect.element(getByRole('button', { name: 'Shuffle' })).toBeDisabled()
  children = { items: [album] }
  await getByRole('button', { name: 'Try again' }).click()
  await expect.element(getByText('1 album')).toBeVisible()
  vi.spyOn(music, 'play').mockRejectedValue(new Error('the player did not load'))
  // Unlike on an album, Shuffle starts the music at once here, so the rejected `play` shows up
  // without another press.
  await getByRole('button', { name: 'Shuffle' }).click()
  await expect.element(getByRole('alert')).toHaveTextContent('Could not change the queue')
})

test.each([
  ['artist', album],
  ['album', track('t', 1)],
])('who comes back to an %s finds it as it was left', async (kind, child) => {
  answerApi({
    ...albumAnswers,
    'GET /items/x': { id: 'x', kind, name: 'X' },
    'GET /items/x/children': { items: Array.from({ length: 60 }, (_, n) => ({ ...child, id: `x${n}` })) },
  })
  const { getByText } = await open(`/${kind}/x`)
  await expect.element(getByText(/^60 (albums|tracks)/)).toBeVisible()
  scrollTo(0, 700)
  router.go('/album/a')
  // Back at the top, the 700 expected at the end can only come from the page that restored it.
  scrollTo(0, 0)
  await expect.element(getByText('Track 1')).toBeVisible()
  history.back()
  await vi.waitFor(() => expect(scrollY).toBe(700))
})

test('a remote that has gone on before its artist is back stays where it is', async () => {
  useEngine(engine)
  // The wider type makes `tv` writable. The device is shared, so the flag is taken back when the
  // test ends, however it ends.
  const layout: { tv: boolean } = device
  layout.tv = true
  onTestFinished(() => {
    layout.tv = false
  })
  const artist = { id: 'x', kind: 'artist', name: 'X' }
  let answer: unknown = artist
  answerApi({ ...albumAnswers, 'GET /items/x': () => answer, 'GET /items/x/children': { items: [album] } })
  // These buttons stand outside the page and give the remote somewhere to go while the artist is
  // still loading.
  for (const name of ['Home', 'Music']) {
    const children = createRawSnippet(() => ({ render: () => `<span>${name}</span>` }))
    await render(Button, { focusId: `nav:${name}`, group: 'nav', children })
  }
  const { getByRole, getByText } = await open('/artist/x')
  const link = getByRole('link', { name: /Tides/ })
  await expect.element(link).toBeVisible()
  link.element().focus()
  router.go('/album/a')
  await expect.element(getByText('Track 1')).toBeVisible()

  // Holding back the second answer keeps the artist loading after the way back, and the remote
  // moves on from Home to Music in that time.
  const late = deferred<object>()
  answer = late.promise
  history.back()
  await expect.element(getByRole('status', { name: 'Loading' })).toBeInTheDocument()
  engine.focus.startScreen()
  engine.focus.focusItem('nav:Home')
  engine.focus.move('down')
  const music = getByRole('button', { name: 'Music' })
  await expect.element(music).toHaveFocus()
  late.resolve(artist)
  await expect.element(link).toBeVisible()
  // Focus may be brought back a few frames after the link appears, so checking at once could pass
  // too early.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  await expect.element(music).toHaveFocus()
})

test('a collection shows all its titles, or says that there are none', async () => {
  const items = [{ id: 'f', kind: 'film', name: 'Salt' }]
  answerApi({
    'GET /collections/one': { name: 'One', overview: 'Of them all', items },
    'GET /collections/none': { name: 'None', items: [] },
  })
  const { getByText, getByRole } = await open('/collections/one')
  await expect.element(getByRole('link', { name: 'Salt' })).toHaveAttribute('href', '/film/f')
  expect(document.title).toBe('One — Orvan')
  router.go('/collections/none')
  await expect.element(getByText('Nothing to show in this collection')).toBeVisible()
})

test('after a failed page only the button asks for more collections', async () => {
  let more: unknown = refusal(500, 'internal')
  const items = [{ id: 'c', kind: 'collection', name: 'One', child_count: 2 }]
  const sent = answerApi({
    'GET /collections?limit=60': { items, next_cursor: 'n' },
    'GET /collections?limit=60&cursor=n': () => more,
  })
  const { getByRole } = await open('/collections')
  const retry = getByRole('button', { name: 'Try again' })
  await expect.element(retry).toBeVisible()
  // A resize may make the list look again whether its end is in view. After 100 ms there are still
  // two requests, so the failed page was not asked for by itself.
  dispatchEvent(new Event('resize'))
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(sent).toHaveLength(2)
  // Without a `next_cursor` this page is the last one.
  more = { items: [{ ...items[0], id: 'd', name: 'Two' }] }
  await retry.click()
  await expect.element(getByRole('link', { name: 'Two' })).toBeVisible()
})
