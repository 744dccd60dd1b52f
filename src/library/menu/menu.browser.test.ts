/*
 * Renders ItemMenu in a real browser against a faked API and presses its entries by their visible
 * names. `open` does the setup for each test and hands back helpers: the entries in order, a
 * press, and the writes that were sent. Session, profile, server features and route live in shared
 * modules, so they are set anew before each test, while titles get fresh ids because marks on them
 * last. A test ends by looking at the calls, at `onclose` or at the router's path.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { serverMeta } from '#core/app/meta.svelte.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { type Account, session } from '#core/app/session.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import type { ItemMenuRequest, MenuSubject } from '#core/shell/menu-subject.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { offline } from '#offline/offline.svelte.ts'
import { downloadRecord } from '#offline/testing.ts'
import { music } from '#playback/music.ts'
import ItemMenu from './ItemMenu.svelte'

/**
 * `vi.mock` is moved above the imports, so the spy its factory returns has to be made by
 * `vi.hoisted` to exist by then.
 */
const sheet = vi.hoisted(() => vi.fn())
vi.mock('#playback/HandoffSheet.svelte', () => ({ default: sheet }))

// Entries are found by their English words, so the texts must be loaded before the first menu is
// drawn.
await i18n.ready()
await i18n.ensure('browse', 'social', 'discover')
// The page's music player comes with the first command, and stays.
await music.setVolume(1)

let serial = 0
/** Marks outlive a menu, so every test has a title of its own. */
const film = (more: Partial<MenuSubject> = {}): MenuSubject => ({
  id: `film${++serial}`,
  kind: 'film',
  name: 'Salt',
  ...more,
})
/**
 * One minute into ten: begun but not finished, which makes the menu say 'Continue' instead of
 * 'Play'.
 */
const begun = { watch: { position_s: 60, duration_s: 600 } }

/**
 * Sets the account and its single profile in shared state, so a menu that is already open follows
 * the change too.
 */
function signIn(role: Account['role'], kids = false) {
  session.signedIn({ id: 'a', session_id: 's', role } as Account)
  const profile = { id: 'p', name: 'Anna', color: '#fff', kids, has_pin: false, selected: true }
  profileState.set({ items: [profile], max: 1 })
}

beforeEach(() => {
  // Any meta at all keeps the menu from fetching it, and the empty feature list leaves out the
  // file download.
  serverMeta.meta = { features: [] } as never
  signIn('member')
  router.go('/home', true)
})

async function open(
  subject: MenuSubject,
  answers: Parameters<typeof answerApi>[0] = {},
  more: Partial<ItemMenuRequest> = {},
) {
  // A test's own answers come last and so can replace the default one.
  const sent = answerApi({ 'GET /me/private': { item_ids: [] }, ...answers })
  const [onclose, onchange] = [vi.fn(), vi.fn()]
  const screen = await render(ItemMenu, { request: { subject, onchange, ...more }, onclose })
  const dialog = () => screen.container.querySelector('dialog')
  // Reads only the buttons of the menu's own rows. Once a sheet has taken their place the list is
  // empty.
  const entries = () => [...(dialog()?.querySelectorAll('.rows button') ?? [])].map((each) => each.textContent?.trim())
  // Without `exact`, 'Watch later' would also match 'Remove from Watch later'.
  const press = (name: string) => screen.getByRole('button', { name, exact: true }).click()
  // Cuts off the query and leaves out reads, so `calls` lists just the requests that change
  // something.
  const calls = () => sent.map(({ call }) => call.replace(/\?.*/, '')).filter((call) => !call.startsWith('GET'))
  return { ...screen, onclose, onchange, entries, press, calls, sent }
}

test('a begun film offers everything that fits, in order', async () => {
  signIn('admin')
  const menu = await open(film(begun))
  expect(menu.entries()).toEqual([
    'Continue',
    'Watch from the start',
    'Download to Orvan',
    'Mark watched',
    'Watch later',
    'Favourite',
    'Add to list',
    'Recommend',
    'Share a link',
    'Watch on another device',
    'Watch privately',
    'Remove from Continue watching',
    'Prepare optimized versions',
    'Delete from library…',
  ])
  // The menu stays open while the viewer changes from an admin to a member with a child's profile;
  // five of the fourteen entries must go without a new render.
  signIn('member', true)
  await vi.waitFor(() => expect(menu.entries()).toHaveLength(9))
})

test('a mark shows in the next menu, although its opener still has the old title', async () => {
  const subject = film(begun)
  const menu = await open(subject, { [`POST /items/${subject.id}/watched`]: undefined })
  const row = menu.getByRole('button', { name: 'Mark watched' })
  // The second click lands while the first is still at work and is ignored, hence a single POST
  // below.
  await row.dblClick()
  await vi.waitFor(() => expect(menu.onclose).toHaveBeenCalledOnce())
  expect(menu.calls()).toEqual([`POST /items/${subject.id}/watched`])
  expect(menu.onchange).toHaveBeenCalledOnce()
  await menu.unmount()
  // The subject still says 60 seconds and not watched. The mark kept on the client is laid over
  // it, which turns 'Continue' into 'Play' and offers to unmark.
  expect((await open(subject)).entries().slice(0, 3)).toEqual(['Play', 'Download to Orvan', 'Mark unwatched'])
})

test('marks wait for the server and turn around; one it cannot tell of counts as off', async () => {
  const subject = film()
  // Holds back the answer about favourites, so that entry stays disabled while the failed
  // watchlist lookup already counts as off and can be pressed.
  const known = deferred()
  const path = `/me/favourites/${subject.id}`
  const menu = await open(subject, {
    [`GET ${path}`]: () => known.promise,
    [`GET /me/watchlist/${subject.id}`]: refusal(500, 'internal'),
    [`DELETE ${path}`]: refusal(500, 'internal'),
  })
  await expect.element(menu.getByRole('button', { name: 'Favourite' })).toBeDisabled()
  await expect.element(menu.getByRole('button', { name: 'Watch later' })).toBeEnabled()
  // An answer without a body means the title is a favourite, so the entry now offers to remove it.
  known.resolve()
  await menu.press('Remove from Favourites')
  await expect.element(menu.getByRole('alert')).toHaveTextContent('That did not work. Try again.')
  // The refused DELETE must leave the mark as it was: the entry keeps its name and can be tried
  // again.
  await expect.element(menu.getByRole('button', { name: 'Remove from Favourites' })).toBeEnabled()
  expect(menu.onclose).not.toHaveBeenCalled()
})

test('a screen of its own hears that a title was put on the watchlist or taken off', async () => {
  for (const on of [true, false]) {
    const subject = film()
    const path = `/me/watchlist/${subject.id}`
    const onlater = vi.fn()
    // Only the second round answers the lookup, which puts the title on the watchlist; in the
    // first it counts as off. The write differs to match, PUT to add and DELETE to remove.
    const answers = { ...(!on && { [`GET ${path}`]: undefined }), [`${on ? 'PUT' : 'DELETE'} ${path}`]: undefined }
    const menu = await open(subject, answers, { onlater })
    await menu.press(on ? 'Watch later' : 'Remove from Watch later')
    await vi.waitFor(() => expect(menu.onclose).toHaveBeenCalledOnce())
    expect(onlater).toHaveBeenCalledExactlyOnceWith(on)
    await menu.unmount()
  }
})

test('what ends after the menu was closed closes no other one, and leads nowhere', async () => {
  // Keeps the lookup of the next episode open until the menu is gone.
  const item = deferred<object>()
  const subject: MenuSubject = { ...film(), kind: 'series' }
  const menu = await open(subject, { [`GET /items/${subject.id}`]: () => item.promise })
  await menu.press('Play')
  await menu.unmount()
  item.resolve({ next_episode_id: 'e' })
  // Nothing is expected to happen, and `waitFor` would pass at once, so the late answer gets 50 ms
  // to show an effect.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(menu.onclose).not.toHaveBeenCalled()
  expect(router.path).toBe('/home')
})

// The space in 'e 1' shows that ids are escaped in the path. Without a next episode there is
// nothing to play, and the series page opens.
test.each([
  ['a series goes on with its next episode', { next_episode_id: 'e 1' }, '/play/e%201'],
  ['a series that was seen opens its page', {}, '/series/s'],
])('%s', async (_, item, path) => {
  const menu = await open({ id: 's', kind: 'series', name: 'S' }, { 'GET /items/s': item })
  await menu.press('Play')
  await vi.waitFor(() => expect(menu.onclose).toHaveBeenCalled())
  expect(router.path).toBe(path)
})

test('a track plays within its album', async () => {
  const play = vi.spyOn(music, 'play').mockResolvedValue()
  const menu = await open({ id: 't', kind: 'track', name: 'T', parentId: 'a' })
  expect(menu.entries()).toEqual(['Listen'])
  await menu.press('Listen')
  // The album is what gets played, with the track as its starting point, so the rest of the album
  // follows.
  expect(play).toHaveBeenCalledWith({ type: 'album', id: 'a' }, { shuffle: false, startItemId: 't' })
})

const series = { ...film(), kind: 'series' as const }

// The subject says 60 seconds throughout; the position must come from the fresh answer. So 3000
// wins over 60, a watched film gives 0 despite its stored 60, and a series takes the 402 of its
// next episode.
test.each([
  ['a begun film goes on where it is by now', film(begun), { watch: { position_s: 3000 } }, 'f', 3000],
  ['a film that was finished since starts over', film(begun), { watch: { position_s: 60, watched: true } }, 'f', 0],
  ['a series goes on with its next episode', series, { next_episode_id: 'e' }, 'e', 402],
])('on another device %s', async (_, subject, now, id, position) => {
  sheet.mockClear()
  // Every case gets the id 'f', so one set of answers serves them all.
  const menu = await open(
    { ...subject, id: 'f' },
    {
      'GET /items/f': { id: 'f', kind: subject.kind, ...now },
      'GET /items/e': { id: 'e', kind: 'episode', watch: { position_s: 402 } },
    },
  )
  await menu.press('Watch on another device')
  await vi.waitFor(() => expect(sheet).toHaveBeenCalled())
  // Svelte calls a component with its anchor first and its props second. The title stays that of
  // the pressed item, even when the id is the episode's.
  expect(sheet.mock.calls[0]?.[1].chosen).toEqual({ id, title: 'Salt', position })
})

test('lighter versions are asked for once, and the menu stays', async () => {
  signIn('admin')
  const subject = film()
  const menu = await open(subject, { 'POST /admin/versions/prepare': undefined })
  await menu.getByRole('button', { name: 'Prepare optimized versions' }).dblClick()
  await expect.element(menu.getByRole('button', { name: 'Queued for optimized versions' })).toBeDisabled()
  expect(menu.calls()).toEqual(['POST /admin/versions/prepare'])
  expect(menu.onclose).not.toHaveBeenCalled()
})

test('an entry that is done keeps the focus, and does nothing more', async () => {
  signIn('admin')
  const menu = await open(film(), { 'POST /admin/versions/prepare': undefined })
  await menu.press('Prepare optimized versions')
  await expect.element(menu.getByRole('button', { name: 'Queued for optimized versions' })).toHaveFocus()
  // Enter goes to the entry that still has the focus; it must not send a second POST.
  await userEvent.keyboard('{Enter}')
  expect(menu.calls()).toEqual(['POST /admin/versions/prepare'])
})

test('a title of the catalogue can be opened and asked for', async () => {
  const rule = { mode: 'auto' }
  const access = {
    films: rule,
    series: rule,
    music: { mode: 'none' },
    uhd: { mode: 'none' },
    manage: false,
    available: { film: true, series: true, album: true },
  }
  const catalogue = { ref: 'tmdb:film:1' }
  const answers = {
    'GET /requests/access': access,
    'POST /requests': { id: '1', ref: catalogue.ref, state: 'approved' },
  }
  const menu = await open(film({ catalogue }), answers)
  // The entry 'Request' appears only after the access rules have arrived, so this has to wait.
  await vi.waitFor(() => expect(menu.entries()).toEqual(['Open', 'Request']))
  await menu.press('Request')
  await vi.waitFor(() => expect(menu.entries()).toEqual([]))
  // The sheet now stands in the menu's place, so this presses the sheet's own button of the same
  // name.
  await menu.press('Request')
  await expect.element(menu.getByRole('status', { name: 'Request status' })).toHaveTextContent('Approved')
  await menu.unmount()

  // A title that carries a request already is not offered for another.
  const requested = await open(film({ catalogue: { ...catalogue, request: { status: 'approved' } } }), answers)
  expect(requested.entries()).toEqual(['Open'])
  await requested.press('Open')
  expect(router.path).toBe('/discover/title/tmdb%3Afilm%3A1')
  await requested.unmount()

  const requestMissing = vi.fn()
  const series = await open({ ...film(), kind: 'series' }, answers, { requestMissing })
  expect(series.entries()[0]).toBe('Request missing seasons')
  await series.press('Request missing seasons')
  await vi.waitFor(() => expect(requestMissing).toHaveBeenCalled())
  // The menu has to be closed before the opener is told, or the two would be open together.
  expect(series.onclose).toHaveBeenCalledBefore(requestMissing)
})

test('a download that is not complete is not called downloaded', async () => {
  // 3 of 100 bytes give the 3% below, even though the download has failed.
  const record = downloadRecord({ state: 'failed', bytesDone: 3, size: 100 })
  vi.spyOn(offline, 'find').mockReturnValue(record)
  const menu = await open(film())
  expect(menu.entries()[1]).toBe('Downloading 3%')
  // With a record on the device the entry leads to the downloads instead of starting another.
  await menu.press('Downloading 3%')
  expect(router.path).toBe('/trip')
})
