/*
 * Mounts the request control and the album sheet in a browser and drives them from three sides:
 * presses by the user, canned API answers, and hub messages sent through `tell`. `open` does the
 * common set-up: it installs the answers, loads the access store, renders, and hands back probes
 * for what was sent and shown. That store is one object for the whole module, so what an earlier
 * test loaded can matter to a later one. Answers held back with `deferred` let a test put a hub
 * message, a rerender or a change of viewer between a request and its response.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import type { HubMessage } from '#core/hub/messages.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { allAnswered } from '#core/testing/traffic.ts'
import { watchAs } from '#core/testing/viewer.ts'
import AlbumSheet from './AlbumSheet.svelte'
import RequestControl from './RequestControl.svelte'
import type { ItemRequest, MediaRequest, RequestAccess } from './records.ts'
import { requestAccess } from './request-access.svelte.ts'
import { playHub } from './testing.ts'
import type { RequestSubject } from './title-request.svelte.ts'

// The tests find controls by their English words, so the texts must be loaded before anything
// renders.
await i18n.ready()
await i18n.ensure('discover')

const auto = { mode: 'auto' }
const access: RequestAccess = {
  films: auto,
  series: auto,
  music: auto,
  uhd: { mode: 'none' },
  available: { film: true, series: true, album: true },
  manage: false,
}
const film: RequestSubject = { ref: 'tmdb:film:1', name: 'Salt', kind: 'film' }
/**
 * Serves both as the server's answer and as the data of a hub message, so the two agree on id and
 * title unless a test overrides a field.
 */
const record = (more: Partial<MediaRequest> = {}) => ({ id: '7', ref: film.ref, state: 'approved', ...more })

/**
 * Set anew before each test; `update` reads the variable when it is called and so reaches the
 * current hub.
 */
let tell: (message: HubMessage) => void
const update = (more: Partial<MediaRequest> = {}) => tell({ type: 'request.update', data: record(more) })

beforeEach(() => {
  tell = playHub()
  watchAs()
})

async function open(title: RequestSubject, answers: Record<string, unknown> = {}, props: object = {}) {
  // A test's own answers are spread last and thus replace the default access.
  const given = { 'GET /requests/access': access, ...answers } as Parameters<typeof answerApi>[0]
  const sent = answerApi(given)
  // This resolves even when the answer is a refusal, because `load` turns a failure into a value.
  await requestAccess.load()
  const onstale = vi.fn()
  const screen = await render(RequestControl, { title, onstale, ...props })
  // The control reads the access once more.
  await allAnswered()
  const created = () => sent.filter(({ call }) => call === 'POST /requests').map(({ body }) => body)
  // Undefined when no element carries a state, which is how the tests recognise a title without a
  // request.
  const state = () => screen.container.querySelector('[role=status][data-state]')?.getAttribute('data-state')
  const press = (name: string | RegExp) => screen.getByRole('button', { name }).click()
  // `open` itself causes readings, so a test compares with a count taken earlier rather than with
  // a fixed number.
  const readings = () => sent.filter(({ call }) => call === 'GET /requests/access').length
  return { ...screen, readings, onstale, created, state, press }
}

// The last two columns are the state shown and whether there is a button at all, whatever its
// words. A declined title has both, since it may be asked for again; an album in the library has
// neither, even with a request marked available.
test.each<[string, Partial<RequestSubject>, string | undefined, boolean]>([
  ['nobody has asked for', {}, undefined, true],
  ['was declined', { request: { status: 'declined', reason: 'No.' } }, 'declined', true],
  ['is on its way', { request: { status: 'requested' } }, 'requested', false],
  [
    'tells of a search at no known time',
    { request: { status: 'searching', observation: { last_search_at: 'soon' } } },
    'searching',
    false,
  ],
  ['is an album of the library', { kind: 'album', in_library: {}, request: { status: 'available' } }, undefined, false],
])('a title that %s', async (_, more, state, button) => {
  const control = await open({ ...film, ...more })
  expect([control.state(), control.container.querySelector('button') !== null]).toEqual([state, button])
})

test('a request that was cancelled elsewhere leaves the page, and can be made again', async () => {
  const control = await open({ ...film, request: { id: '7', status: 'requested' } })
  // A removal with another id must pass by; only the one for id 7 may clear this request.
  tell({ type: 'request.removed', data: { id: 'another' } })
  expect(control.onstale).not.toHaveBeenCalled()
  tell({ type: 'request.removed', data: { id: '7' } })
  await expect.element(control.getByRole('button', { name: 'Request' })).toBeVisible()
  expect([control.state(), control.onstale.mock.calls.length]).toEqual([undefined, 1])
})

test('without a choice one press asks; what the hub told first stays', async () => {
  const answer = deferred<object>()
  // With one season and no 4K version on offer there is nothing to choose, so the press sends the
  // request without opening a sheet.
  const control = await open({ ...film, kind: 'series', season_count: 1 }, { 'POST /requests': () => answer.promise })
  const before = control.readings()
  await control.press('Request')
  await expect.poll(control.created).toEqual([{ ref: film.ref, uhd: false }])

  // Same id but another title: this must not turn the control to failed.
  update({ ref: 'tmdb:film:2', state: 'failed' })
  // The hub is ahead here: it says searching while the POST is still open, and the answer that
  // follows says approved. The older news must not overwrite the newer.
  update({ state: 'searching' })
  answer.resolve(record())
  // Once nothing is busy the answer has been dealt with. Checking the state earlier would pass
  // without proving anything.
  await vi.waitFor(() => expect(control.container.querySelector('[aria-busy]')).toBeNull())
  expect(control.state()).toBe('searching')
  // The request has used up some of the quota.
  await expect.poll(control.readings).toBe(before + 1)
})

test('an access that could not be read is asked for again, and outlives a later failure', async () => {
  // A failed reading keeps the access that was there before, so this test needs a viewer for whom
  // nothing has been read yet.
  watchAs({}, { id: 'newcomer' })
  let answer: unknown = refusal(500, 'internal')
  // The answer is looked up at each request, so assigning to the variable changes what the next
  // reading gets.
  const control = await open(film, { 'GET /requests/access': () => answer })
  expect(control.getByRole('button').query()).toBeNull()
  answer = access
  await vi.waitFor(() => {
    // Not heard while the reading of the control itself is on its way.
    tell({ type: 'hello' })
    expect(control.getByRole('button', { name: 'Request' }).query()).not.toBeNull()
  })
  await allAnswered()
  // The store keeps the access of the last success and only marks the reading as failed, so the
  // button has to stay.
  answer = refusal(500, 'internal')
  // Called directly, because the store ignores a hello after a successful reading.
  await requestAccess.load()
  await expect.element(control.getByRole('button', { name: 'Request' })).toBeVisible()
})

test('missing seasons are chosen in the sheet', async () => {
  // Season 5 is being searched for, so of the missing 3, 5 and 12 only 3 and 12 may be offered.
  const season_requests: Record<string, ItemRequest> = { 5: { status: 'searching' } }
  const series: RequestSubject = {
    ...film,
    kind: 'series',
    in_library: {},
    missing_seasons: [3, 5, 12],
    season_requests,
  }
  const control = await open(series, { 'POST /requests': record({ seasons: [3] }) })
  await control.press('Request missing seasons')
  // These are the first two buttons, not the outermost ones: if season 5 were offered, it would
  // come second and fail the check.
  const [first, last] = control.getByRole('button', { name: /^Season/ }).elements()
  expect([first?.textContent?.trim(), last?.textContent?.trim()]).toEqual(['Season 3', 'Season 12'])

  // Both seasons start out chosen, so these presses take them away and the sheet has nothing to
  // send.
  await control.press('Season 3')
  await control.press('Season 12')
  await control.press('Send request')
  await expect.element(control.getByRole('alert')).toHaveTextContent('Choose at least one season.')
  // Chosen again in reverse order, yet the body below lists 3 before 12. It is also the only body,
  // so the empty attempt sent nothing.
  await control.press('Season 12')
  await control.press('Season 3')
  await control.press('Send request')
  await vi.waitFor(() => expect(control.container.querySelector('dialog')).toBeNull())
  expect(control.created()).toEqual([{ ref: film.ref, seasons: [3, 12], uhd: false }])
  expect(control.onstale).toHaveBeenCalledOnce()
})

test('the seasons stay in the sheet until the answer comes, though the title lists them as requested', async () => {
  const answer = deferred<object>()
  const series: RequestSubject = { ...film, kind: 'series', in_library: {}, missing_seasons: [3] }
  const control = await open(series, { 'POST /requests': () => answer.promise })
  await control.press('Request missing seasons')
  await control.press('Send request')
  // An approved season is no longer requestable. If the sheet followed the title at this point, it
  // would lose its only season while the request is still open.
  await control.rerender({ title: { ...series, season_requests: { 3: { status: 'approved' } } } })
  await expect.element(control.getByRole('button', { name: 'Season 3' })).toBeVisible()
  expect(control.getByRole('alert').query()).toBeNull()
  answer.resolve(record({ seasons: [3] }))
  await expect.element(control.getByRole('dialog')).not.toBeInTheDocument()
})

test('the 4K version has terms of its own', async () => {
  // Films are automatic and without a quota here, so the approval and the limit can only come from
  // the 4K rule.
  const uhd = { mode: 'approval', quota: { limit: 3, used: 3 } }
  const terms = { ...access, uhd, uhd_available: { film: true, series: false } }
  const control = await open(film, { 'GET /requests/access': terms, 'POST /requests': record() })
  await control.press('Request')
  // A locator searches again each time it is used, so the same one reads the hint before and after
  // the box is ticked.
  const hints = control.getByRole('dialog').getByText(/approv/i)
  await expect.element(hints).toHaveTextContent('Approved automatically.')
  await control.getByRole('checkbox').click()
  await expect.element(hints).toHaveTextContent('Needs approval from an administrator. No requests left this month')
  // With 3 of 3 used nothing is left, but the control still sends the request and leaves the
  // decision to the server.
  await control.press('Send request')
  await vi.waitFor(() => expect(control.created()).toEqual([{ ref: film.ref, uhd: true }]))
})

test('a refusal is explained and stays after the sheet', async () => {
  const uhd_available = { film: true, series: true }
  // The 4K choice makes the first press open the sheet, which this test needs in order to close it
  // again.
  const control = await open(film, {
    'GET /requests/access': { ...access, uhd: auto, uhd_available },
    'POST /requests': refusal(409, 'already_requested'),
  })
  await control.press('Request')
  await control.press('Send request')
  await expect.element(control.getByRole('dialog').getByRole('alert')).toHaveTextContent('has been requested already')
  // The refusal means that the server knows more than the page, so the page is told although
  // nothing was created.
  expect(control.onstale).toHaveBeenCalledOnce()
  await userEvent.keyboard('{Escape}')
  await expect.element(control.getByRole('alert')).toHaveTextContent('has been requested already')
  expect(control.container.querySelector('dialog')).toBeNull()
})

test('the page is asked to read a title that has arrived a few times, and one that has gone at once', async () => {
  const control = await open({ ...film, request: { status: 'importing', id: '7' } }, {}, { settling: true })
  update({ state: 'available' })
  expect(control.onstale).toHaveBeenCalledOnce()
  // More hellos than can have an effect. The pauses around each let pending promises and timers
  // run, so that one round is finished before the next begins.
  for (let i = 0; i < 6; i++) {
    await Promise.resolve()
    tell({ type: 'hello' })
    await new Promise((resolve) => setTimeout(resolve))
  }
  // One call on arrival and three more during the six rounds: the repeats come to an end.
  expect(control.onstale).toHaveBeenCalledTimes(4)
  // A title that has gone is news of its own, told at once even though the repeats are used up: 4
  // + 1 = 5.
  update({ state: 'failed', reason: 'library_removed' })
  expect(control.onstale).toHaveBeenCalledTimes(5)
})

test('what a grown-up may request is not offered to the child after them, however late the answer', async () => {
  const late = deferred<RequestAccess>()
  // The entry is swapped further down, after the first load has started, so the second load gets
  // the child's access.
  const answers: Record<string, object> = { 'GET /requests/access': () => late.promise }
  answerApi(answers)
  watchAs({}, { id: 'anna' })
  // Left waiting on purpose: this answer arrives only after the viewer has changed.
  const first = requestAccess.load()
  watchAs({}, { id: 'mia', kids: true })
  const childs = { ...access, manage: false, available: {} }
  answers['GET /requests/access'] = childs
  // The change of viewer makes the open reading out of date, so this load sends its own request
  // instead of sharing the first.
  const second = requestAccess.load()
  late.resolve(access)
  await Promise.all([first, second])
  expect(requestAccess.value).toEqual(childs)
})

test('a TV shows the steps of a request beside each other, however long their words are', async () => {
  await i18n.setPreference('ru')
  document.documentElement.dataset.device = 'tv'
  // The language and the attribute on the document outlive the test, so both are put back even
  // when it fails.
  onTestFinished(async () => {
    delete document.documentElement.dataset.device
    await i18n.setPreference('en')
  })
  const { container } = await open({ ...film, request: { status: 'searching' } })
  const words = [...container.querySelectorAll('li > span')].map(({ firstChild }) => {
    // A range measures the words themselves, which may stick out of the box of their span.
    const text = document.createRange()
    if (firstChild) text.selectNode(firstChild)
    return text.getBoundingClientRect()
  })
  expect(words).toHaveLength(6)
  // `entries` counts from 0 on the shortened list, so `words[i]` is the step before `word`, which
  // must end before `word` begins.
  for (const [i, word] of words.slice(1).entries()) expect(word.left).toBeGreaterThanOrEqual(words[i]?.right ?? 0)
})

test('a new state is told with the title, while a percentage is only there to be read', async () => {
  const control = await open({ ...film, request: { status: 'downloading', progress: 0.1, id: '7' } })
  const region = control.getByRole('status', { name: 'Request status' })
  // The inner status is the one that gets announced; the outer region has its live updates off, or
  // each new percentage would be read aloud.
  const news = region.getByRole('status')
  await expect.element(region).toHaveAttribute('aria-live', 'off')
  update({ state: 'downloading', progress: 0.2 })
  await expect.element(region).toHaveTextContent('Downloading 20 %')
  // Going from 10 to 20 percent is no new state, so there is nothing to announce.
  await expect.element(news).toHaveTextContent(/^$/)
  update({ state: 'importing', progress: 0 })
  // The pattern is anchored to show that the percentage is left out even though a progress came
  // along.
  await expect.element(news).toHaveTextContent(/^Salt: Importing$/)
  update({ state: 'failed', reason: 'import_failed' })
  await expect.element(news).toHaveTextContent('Salt: Failed. The import needs attention.')
})

describe('the sheet of an album', () => {
  const album = { ref: 'mb:album:1', name: 'Tides', artist: 'North Pier', year: 2013 }
  const without = { 'GET /requests/access': { ...access, available: { ...access.available, album: false } } }

  test('asks for it, and stands without a cover that cannot be had', async () => {
    const sent = answerApi({ 'GET /requests/access': access, 'POST /requests': record({ ref: album.ref }) })
    const { container, getByRole, getByText } = await render(AlbumSheet, { album, onclose: () => {} })
    await expect.element(getByText('North Pier · 2013')).toBeVisible()
    await getByRole('button', { name: 'Request' }).click()
    await expect.element(getByRole('status', { name: 'Request status' })).toHaveTextContent('Approved')
    expect(sent.find(({ call }) => call === 'POST /requests')?.body).toEqual({ ref: album.ref, uhd: false })
    // Focus must move to the status, or somebody using a keyboard would lose their place after the
    // press.
    expect(document.activeElement?.textContent).toContain('Approved')
    // The picture can only go once loading it has failed, which may take a while, hence the poll.
    await expect.poll(() => container.querySelector('img')).toBeNull()
  })

  test.each([
    ['an administrator', true, 'Connect it and every album', '/admin?tab=integrations'],
    ['a member', false, 'Ask an administrator.', undefined],
  ])('tells %s what to do when nothing fetches albums', async (_, admin, text, link) => {
    answerApi(without)
    watchAs({ role: admin ? 'admin' : 'member' })
    const { container, getByRole, getByText, rerender } = await render(AlbumSheet, { album, onclose: () => {} })
    await expect.element(getByText(text)).toBeVisible()
    expect(container.querySelector('a')?.getAttribute('href')).toBe(link)

    // A request that exists already matters more than the advice, which has to go even though
    // albums still cannot be fetched.
    await rerender({ album: { ...album, request: { status: 'searching' } } })
    await expect.element(getByRole('status', { name: 'Request status' })).toHaveTextContent('Searching')
    expect(getByText(text).query()).toBeNull()
  })
})
