/*
 * Runs whole screens in a real browser page against a fake clock and a fake server, and checks
 * them by what a viewer would notice: the texts, the focus, the requests sent and the calls to the
 * host. `open` sets up one screen, and a test then moves time on with `pass`, presses keys and
 * looks again. Since answers and timers wait for that clock, a test can put a key press between a
 * request and its answer. Answers are often taken from a list one by one, so what is left in it
 * tells how many requests came.
 */
import './module.css'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { ScreenHost } from '../host.ts'
import { createScope } from '../scope.ts'
import { type Asked, fakeClock, press, railLink, serve, shellFor } from '../testing.ts'
import { libraryRevision, onHub } from './changes.ts'
import { browseHost, screenOf } from './screens.ts'

/**
 * The clock and the server have to be in place before the screen is opened, because it starts to
 * load at once. The scope is ended after the test, so that a screen does not live on into the next
 * one.
 */
function open(routeId: string, answer: (asked: Asked) => unknown, id = '', overrides: Partial<ScreenHost> = {}) {
  const pass = fakeClock()
  const asked = serve(answer)
  const shell = shellFor(overrides)
  const { own, live, end } = createScope()
  onTestFinished(end)
  // The grid takes its number of columns from this width; 1000 pixels give the four that the tests
  // below count with.
  shell.main.style.width = '1000px'
  screenOf(routeId)({ main: shell.main, host: browseHost(shell.host, 'en'), id, own, live })
  const textsOf = (selector: string) => [...shell.main.querySelectorAll(selector)].map((each) => each.textContent)
  return { ...shell, pass, asked, textsOf }
}

const film = (n: number, some = {}) => ({ id: `f${n}`, kind: 'film', name: `Film ${n}`, ...some })
/**
 * An answer that comes late: it waits for the fake clock, so it arrives when `pass` has moved on
 * by `ms`.
 */
const after = <T>(ms: number, value: T) => new Promise<T>((resolve) => setTimeout(resolve, ms, value))
const focused = () => document.activeElement?.textContent

test.for([
  [409, ['Choose who is watching in the full version, then come back.']],
  [404, ['This title is not available.']],
  [500, ['This screen could not be loaded. Check the connection and try again.', 'Try again']],
] as const)('a screen that is refused with %i says why', async ([status, notice]) => {
  const { pass, textsOf } = open('home', () => status)
  await pass()
  expect(textsOf('.notice > *')).toEqual(notice)
})

// The music row has no heading of its own, the album has no link, and the third row names one
// title twice: of four entries a single card remains. The failed first answer leaves the focus on
// the retry button, which is why a bare Enter loads again.
test('home can be tried again, leaves out what it cannot open and repetitions, and gives its images the grant', async () => {
  const rows = [
    { kind: 'music', items: [{ item: film(1) }] },
    { kind: 'friends', items: [{ item: film(2, { kind: 'album' }) }] },
    { kind: 'new_films', items: [{ item: film(3, { image: { ref: 'p/3' } }) }, { item: film(3) }] },
  ]
  const answers = [500, { rows }]
  const { main, pass, textsOf } = open('home', () => answers.shift(), '', { enter: false, imageGrant: () => 'x' })
  // Set before time moves on, thus before the answer is drawn and the image is made.
  const sources = vi.spyOn(HTMLImageElement.prototype, 'setAttribute')
  await pass()
  press('Enter')
  await pass()
  expect([textsOf('h2'), textsOf('.name'), main.querySelector('.notice')]).toEqual([['New in films'], ['Film 3'], null])
  expect(focused()).toBe('Film 3')
  expect(sources).toHaveBeenCalledWith('src', 'https://media.example/api/v1/img/p%2F3?w=240&g=x')
})

test('a removal keeps the focus while it runs and can be repeated; an empty home leaves the focus to the rail', async () => {
  const homes = [{ rows: [{ kind: 'continue', items: [{ item: film(1) }] }] }, { rows: [] }]
  // A bare number is the status of the answer: the first removal fails, the second succeeds.
  const removals = [500, 204]
  const { host, pass, textsOf } = open('home', ({ path }) =>
    path.startsWith('/me/home') ? homes.shift() : after(100, removals.shift()),
  )
  railLink(host.focus)
  await pass()
  // Down reaches the options button, Enter opens the panel and moves the focus to the removal, and
  // the next Enter starts it. The last one falls into the running call; that 204 is still in the
  // list afterwards shows that it sent nothing.
  press('ArrowDown', 'Enter', 'Shift', 'Enter', 'Enter')
  await pass(100)
  expect([focused(), textsOf('[role=alert]'), removals]).toEqual([
    'Remove from Continue watching',
    ['Could not remove this title. Try again.'],
    [204],
  ])
  // Without another key in between it would be the second half of a double press.
  press('Shift', 'Enter')
  // The removal succeeds this time and home is loaded again, now with no rows. Nothing in the
  // screen can take the focus, so it goes to the rail.
  await pass(100)
  expect([focused(), textsOf('.notice')]).toEqual(['Rail', ['Nothing to show yet. Open Films or Series to start.']])
})

test.for([
  ['a card', 'home'],
  ['the search field', 'search'],
] as const)('a Back that was held before the focus came to %s leaves nothing more', async ([, routeId]) => {
  const { host, pass } = open(routeId, () => ({ rows: [{ kind: 'new_films', items: [{ item: film(1) }] }] }))
  const leave = vi.fn(() => true)
  onTestFinished(host.focus.pushBack(leave))
  await pass()
  const pressBack = (repeat: boolean) =>
    document.activeElement?.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Escape', repeat, bubbles: true, cancelable: true }),
    )
  // A key held down since the screen before repeats into this one. The repeat must not leave the
  // screen, while a fresh press must do so once.
  pressBack(true)
  expect(leave).not.toHaveBeenCalled()
  pressBack(false)
  expect(leave).toHaveBeenCalledOnce()
})

// The slow answer to "old" arrives after the one to "new" and must not replace it. "ne" stands for
// only 100 ms and is never asked for, and the space after "new" is cut off before the request.
test('search draws only the answer to the latest text, and Show more hands the focus to what it brought', async () => {
  const { main, host, pass, asked, textsOf } = open('search', ({ path }) => {
    if (path.includes('q=old')) return after(2000, { items: [{ item: film(0) }] })
    // A page that holds nothing but music is passed over.
    if (path.includes('cursor=c')) return { items: [{ item: film(9, { kind: 'album' }) }], next_cursor: 'd' }
    return path.includes('cursor') ? { items: [{ item: film(2) }] } : { items: [{ item: film(1) }], next_cursor: 'c' }
  })
  const field = main.querySelector('input') as HTMLInputElement
  for (const [value, ms] of [
    ['old', 300],
    ['ne', 100],
    ['new ', 3000],
  ] as const) {
    field.value = value
    field.dispatchEvent(new Event('input'))
    await pass(ms)
  }
  host.focus.focusItem('main:more')
  // One press makes two requests: the page at `c` has nothing to show, so the one at `d` is
  // fetched as well, and the focus lands on its first title.
  press('Enter')
  await pass()
  expect(asked.map(({ path }) => path.slice('/search?q='.length))).toEqual([
    'old&limit=30',
    'new&limit=30',
    'new&limit=30&cursor=c',
    'new&limit=30&cursor=d',
  ])
  expect([textsOf('.results a, .results button'), focused()]).toEqual([['Film 1', 'Film 2'], 'Film 2'])
})

describe('a title', () => {
  test('pressed again right after a stop plays from the new position, and the list behind it is out of date', async () => {
    let position_s = 754
    const before = libraryRevision()
    const { host, pass, stopPlayback } = open('film', () => film(1, { watch: { position_s } }), 'f1')
    await pass()
    expect(focused()).toBe('Continue from 12:34')
    // Forty minutes of playback: 754 + 2400 = 3154 seconds, which reads 52:34.
    await pass(2_400_000)
    stopPlayback(
      after(500, 3154).then((saved) => {
        position_s = saved
      }),
    )
    // Pressed while the new position is still being saved. Playing at once would start from 754,
    // so the press has to wait for the save and for the title to be read again.
    press('Enter')
    await pass(500)
    expect([focused(), vi.mocked(host.play).mock.calls]).toEqual(['Continue from 52:34', [['f1', 3154]]])
    // A `Listing` compares this number with the one it was loaded at, so a higher one makes it
    // stale.
    expect(libraryRevision()).toBeGreaterThan(before)
  })

  test('that has stood for long plays from where another device has come to since', async () => {
    let position_s = 754
    const { host, pass } = open('film', () => film(1, { watch: { position_s } }), 'f1')
    await pass(600_000)
    // Changes only what the server would answer; the screen gets no word of it and has to ask when
    // it is pressed.
    position_s = 3154
    press('Enter')
    await pass()
    expect([focused(), vi.mocked(host.play).mock.calls]).toEqual(['Continue from 52:34', [['f1', 3154]]])
  })

  test('that has stood for long starts what was tapped, and nothing for a tap beside its buttons', async () => {
    const { main, host, pass } = open('film', () => film(1, { watch: { position_s: 754 } }), 'f1')
    await pass(600_000)
    // The heading is no button. Even after a long stand, a tap on it must not set off the focused
    // Continue button.
    main.querySelector('h1')?.click()
    await pass()
    expect(host.play).not.toHaveBeenCalled()
    await pass(600_000)
    // Safari leaves the focus where it was.
    main.querySelector<HTMLElement>('.choices :last-child')?.click()
    await pass()
    // Position 0 shows that the tapped button was followed; the focused one would have played from
    // 754.
    expect(vi.mocked(host.play).mock.calls).toEqual([['f1', 0]])
  })

  test('keeps the chosen season and the focused episode through a playback', async () => {
    const episode = (season_number: number, watch?: object) => ({
      id: `e${season_number}`,
      kind: 'episode',
      name: 'Pilot',
      season_number,
      episode_number: 1,
      watch,
    })
    // Looked up by the whole path, so the answers can be swapped during the test.
    const answers: Record<string, unknown> = {
      '/items/s': { id: 's', kind: 'series', name: 'Tide', next_episode_id: 'e2' },
      '/items/s/children': { items: [0, 2].map((n) => ({ id: `s${n}`, kind: 'season', season_number: n })) },
      '/items/s0/children': { items: [episode(0)] },
      '/items/s2/children': { items: [episode(2, { position_s: 3 })] },
    }
    const play = async () => 'busy' as const
    const { host, pass, textsOf, stopPlayback } = open('series', ({ path }) => answers[path], 's', { play })
    await pass()
    expect([focused(), textsOf('[aria-pressed=true]')]).toEqual(['Continue 2×1 from 0:03', ['Season 2']])
    // Chooses the specials, then tries to play their episode, which the host refuses as busy.
    // Shift keeps the two Enters from counting as a double press.
    for (const id of ['main:s0', 'main:e0']) {
      host.focus.focusItem(id)
      press('Shift', 'Enter')
    }
    // The playback that ends has changed the episode. The new drawing must show that and still
    // keep the season, the focus and the error.
    answers['/items/s0/children'] = { items: [episode(0, { watched: true })] }
    stopPlayback(Promise.resolve())
    await pass()
    expect([focused(), ...textsOf('[aria-pressed=true], [role=alert]')]).toEqual([
      '1. Pilot✓Watched',
      'Playback failed',
      'Specials',
    ])
  })

  test('of the catalogue stays through a failed look-up and gives way to the one in the library', async () => {
    const title = {
      ref: 'tmdb:film:1',
      kind: 'film',
      name: 'A',
      runtime_minutes: 95,
      age_label: 'PG',
      score: 8,
      crew: [{ job: 'Director', name: 'Ada' }],
      request: { status: 'available' },
    }
    // One answer for each look-up: the title is shown, the next look-up fails and changes nothing,
    // and the third says that the title is now in the library.
    const answers = [title, 500, { ...title, in_library: { item_id: 'a/b' } }]
    const { host, pass, textsOf } = open('film', () => answers.shift(), title.ref)
    await pass(5000)
    expect(textsOf('.info p')).toEqual(['1h 35m · PG · ★\u00a08.0', 'Available', 'Directed by Ada'])
    await pass(5000)
    expect(host.go).toHaveBeenCalledWith('/film/a%2Fb', true)
  })
})

describe('the grid', () => {
  function openGrid(titles: () => object[], delay = 0) {
    scrollTo(0, 0)
    return open('libraryFilms', ({ path }) => {
      if (path === '/libraries') return { items: [{ id: 'films', name: 'Films', kind: 'movies' }] }
      const query = new URL(path, location.href).searchParams
      // An empty answer counts as an arrival, since `hasArrival` only looks for a request on the
      // first item.
      if (query.has('ref')) return { items: [] }
      // The cursor is simply the index of the next title, and a missing one gives 0. Of 1000
      // titles the page from 60 leads on to "120", while the one from 960 is the last.
      const [all, from] = [titles(), Number(query.get('cursor'))]
      const next_cursor = from + 60 < all.length ? String(from + 60) : undefined
      return after(delay, { items: all.slice(from, from + 60), total: all.length, next_cursor })
    })
  }
  const films = (count: number) => Array.from({ length: count }, (_, n) => film(n))

  test('keeps few cards in the page and loses no press that runs ahead of its pages', async () => {
    const { main, pass } = openGrid(() => films(1000), 100)
    await pass(100)
    // The height is right after one page of 60, because it follows from the total: 1000 titles in
    // four columns make 250 rows of 392 pixels.
    expect(main.querySelector('.vgrid')?.clientHeight).toBe(250 * 392)
    // Fifty rows down is title 200, on the fourth page, while just the first has loaded. The
    // presses have to be remembered until the other three have come, 100 ms each.
    press(...Array(50).fill('ArrowDown'))
    await pass(1000)
    expect(focused()).toBe('Film 200')
    expect(main.querySelectorAll('.card').length).toBeLessThan(40)
  })

  test('keeps its cards in order on the way up, and Left from the first column goes to the rail', async () => {
    const { main, host, pass } = openGrid(() => films(60))
    railLink(host.focus)
    await pass()
    // Twelve rows down and six up end in row 6, whose first title is 6 × 4 = 24. Cards added on
    // the way up must go in before the others, or the order in the page would be wrong.
    press(...Array(12).fill('ArrowDown'), ...Array(6).fill('ArrowUp'))
    const numbers = [...main.querySelectorAll('.card')].map((card) => Number(card.textContent?.slice('Film '.length)))
    expect(numbers).toEqual([...numbers].sort((a, b) => a - b))
    press('ArrowRight', 'ArrowLeft')
    expect(focused()).toBe('Film 24')
    press('ArrowLeft')
    expect(focused()).toBe('Rail')
  })

  test('keeps the focus off the rail while its first titles load, so that a press meanwhile leads to them', async () => {
    const { host, pass } = openGrid(() => films(5), 100)
    railLink(host.focus)
    await pass()
    expect(focused()).not.toBe('Rail')
    // Pressed before there is any card. It must lead to the first title and not a row further, to
    // Film 4.
    press('ArrowDown')
    await pass(100)
    expect(focused()).toBe('Film 0')
  })

  test('places its cells again when the columns change', async () => {
    const { main, pass } = openGrid(() => films(5))
    await pass()
    main.style.width = '500px'
    dispatchEvent(new Event('resize'))
    await pass(20)
    // At 500 pixels two columns fit, so five cards take three rows, with steps of 220 across and
    // 392 down.
    const places = [...main.querySelectorAll<HTMLElement>('.vgrid > *')].map((box) => [box.offsetLeft, box.offsetTop])
    expect(places.join(' ')).toBe('0,0 220,0 0,392 220,392 0,784')
  })

  test('shows each step of a request on its card, without asking for the titles again', async () => {
    const requested = film(9, { catalog_ref: 'tmdb:film:9', request: { status: 'searching' } })
    const { pass, asked, textsOf } = openGrid(() => [requested, ...films(500)])
    await pass()
    const before = asked.length
    for (const progress of [0.1, 0.2, 0.3]) {
      onHub({ type: 'request.update', data: { id: '1', ref: 'tmdb:film:9', state: 'downloading', progress } })
      await pass(300)
    }
    // The card shows the last step, and the number of requests has not grown: the updates were
    // written into the titles already loaded.
    expect([textsOf('.request'), asked.length]).toEqual([['Downloading 30 %'], before])
  })

  test('follows changes of the library with the focus on its title', async () => {
    const requested = (status: string) => film(0, { catalog_ref: 'tmdb:film:0', request: { status } })
    let titles = [requested('searching')]
    const { pass, textsOf } = openGrid(() => titles)
    await pass()
    const link = document.activeElement
    titles = [requested('available')]
    onHub({ type: 'request.removed' })
    await pass(300)
    // The same element must still hold the focus, not a new card with the same text. The status
    // and the name have no space between them in `textContent`.
    expect([document.activeElement === link, focused()]).toEqual([true, 'AvailableFilm 0'])

    // Nothing tells of its arrival: the grid asks.
    titles = [...films(50).slice(1), film(0, { catalog_ref: 'tmdb:film:0' })]
    // Long enough for the grid to look up the title marked available and then load the list again.
    // The title now comes last of 50 and without a request, but its `catalog_ref` keeps its key
    // the same, so the focus can follow it there.
    await pass(5000)
    expect([focused(), textsOf('[role=status]')]).toEqual(['Film 0', ['Titles: 50']])
  })
})
