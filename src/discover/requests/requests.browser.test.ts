/*
 * Drives the requests screen, and once the members panel alone, in a browser against scripted API
 * answers and a played hub. The screen's tests go through `open`, which sets the answers, loads
 * the access rights, routes and renders. They then send hub messages with `tell` or `update` and
 * poll the rows on the page until they match. Several keep hold of their answers object and change
 * it after opening, so that the next reading of the same call gets something else. A `deferred`
 * answer holds a call open where the order of events matters.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { watchAs } from '#core/testing/viewer.ts'
import * as engine from '#core/tv/engine.ts'
import { useEngine } from '#core/tv/focus.ts'
import type { MediaRequest } from '../records.ts'
import { requestAccess } from '../request-access.svelte.ts'
import { playHub } from '../testing.ts'
import MembersPanel from './MembersPanel.svelte'
import { Members } from './members.svelte.ts'
import RequestsScreen from './RequestsScreen.svelte'

// The tests find buttons and texts by their wording, so the texts have to be loaded before the
// first one renders.
await i18n.ready()
await i18n.ensure('discover')

/**
 * Method, path and query together are the key of an answer, and also what `sent` records as
 * `call`; a further page adds `&cursor=n`.
 */
const MINE = 'GET /requests?scope=mine&limit=50'
const APPROVALS = 'GET /requests?scope=all&limit=50&state=requested'

/**
 * By default it belongs to the viewing profile `me` and is still undecided, so it fits both the
 * own list and the approvals; a test overrides only what it is about.
 */
const request = (id: string, more: Partial<MediaRequest> = {}): MediaRequest => ({
  id,
  ref: `tmdb:film:${id}`,
  kind: 'film',
  title: id,
  uhd: false,
  state: 'requested',
  requester: { name: 'Olga', profile_id: 'me' },
  can_decide: true,
  can_retry: false,
  can_cancel: false,
  ...more,
})

let tell: ReturnType<typeof playHub>
/**
 * A whole request changes its row directly, while one without a `requester` only makes the list
 * read again.
 */
const update = (data: object) => tell({ type: 'request.update', data: { ...data } })
// The hub has to be replaced before a screen renders, as listeners that were added to the real one
// would never hear `tell`.
beforeEach(() => {
  tell = playHub()
  watchAs({}, { id: 'me' })
})

const start = location.href
afterEach(() => history.replaceState(null, '', start))

/**
 * Rights to manage are granted unless the test answers otherwise. They are loaded before
 * rendering, so the first drawing already knows which tabs to offer. `rows` gives the ids in the
 * order of the page.
 */
async function open(search: string, answers: Parameters<typeof answerApi>[0]) {
  answers['GET /requests/access'] ??= { manage: true }
  const sent = answerApi(answers)
  await requestAccess.load()
  router.go(`/requests${search}`, true)
  const screen = await render(RequestsScreen, { route: router.route })
  const rows = () => [...screen.container.querySelectorAll<HTMLElement>('li[data-id]')].map(({ dataset }) => dataset.id)
  const press = (name: string) => screen.getByRole('button', { name }).click()
  return { ...screen, sent, rows, press }
}

test('a hello during the first load cannot leave the list loading, nor a failure hide a list that came', async () => {
  const answers = { [MINE]: (() => deferred().promise) as object }
  const screen = await open('', answers)
  // The first reading must have left before the answer is swapped, or it would get the refusal
  // itself and nothing would be left hanging.
  await expect.poll(() => screen.sent.some(({ call }) => call === MINE)).toBe(true)
  answers[MINE] = refusal(500, 'internal')
  // The listing is not ready, so `#refresh` starts a new one instead of waiting for the old, whose
  // answer never comes. The same path leads out of the error at the second hello.
  tell({ type: 'hello' })
  await expect.element(screen.getByRole('button', { name: 'Try again' })).toBeVisible()
  answers[MINE] = { items: [request('a')] }
  tell({ type: 'hello' })
  await expect.poll(screen.rows).toEqual(['a'])
})

test('a request that is under way is looked at every half minute, in case the hub is gone', async () => {
  // Only the interval functions are faked, and before the screen sets its interval; timeouts go on
  // in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const answers = { [MINE]: { items: [request('a', { state: 'searching' })] } }
  const screen = await open('', answers)
  const state = () => screen.container.querySelector<HTMLElement>('li[data-id]')?.dataset.state
  await expect.poll(state).toBe('searching')
  answers[MINE] = { items: [request('a', { state: 'available' })] }
  vi.advanceTimersByTime(30_000)
  await expect.poll(state).toBe('available')
})

test('a child decides nothing, whatever its account may do', async () => {
  // An admin with rights to manage would get every tab, so `kids` alone can be what withholds them
  // here.
  watchAs({ role: 'admin' }, { id: 'me', kids: true })
  const screen = await open('?tab=members', { [MINE]: { items: [request('a')] } })
  await expect.poll(screen.rows).toEqual(['a'])
  expect(screen.getByRole('tablist').query()).toBeNull()
})

test('a child is not told to press what it does not have', async () => {
  watchAs({}, { id: 'me', kids: true })
  const screen = await open('', { [MINE]: { items: [] } })
  await expect.element(screen.getByText('A kids profile cannot request titles.')).toBeVisible()
  expect(screen.getByText('press Request').query()).toBeNull()
})

test('who may not decide has only their own list, which follows the hub and goes on where it ended', async () => {
  const screen = await open('?tab=all', {
    'GET /requests/access': { manage: false },
    [MINE]: { items: [request('a'), request('b')], next_cursor: 'n' },
    [`${MINE}&cursor=n`]: { items: [request('b'), request('z')] },
  })
  await expect.poll(screen.rows).toEqual(['a', 'b'])
  expect(screen.getByRole('tablist').query()).toBeNull()
  update(request('b', { state: 'searching' }))
  update(request('new'))
  update(request('theirs', { requester: { name: 'Tom', profile_id: 'other' } }))
  tell({ type: 'request.removed', data: { id: 'a' } })
  await screen.press('Show more')
  // The update of b replaces it in place, `new` goes first, `theirs` is of another profile and
  // stays out, and a is removed: [new, b]. The further page brings b again, which is not doubled,
  // and z.
  await expect.poll(screen.rows).toEqual(['new', 'b', 'z'])
  await expect.poll(() => document.activeElement?.closest('li')?.dataset.id).toBe('z')

  // Too little to draw a row from: as much as is shown is read again.
  update({ id: 'x', ref: 'tmdb:film:x', state: 'approved' })
  // Both pages are read again as they were first answered, [a, b] and [b, z]: a is back, and
  // `new`, which no answer holds, is gone.
  await expect.poll(screen.rows).toEqual(['a', 'b', 'z'])
})

test('the focus goes to the row that followed, even when the hub was faster than the answer', async () => {
  const approved = request('b', { state: 'approved' })
  const screen = await open('?tab=approvals', {
    [APPROVALS]: { items: ['a', 'b', 'c'].map((id) => request(id)) },
    'POST /requests/b/approve': () => {
      // The message is delivered before the answer returns, so b has left the approvals by the
      // time `act` puts the approved request, which then finds nothing more to drop.
      update(approved)
      return approved
    },
  })
  await screen.press('Approve the request for b')
  await expect.poll(() => document.activeElement?.getAttribute('href')).toContain('tmdb%3Afilm%3Ac')
  expect(screen.rows()).toEqual(['a', 'c'])
})

test('after the only request has gone the focus rests on the screen', async () => {
  const screen = await open('', {
    'GET /requests/access': { manage: false },
    [MINE]: { items: [request('a', { can_decide: false, can_cancel: true })] },
    'DELETE /requests/a': undefined,
  })
  // `act` takes an action that answers nothing for a request that is gone. Removing a focused
  // element leaves the focus on the body, where a remote would have nothing to go on from.
  await screen.press('Cancel request for a')
  await expect.element(screen.getByText('No requests yet')).toBeVisible()
  await expect.poll(() => document.activeElement?.tagName).not.toBe('BODY')
})

test('a reading that was on its way does not bring back what was decided meanwhile', async () => {
  const answers = {
    [APPROVALS]: { items: [request('a'), request('b')] } as object,
    'POST /requests/a/approve': request('a', { state: 'approved' }),
  }
  const screen = await open('?tab=approvals', answers)
  await expect.poll(screen.rows).toEqual(['a', 'b'])
  const late = deferred<object>()
  answers[APPROVALS] = () => late.promise
  // This reading has to start before the approval, so that its answer still lists a as undecided.
  tell({ type: 'hello' })
  await screen.press('Approve the request for a')
  await expect.poll(screen.rows).toEqual(['b'])
  late.resolve({ items: ['a', 'b', 'c'].map((id) => request(id)) })
  // Of the late answer [a, b, c] only c is new: a stays out although it is listed there.
  await expect.poll(screen.rows).toEqual(['b', 'c'])
})

test('a further page that comes after a change of tab is dropped', async () => {
  const late = deferred<object>()
  const screen = await open('', {
    [MINE]: { items: [request('a')], next_cursor: 'n' },
    [`${MINE}&cursor=n`]: () => late.promise,
    [APPROVALS]: { items: [request('b')] },
  })
  await screen.press('Show more')
  await screen.getByRole('tab', { name: 'Approvals' }).click()
  await expect.poll(screen.rows).toEqual(['b'])
  // The page reaches the listing of the tab that was left; the change of tab has put a new one in
  // its place.
  late.resolve({ items: [request('z')] })
  await expect.element(screen.getByRole('button', { name: 'Approve the request for b' })).toBeEnabled()
  expect(screen.rows()).toEqual(['b'])
})

test('when the last listed request goes, those of the next page take its place', async () => {
  const answers = { [APPROVALS]: { items: [request('a')], next_cursor: 'n' } as object }
  const screen = await open('?tab=approvals', answers)
  await expect.poll(screen.rows).toEqual(['a'])
  // No answer is given for the cursor `n`, because `#drop` starts again from the first page once
  // the list is empty while a further page is known.
  answers[APPROVALS] = { items: [request('b')] }
  update(request('a', { state: 'approved' }))
  await expect.poll(screen.rows).toEqual(['b'])
})

test('a decline needs a reason, which outlives a failure; one that comes too late says so and reads the list again', async () => {
  // After the failed decline, `GET /requests/a` shows the state unchanged, which `readChanged`
  // turns into nothing, so the failure cannot pass for a success.
  const answers = {
    [APPROVALS]: { items: [request('a')] },
    'GET /requests/a': request('a'),
    'POST /requests/a/decline': refusal(500, 'internal'),
  }
  const screen = await open('?tab=approvals', answers)
  await screen.press('Decline the request for a')
  const send = async (reason: string) => {
    await screen.getByRole('textbox').fill(reason)
    await screen.press('Decline request')
  }
  await send('  ')
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Write a reason for the decline.')
  await send(' Too loud ')
  await expect.element(screen.getByRole('alert')).toHaveTextContent('could not be')
  await expect.element(screen.getByRole('textbox')).toHaveValue(' Too loud ')

  answers[APPROVALS] = { items: [] }
  // A refusal that shows the list to be outdated marks the open sheet as decided and reads the
  // list again, which is empty by now.
  answers['POST /requests/a/decline'] = refusal(409, 'request_not_pending')
  await screen.press('Decline request')
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Someone has already decided this request.')
  await expect.element(screen.getByText('Nothing waits for approval')).toBeVisible()
  await expect.element(screen.getByRole('textbox')).not.toBeInTheDocument()
  // Two bodies for three tries: the blank reason was never sent, and the spaces around the other
  // were cut off only for sending.
  expect(screen.sent.flatMap(({ body }) => body ?? [])).toEqual([{ reason: 'Too loud' }, { reason: 'Too loud' }])
})

test('a reason outlives newer requests that push its row off the page', async () => {
  const answers = { [APPROVALS]: { items: [request('a')] } }
  const screen = await open('?tab=approvals', answers)
  await screen.press('Decline the request for a')
  await screen.getByRole('textbox').fill('Too loud')
  answers[APPROVALS] = { items: [request('b')] }
  // The row of a is missing from the new reading, but no message told of a decision, so
  // `isDecided` stays false and the sheet keeps its field.
  tell({ type: 'hello' })
  await expect.poll(screen.rows).toEqual(['b'])
  await expect.element(screen.getByRole('textbox')).toHaveValue('Too loud')
})

// An update carries the new state, which the sheet can name; a removal carries only the id.
test.for([
  [
    'approved it',
    { type: 'request.update', data: { ...request('a', { state: 'approved' }) } },
    /already decided this request.*Approved/,
  ],
  ['withdrawn it', { type: 'request.removed', data: { id: 'a' } }, /no longer exists/],
] as const)('who writes a reason is told that somebody else has %s', async ([, message, outcome]) => {
  const screen = await open('?tab=approvals', { [APPROVALS]: { items: [request('a'), request('b')] } })
  await screen.press('Decline the request for a')
  await screen.getByRole('textbox').fill('Too loud')
  tell(message)
  const sheet = screen.getByRole('dialog', { name: 'Decline a' })
  await expect.element(sheet).toHaveTextContent(outcome)
  await expect.element(screen.getByRole('textbox')).not.toBeInTheDocument()
  await screen.press('Done')
  await expect.element(sheet).not.toBeInTheDocument()
  expect(screen.rows()).toEqual(['b'])
  // `stopDecline` clears the attempt, so the message does not outlive the sheet and turn up on the
  // page.
  expect(screen.getByRole('alert').elements()).toEqual([])
})

test('rules are saved within the share as it stands by then, and "Saved" never stands beside what was not sent', async () => {
  const rule = { allowed: true, approval: 'auto' }
  const odd = { ...rule, quota_per_month: 7 }
  const share = { libraries: ['films'], requests: { films: odd, series: odd, uhd: rule, music: rule, manage: false } }
  const answer = deferred<object>()
  const olga = { id: 'o', email: 'olga@example.org', role: 'member', share }
  // The users are answered by a function that copies the member at each call, so a share that is
  // replaced later shows in the next reading only.
  const sent = answerApi({
    'GET /admin/users?limit=100': () => ({
      items: [{ id: 'a', email: 'anna@example.org', role: 'admin', share }, { ...olga }],
    }),
    'PUT /admin/users/o/share': () => answer.promise,
  })
  const screen = await render(MembersPanel, { members: new Members() })
  const radio = (group: string, name: string) =>
    screen.getByRole('radiogroup', { name: group, exact: true }).getByRole('radio', { name })
  const save = screen.getByRole('button', { name: 'Save rules' })
  // 7 is not among the usual quotas 0, 1, 3, 5 and 10; `quotaChoices` adds it because the rule has
  // it.
  await expect.element(radio('Films: Per month', '7 requests')).toBeChecked()
  await radio('Films', 'Not allowed').click()
  await radio('Series: Per month', 'No limit').click()
  // Another administrator has closed the library meanwhile, and opened 4K.
  olga.share = { libraries: [], requests: { ...share.requests, uhd: odd } }
  await save.click()
  await expect.poll(() => sent.at(-1)?.call).toBe('PUT /admin/users/o/share')
  // Switched while the save is still on its way, so this change is not part of what was sent.
  await screen.getByRole('switch').click()
  const saved = {
    libraries: [],
    requests: { ...share.requests, uhd: odd, films: { ...odd, allowed: false }, series: rule },
  }
  // Films keep their approval and the quota of 7 though switched off, and series lose the quota
  // altogether instead of getting a 0. The closed library and the rule for 4K come from the newer
  // share.
  expect(sent.at(-1)?.body).toEqual(saved)
  answer.resolve(saved)
  await expect.element(save).toBeEnabled()
  expect(screen.getByText('Saved').query()).toBeNull()

  await save.click()
  await expect.element(screen.getByText('Saved')).toBeVisible()
  await screen.getByRole('switch').click()
  await expect.element(screen.getByText('Saved')).not.toBeInTheDocument()
})

test('rules that are not saved yet outlive a look at another tab', async () => {
  const rule = { allowed: true, approval: 'auto' }
  const share = { requests: { films: rule, series: rule, uhd: rule, music: rule, manage: false } }
  watchAs({ role: 'admin' }, { id: 'me' })
  const screen = await open('?tab=members', {
    'GET /admin/users?limit=100': { items: [{ id: 'o', email: 'olga@example.org', role: 'member', share }] },
    [MINE]: { items: [] },
  })
  const films = () =>
    screen.getByRole('radiogroup', { name: 'Films', exact: true }).getByRole('radio', { name: 'Not allowed' })
  await films().click()
  await screen.getByText('Mine', { exact: true }).click()
  // The choice is proved to be kept outside the panel only if its controls have really left the
  // page in between.
  await expect.element(films()).not.toBeInTheDocument()
  await screen.getByText('Members', { exact: true }).click()
  await expect.element(films()).toBeChecked()
})

test('after a decline the remote goes on at the same tab when an album follows, which has no page', async () => {
  useEngine(engine)
  const declined = request('a', { state: 'declined' })
  const screen = await open('?tab=approvals', {
    [APPROVALS]: { items: [request('a'), request('b', { kind: 'album' }), request('c')] },
    'POST /requests/a/decline': () => {
      // The hub is faster than the answer while the decline is busy, so `#tellDecliner` shows no
      // message and the answer closes the sheet.
      update(declined)
      return declined
    },
  })
  await screen.press('Decline the request for a')
  await screen.getByRole('textbox').fill('Too long')
  await screen.press('Decline request')
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument()
  expect(screen.rows()).toEqual(['b', 'c'])
  // The focus is not to skip b for the film c: the tab is the place to go on from.
  await expect.element(screen.getByRole('tab', { name: 'Approvals' })).toHaveFocus()
})
