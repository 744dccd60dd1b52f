/*
 * Drives the whole title screen of a series in a browser against a stubbed server. The tests
 * follow the "Watch" link as its answer ages, the focus and layout while data is read again, the
 * missing seasons, and the watched marks from the click to the request or the offline queue. Most
 * of them replace single routes of serve and then call open, which goes to the series and waits
 * for its first episode. Variables that the routes read let a test change the server's mind
 * halfway.
 */
import { createRawSnippet, flushSync } from 'svelte'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { noteWatched, setOpenVideo } from '#core/app/video.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { itemMenu } from '#core/shell/item-menu.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { watchAs } from '#core/testing/viewer.ts'
import Sheet from '#core/ui/Sheet.svelte'
import { offline } from '#offline/offline.svelte.ts'
import { applyWatchedOverride, setWatchedOverride } from '../../actions/overrides.svelte.ts'
import type { LibraryItem, LibraryItemDetail } from '../../records.ts'
import TitleScreen from '../Title.svelte'

await i18n.ready()
await i18n.ensure('browse', 'discover')

const season = (season_number: number): LibraryItem => ({
  id: `s${season_number}`,
  kind: 'season',
  name: season_number ? `Season ${season_number}` : 'Specials',
  season_number,
})
/**
 * The run time of 1200 seconds is what the page shows as "20m".
 */
const episode = (season_number: number, episode_number: number, more: Partial<LibraryItem> = {}): LibraryItem => ({
  id: `s${season_number}e${episode_number}`,
  kind: 'episode',
  name: `Part ${episode_number}`,
  season_number,
  episode_number,
  runtime_s: 1200,
  ...more,
})

/** A server with a series of two seasons and specials that keeps what is marked. */
function serve({
  detail = {},
  more = {},
}: {
  detail?: Partial<LibraryItemDetail>
  more?: Record<string, unknown>
} = {}) {
  const watched = new Set<string>()
  // Gives back a function, so the list is built anew for each request and carries the marks made
  // until then.
  const list = (number: number, count: number) => () => ({
    items: Array.from({ length: count }, (_, i) => {
      const one = episode(number, i + 1)
      return watched.has(one.id) ? { ...one, watch: { watched: true } } : one
    }),
  })
  const mark = (id: string) => () => void watched.add(id)
  // The routes of a test come last and replace the ones above them. Season 3 is listed but has no
  // episodes, so by default it does not appear among the seasons.
  return answerApi({
    'GET /items/tide': { id: 'tide', kind: 'series', name: 'Tide', ...detail },
    'GET /items/tide/children': { items: [season(0), season(1), season(2), season(3)] },
    'GET /items/s0/children': list(0, 1),
    'GET /items/s1/children': list(1, 2),
    'GET /items/s2/children': list(2, 3),
    'GET /items/s3/children': list(3, 0),
    'POST /items/s1e1/watched': mark('s1e1'),
    ...more,
  })
}

/**
 * Waits for a heading that needs the episodes, so tests begin with a loaded page. A test that
 * looks at the time before that has to render the screen itself.
 */
async function open() {
  router.go('/series/tide')
  const screen = await render(TitleScreen, { route: router.route })
  await expect.element(screen.getByRole('heading', { name: '1. Part 1' })).toBeVisible()
  // Runs of white space become one space, so the layout of the markup does not matter to the
  // comparisons.
  const texts = (selector: string) =>
    [...screen.container.querySelectorAll(selector)].map((element) => element.textContent?.replace(/\s+/g, ' ').trim())
  const seen = () => texts('li.watched h3')
  return { ...screen, texts, seen }
}

beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue()
})

describe('a series', () => {
  test('goes on with the episode that is next by now, however long its page has stood open', async () => {
    let next_episode_id = 's1e1'
    serve({ more: { 'GET /items/tide': () => ({ id: 'tide', kind: 'series', name: 'Tide', next_episode_id }) } })
    const { getByRole } = await open()
    const play = (code: string) => getByRole('link', { name: `Watch ${code}`, exact: true })
    await expect.element(play('1×01')).toBeVisible()

    next_episode_id = 's1e2'
    // Coming back to the tab makes the page read the series again.
    document.dispatchEvent(new Event('visibilitychange'))
    await expect.element(play('1×02')).toBeVisible()

    next_episode_id = 's2e1'
    // Moves the clock on by six minutes, after which the page no longer relies on its last answer.
    // The link still says 1×02, but the press asks first and leads to 2×01.
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 360_000)
    await play('1×02').click()
    await vi.waitFor(() => expect(router.path).toBe('/play/s2e1'))
  })

  test('does not begin to play under a sheet that was opened while the server looked for the next episode', async () => {
    const answer = deferred()
    let until: Promise<void> | undefined
    const item = { id: 'tide', kind: 'series', name: 'Tide', next_episode_id: 's1e1' }
    // While until is unset the item is answered at once. Once it is set, the reading hangs until
    // the test resolves it.
    serve({ more: { 'GET /items/tide': () => until?.then(() => item) ?? item } })
    const { getByRole } = await open()
    until = answer.promise
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 360_000)
    const watch = getByRole('link', { name: 'Watch 1×01', exact: true })
    await watch.click()
    // Shows that the press is waiting for the server. The sheet has to open during this time for
    // the test to mean anything.
    await expect.element(watch).toHaveAttribute('aria-busy', 'true')
    const children = createRawSnippet(() => ({ render: () => '<p>More</p>' }))
    await render(Sheet, { title: 'More', onclose: () => {}, children })
    answer.resolve()
    // Only when the link is no longer busy has the press been decided, so the path may be checked
    // after this and not before.
    await expect.element(watch).not.toHaveAttribute('aria-busy')
    expect(router.path).toBe('/series/tide')
  })

  test('leads whoever has watched on to the episode after that, also in the next season', async () => {
    // Filled in as the test goes on. Both seasons read from it, and an episode without an entry
    // has no progress.
    const watch = new Map<string, LibraryItem['watch']>()
    const list = (number: number) => () => ({
      items: [1, 2].map((n) => episode(number, n, { watch: watch.get(`s${number}e${n}`) ?? {} })),
    })
    serve({ more: { 'GET /items/s1/children': list(1), 'GET /items/s2/children': list(2) } })
    const main = document.body.appendChild(document.createElement('main'))
    onTestFinished(() => main.remove())
    const show = () => render(TitleScreen, { target: main, props: { route: router.route } })
    router.go('/series/tide')
    const { getByRole, unmount } = await show()
    const last = getByRole('link', { name: 'Watch episode 2' })
    await expect.element(last).toBeVisible()
    // Only a keyboard's focus comes back.
    await userEvent.keyboard('{Tab}')
    // Follows a key press, so this focus counts as one set by keyboard and is restored on the way
    // back.
    last.element().focus()
    router.go('/play/s1e2')
    await unmount()

    history.back()
    await vi.waitFor(() => expect(router.path).toBe('/series/tide'))
    await show()
    await expect.element(last).toHaveFocus()
    watch.set('s1e2', { watched: true })
    // Tells the page that something was watched, which makes it read the episodes again and find
    // s1e2 done.
    noteWatched()
    const next = getByRole('link', { name: 'Watch episode 1' })
    // The focus has moved on from the last episode of season 1 to the first one of season 2.
    await expect.element(next).toHaveFocus()
    await expect.element(next).toHaveAttribute('href', '/play/s2e1')

    // Who goes on by themselves stays where they are.
    await userEvent.keyboard('{Tab}')
    // The same change as before, but the user has moved the focus with Tab since, so the page must
    // leave it alone.
    watch.set('s2e1', { watched: true })
    noteWatched()
    await expect.element(getByRole('link', { name: 'Watch episode 1, Watched' })).toBeVisible()
    await expect.element(getByRole('link', { name: 'Watch episode 2' })).not.toHaveFocus()
  })

  test('that was never begun starts with its first numbered season', async () => {
    serve({ more: { 'GET /items/s1/children': { items: [episode(1, 1, { watch: { position_s: 60 } })] } } })
    const { getByRole, texts } = await open()
    // The server names no next episode, so the link asks for the start, even though the episode
    // holds 60 seconds of progress.
    await expect.element(getByRole('link', { name: 'Watch 1×01' })).toHaveAttribute('href', '/play/s1e1?t=0')
    // Season 3 is left out because it is empty, and the specials stand after the numbered seasons.
    expect(texts('fieldset button')).toEqual(['Season 1', 'Season 2', 'Specials'])
  })

  test('starts over only when the server has said so since an episode was last played', async () => {
    const item = { id: 'tide', kind: 'series', name: 'Tide' }
    // Either the item itself or a promise of it. With a promise, the reading stays open for as
    // long as the test wants.
    let answer: unknown = item
    let position_s = 60
    serve({
      more: {
        'GET /items/tide': () => answer,
        'GET /items/s1/children': () => ({ items: [episode(1, 1, { watch: { position_s } })] }),
      },
    })
    const show = () => render(TitleScreen, { route: router.route })
    router.go('/series/tide')
    const { getByRole, getByText, unmount } = await show()
    const watch = getByRole('link', { name: 'Watch 1×01' })
    const leadsTo = () => {
      // Applies pending state changes at once, so the address read next belongs to the present
      // state and not to the one before.
      flushSync()
      return watch.element().getAttribute('href')
    }
    await expect.element(watch).toHaveAttribute('href', '/play/s1e1?t=0')
    router.go('/home')
    await unmount()

    const late = deferred<unknown>()
    answer = late.promise
    history.back()
    await vi.waitFor(() => expect(router.path).toBe('/series/tide'))
    const again = await show()
    // The new reading hangs, so this comes from what was remembered of the first visit. Nothing
    // has been played since, and starting over is still right.
    expect(leadsTo()).toBe('/play/s1e1?t=0')
    setOpenVideo('s1e1')
    // Once the episode is open in the player, the remembered answer is older than the playing, and
    // the link stops asking for the start.
    expect(leadsTo()).toBe('/play/s1e1')
    router.go('/play/s1e1')
    await again.unmount()

    history.back()
    await vi.waitFor(() => expect(router.path).toBe('/series/tide'))
    setOpenVideo()
    await show()
    // Closing the video does not bring the old answer back into force. Only a new one from the
    // server can do that.
    expect(leadsTo()).toBe('/play/s1e1')
    // It may still answer as before it knows how far that was watched.
    answer = item
    document.dispatchEvent(new Event('visibilitychange'))
    await expect.poll(leadsTo).toBe('/play/s1e1?t=0')
    answer = late.promise
    position_s = 600
    noteWatched()
    // The episodes have been read again and show 600 seconds, while the answer about the series is
    // still held back. Until that arrives the link must not lead to the start.
    await expect.element(getByText('stopped at 10m')).toBeVisible()
    expect(leadsTo()).toBe('/play/s1e1')
    // This answer was asked for after the last playing, so its word on starting over counts again.
    late.resolve(item)
    await expect.poll(leadsTo).toBe('/play/s1e1?t=0')
  })

  test('goes on with the episode that was begun, and shows its season', async () => {
    // Half seen: 600 of 1200 seconds. The server also names this episode as the next one.
    const begun = episode(2, 2, { watch: { position_s: 600, duration_s: 1200 } })
    const thread = [{ from_s: 0, to_s: 600, device: 'Phone' }]
    serve({
      detail: { next_episode_id: 's2e2' },
      more: {
        'GET /items/s2/children': { items: [episode(2, 1), begun] },
        'GET /items/s2e2': { ...begun, thread },
      },
    })
    const { getByRole, texts } = await open()
    // The address carries no start time, unlike that of a series to be started over.
    await expect.element(getByRole('link', { name: 'Continue 2×02' })).toHaveAttribute('href', '/play/s2e2')
    await expect.element(getByRole('img', { name: 'Watch thread' })).toBeVisible()
    expect(texts('.chosen')).toEqual(['Season 2'])
    // The first episode shows only its length; the begun one adds 600 seconds as "10m".
    expect(texts('li .detail')).toEqual(['20m', '20m, stopped at 10m'])
  })

  test.each([0, 60])('lets nothing move to where "More" stands (begun for %i s)', async (position_s) => {
    // Holds the episodes back, so the button can be measured before they are there and again
    // after.
    const children = deferred<object>()
    serve({
      detail: { next_episode_id: 's1e1' },
      more: {
        'GET /items/tide/children': () => children.promise,
        'GET /items/s1/children': { items: [episode(1, 1, { watch: { position_s } })] },
      },
    })
    router.go('/series/tide')
    const { getByRole } = await render(TitleScreen, { route: router.route })
    const more = getByRole('button', { name: 'More', exact: true }).first()
    await expect.element(more).toBeVisible()
    const { x, y } = more.element().getBoundingClientRect()
    children.resolve({ items: [season(1)] })
    await expect.element(getByRole('link', { name: /1×01$/ })).toBeVisible()
    // The link that came in has a different text for a begun episode than for a fresh one, and
    // neither may push the button aside.
    expect(more.element().getBoundingClientRect()).toMatchObject({ x, y })
  })

  test('keeps its episodes and its thread in place while it is read again, and when that fails', async () => {
    const begun = (position_s: number) => episode(1, 1, { watch: { position_s, duration_s: 1200 } })
    const thread = [{ from_s: 0, to_s: 600, device: 'Phone' }]
    let position = 600
    let children: unknown = { items: [season(1)] }
    // Is never resolved, so the second reading of the episode stays open to the end of the test.
    const late = deferred<object>()
    const sent = serve({
      detail: { next_episode_id: 's1e1' },
      more: {
        'GET /items/tide/children': () => children,
        'GET /items/s1/children': () => ({ items: [begun(position)] }),
        'GET /items/s1e1': () => (position === 600 ? { ...begun(600), thread } : late.promise),
      },
    })
    const { container, getByRole, getByText } = await open()
    const shown = getByRole('img', { name: 'Watch thread' })
    await expect.element(shown).toBeVisible()
    position = 900
    noteWatched()
    await expect.element(getByText('20m, stopped at 15m')).toBeVisible()
    // The second request must have gone out first; otherwise the next check would only see the
    // thread from before the reading.
    await expect.poll(() => sent.filter(({ call }) => call === 'GET /items/s1e1')).toHaveLength(2)
    expect(shown.query()).not.toBeNull()

    children = refusal(503, 'unavailable')
    noteWatched()
    // Opening the page made the first of these requests and the two notes of watching made the
    // others, so the third is the refused one.
    await expect.poll(() => sent.filter(({ call }) => call === 'GET /items/tide/children')).toHaveLength(3)
    // With nothing busy any more the failure has been dealt with, and the episodes must still be
    // there.
    await expect.poll(() => container.querySelector('[aria-busy=true]')).toBeNull()
    expect(getByRole('heading', { name: '1. Part 1' }).query()).not.toBeNull()
  })

  test('hands its menu the seasons and episodes that a link may share', async () => {
    serve()
    const { getByRole } = await open()
    await getByRole('button', { name: 'Actions for Part 2' }).click()
    // The subject names the series as parent and the season beside it, and its name is put
    // together from series, numbers and title.
    expect(itemMenu.request).toMatchObject({
      subject: { id: 's1e2', parentId: 'tide', seasonId: 's1', name: 'Tide, 1×02 · Part 2' },
    })
    await getByRole('button', { name: 'More' }).first().click()
    expect(itemMenu.request).toMatchObject({ subject: { id: 'tide' } })
    // A season comes directly before its own episodes, as the first two entries show.
    expect((itemMenu.request as { scope: object[] }).scope.slice(0, 2)).toEqual([
      { id: 's1', name: 'Season 1' },
      { id: 's1e1', name: 'Season 1, 1×01 · Part 1' },
    ])
  })

  test('whose episodes do not load offers to try again and gives the focus back', async () => {
    let children: unknown = refusal(500, 'internal')
    serve({ more: { 'GET /items/tide/children': () => children } })
    router.go('/series/tide')
    const { getByRole } = await render(TitleScreen, { route: router.route })
    await expect.element(getByRole('alert')).toHaveTextContent('The episodes did not load.')
    await getByRole('button', { name: 'Try again' }).click()
    // The second failure has to be reported like the first, since the same refusal is still in
    // place.
    await expect.element(getByRole('alert')).toHaveTextContent('The episodes did not load.')
    // The focus must return to the button after another failure, or a keyboard user would lose
    // their place.
    await expect.element(getByRole('button', { name: 'Try again' })).toHaveFocus()
    children = { items: [season(1)] }
    await getByRole('button', { name: 'Try again' }).click()
    // After a success there is no button left to focus, so the heading of the episodes takes its
    // place.
    await expect.element(getByRole('heading', { name: 'Episodes' })).toHaveFocus()
  })
})

describe('missing seasons', () => {
  const known = { ref: 'tmdb:series:1', kind: 'series', name: 'Tide', in_library: { item_id: 'tide' } }

  test('stand among the others, can be requested unless they are on their way, and come in when they arrive', async () => {
    // Both seasons are missing, but only the third has a request that is under way.
    let missing = { missing_seasons: [3, 4], season_requests: { 3: { status: 'searching' } } }
    let third: LibraryItem[] = []
    const sent = serve({
      more: {
        'GET /discover/library/tide': () => ({ ...known, ...missing }),
        'GET /requests/access': { series: { mode: 'auto' }, uhd: { mode: 'none' }, available: { series: true } },
        'GET /items/s3/children': () => ({ items: third }),
      },
    })
    const { getByRole, texts } = await open()
    // The third season shows the state of its request and offers no button for another, while the
    // fourth can be requested. Both stand in the order of their numbers, before the specials.
    await vi.waitFor(() =>
      expect(texts('fieldset > div > div')).toEqual([
        'Season 1',
        'Season 2',
        'Season 3 · Missing Searching',
        'Request season 4',
        'Specials',
      ]),
    )
    // The third season arrives: it leaves the list of missing ones and its episodes can be read
    // from the library.
    missing = { missing_seasons: [4], season_requests: { 3: { status: 'available' } } }
    third = [episode(3, 1)]
    // Taken before the change is reported, so the count at the end proves that the page asked the
    // server again.
    const before = sent.length
    await getByRole('button', { name: 'More' }).first().click()
    ;(itemMenu.request as { onchange: () => void }).onchange()
    await expect.element(getByRole('button', { name: 'Season 3' })).toBeVisible()
    expect(sent.length).toBeGreaterThan(before)
  })
})

describe('a watched mark', () => {
  const mark = 'Mark watched'

  test('shows at once and is known to the cards, also where an older mark said otherwise', async () => {
    const sent = serve()
    const { getByRole, seen } = await open()
    // An older mark on the whole series says the opposite of the one that is about to be made on
    // an episode.
    setWatchedOverride('tide', false)
    await getByRole('button', { name: mark }).first().click()
    expect(seen()).toEqual(['1. Part 1'])
    // After the mark the series itself is read again, and that is the last request.
    await vi.waitFor(() => expect(sent.at(-1)?.call).toBe('GET /items/tide'))
    const subject = { kind: 'episode', name: '' } as const
    expect(applyWatchedOverride({ ...subject, id: 's1e1' }).watch).toEqual({ watched: true })
    // Six episodes are the one special, two of season 1 and three of season 2.
    const series = { id: 'tide', kind: 'series', name: '', episodeCount: 6, episodesWatched: 1 } as const
    // The very same object comes back, which means that the older mark on the series no longer
    // changes anything.
    expect(applyWatchedOverride(series)).toBe(series)
  })

  test('of a season is one request, and what the server refuses is taken back', async () => {
    // Holds the answer, so the page can be looked at while the server has not yet decided.
    const answer = deferred<Response>()
    const sent = serve({ more: { 'POST /items/s1/watched': () => answer.promise } })
    const { getByRole, seen } = await open()
    await getByRole('button', { name: 'Mark the season watched' }).click()
    // Both episodes of season 1 are shown as watched before there is any answer.
    expect(seen()).toHaveLength(2)
    answer.resolve(refusal(500, 'internal'))
    await expect.element(getByRole('alert')).toHaveTextContent('The mark was not saved. Try again.')
    // The refusal takes both marks back, not just one.
    await vi.waitFor(() => expect(seen()).toHaveLength(0))
    // One request covers the season; its episodes are not sent one by one.
    expect(sent.filter(({ call }) => call.startsWith('POST'))).toHaveLength(1)
  })

  test.each([
    ['is kept for later where the device can', { supported: true, status: 'ready' }, 1],
    ['is not called saved where nothing can keep it', { supported: false, status: 'unavailable' }, 0],
    ['nor where the store did not open', { supported: true, status: 'unavailable' }, 0],
  ] as const)('without an answer %s', async (_, able, kept) => {
    watchAs()
    serve({
      more: {
        'POST /items/s1e1/watched': () => {
          // A failed fetch rejects with a TypeError, so this stands for no answer at all, unlike a
          // refusal by the server.
          throw new TypeError('no network')
        },
      },
    })
    const queue = vi.spyOn(offline, 'queue').mockResolvedValue(true)
    const { getByRole } = await open()
    // Set only after the page has opened, so it loads as usual and just the mark meets these
    // conditions.
    vi.spyOn(offline, 'supported', 'get').mockReturnValue(able.supported)
    vi.spyOn(offline, 'status', 'get').mockReturnValue(able.status)
    await getByRole('button', { name: mark }).first().click()
    // The mark is queued together with the id of the profile that made it.
    if (kept) await vi.waitFor(() => expect(queue).toHaveBeenCalledWith({ kind: 'watched', itemId: 's1e1' }, 'p'))
    else await expect.element(getByRole('alert')).toHaveTextContent('The mark was not saved.')
    expect(queue).toHaveBeenCalledTimes(kept)
  })

  test('that still waits when somebody else comes is kept for whoever made it', async () => {
    watchAs()
    // Keeps the first mark under way, so the second has to wait behind it.
    const answer = deferred<undefined>()
    const sent = serve({ more: { 'POST /items/s1e1/watched': () => answer.promise } })
    const queue = vi.spyOn(offline, 'queue').mockResolvedValue(true)
    vi.spyOn(offline, 'supported', 'get').mockReturnValue(true)
    vi.spyOn(offline, 'status', 'get').mockReturnValue('ready')
    const { getByRole } = await open()
    await getByRole('button', { name: mark }).first().click()
    // The first episode no longer offers this button once it is marked, so the same search now
    // finds the second episode.
    await getByRole('button', { name: mark }).first().click()
    // Another profile takes over before the second mark was sent.
    watchAs({}, { id: 'child', kids: true })
    answer.resolve(undefined)
    // The waiting mark goes to the queue under the profile that made it, not under the one now
    // present.
    await vi.waitFor(() => expect(queue).toHaveBeenCalledWith({ kind: 'watched', itemId: 's1e2' }, 'p'))
    // Only the first mark reached the server. Sending the second now would have recorded it for
    // the wrong viewer.
    expect(sent.filter(({ call }) => call.startsWith('POST'))).toHaveLength(1)
  })
})
