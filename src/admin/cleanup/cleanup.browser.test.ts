/*
 * Tests the cleanup board, its sheet and the whole tab in a browser. The first two groups drive a
 * `CleanupBoard` directly, replace single API methods and read the board's state. The last group
 * renders the tab on canned HTTP answers and checks what is shown and sent. `openBoard` loads the
 * list and picks title `a`; `openSheet` goes on from there to a sheet that is loaded and
 * confirmed. Answers held back with `deferred` let a test act while a request is under way.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { ApiError, networkError } from '#core/api/errors.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { haltOf } from '../halt.ts'
import { type CleanupApi, cleanupApi } from './api.ts'
import { CleanupBoard } from './board.svelte.ts'
import Cleanup from './Cleanup.svelte'
import type {
  CleanupAction,
  CleanupHistoryDoc,
  CleanupPlan,
  CleanupPreview,
  CleanupRuleBody,
  CleanupViewResult,
} from './records.ts'
import type { CleanupSheetMode } from './sheet/sheet.svelte.ts'
import { candidate, listOf, previewOf } from './testing.ts'

// Awaited before any test is defined, because the tests find elements by their translated names.
await i18n.ready()
await i18n.ensure('admin')

const [a, b] = [candidate('a'), candidate('b')]
/**
 * The id 0 belongs to a real profile, so code that takes it for "none chosen" fails the test on
 * profiles.
 */
const profiles = [
  { id: 4, name: 'Large', service: 'radarr' },
  { id: 0, name: 'Small', service: 'radarr' },
]

/** With title `a` picked. */
async function openBoard(calls: Partial<CleanupApi> = {}) {
  // `calls` is spread last, so a test's own method wins over these defaults, and the real client
  // fills in the rest.
  const api: CleanupApi = {
    ...cleanupApi(),
    view: async () => listOf(a, b),
    preview: async () => previewOf(),
    profiles: async () => ({ items: profiles }),
    ...calls,
  }
  // Answers true for an error that halts the console; the board then leaves the wording to the
  // console.
  const board = new CleanupBoard(api, (error) => haltOf(error) !== undefined)
  // Has to come before the pick: without a loaded list the board counts as outdated and `toggle`
  // does nothing.
  await board.load()
  board.toggle(a)
  return board
}

async function openSheet(board: CleanupBoard, mode: CleanupSheetMode) {
  board.openSheet(mode)
  const { sheet } = board
  if (!sheet) throw new Error('no sheet')
  await expect.poll(() => sheet.loading).toBe(false)
  // Set here because neither a submit nor a dry run goes out without it; a test of that rule has
  // to take it back.
  sheet.confirmed = true
  return sheet
}

// The server is there, whatever a test makes of its answers.
beforeEach(() => void answerApi({ 'GET /meta': {} }))

describe('the board', () => {
  beforeEach(() => void answerApi({ 'GET /meta': {} }))

  test('the list for an earlier parameter stays on show, but nothing in it can be picked', async () => {
    const answer = deferred<CleanupViewResult>()
    // The answers are used up in order: this one-time list for `openBoard`, then the promise that
    // is rejected, then the default list for the last load.
    const view = vi.fn(async () => listOf(a, b)).mockResolvedValueOnce(listOf(a, b))
    const board = await openBoard({ view })
    view.mockReturnValueOnce(answer.promise)
    // `setParam` returns early when the clamped value is the present one, so this needs a value
    // within the range and other than the default.
    board.setParam('months', 36)
    answer.reject(networkError())
    await expect.poll(() => board.failure).toBeDefined()
    // The list on show was read with the earlier parameters, so `selectable` is empty and `toggle`
    // returns at once. Picking here would mean acting on titles that the new parameter may
    // exclude.
    board.toggleAll()
    board.toggle(a)
    expect([board.items.length, board.selection.size]).toEqual([2, 0])
    await board.load()
    board.toggleAll()
    expect(board.selection.size).toBe(2)
  })

  test('another view starts with nothing picked', async () => {
    const board = await openBoard()
    board.setView('low_rating')
    expect(board.selection.size).toBe(0)
    await expect.poll(() => board.items.length).toBe(2)
    // The new view holds the same two titles, so a pick carried over would survive the pruning and
    // show up here.
    expect(board.selection.size).toBe(0)
  })

  test.each([
    ['a title', true, ['a']],
    ['elsewhere', false, []],
  ])('what was picked, coming back from %s: kept is %s', async (_, straight, picked) => {
    const left = await openBoard()
    left.setOverride(true)
    left.setSort('title')
    const board = new CleanupBoard(left.api, left.halt)
    // View, parameters, sorting and the protected switch come back either way. With `false`,
    // `Object.assign` gets nothing for the rest, so the selection stays empty and `override` stays
    // off, which is why `straight` is also the expected `override`.
    board.resume(left.snapshot(), straight)
    expect([[...board.selection.keys()], board.override, board.sort]).toEqual([picked, straight, 'title'])
  })

  test('a keep that fails in part waits for the rest, keeps the selection and says so', async () => {
    const slow = deferred<undefined>()
    // `a` fails at once while `b` is still open, so a `keep` that stopped at the first failure
    // would not know that `b` was kept.
    const board = await openBoard({ keep: (id) => (id === 'a' ? Promise.reject(networkError()) : slow.promise) })
    board.toggle(b)
    const keeping = board.keep()
    slow.resolve(undefined)
    await keeping
    // One of two was kept, so `revision` goes from 0 to 1 for the panels. The selection stays at
    // 2, which lets the same titles be tried again.
    expect([board.problem?.key, board.notice, board.selection.size, board.revision]).toEqual([
      'error.unanswered',
      undefined,
      2,
      1,
    ])
  })

  test('a title that somebody else has deleted does not spoil the keep of another', async () => {
    const gone = new ApiError({ status: 404, code: 'not_found', messageKey: '' })
    // A 404 counts as gone. Of two titles one fails, so `kept` is 1, no error is left to tell, and
    // both titles leave the selection. Had both been gone, the first error would have been shown.
    const board = await openBoard({ keep: async (id) => (id === 'a' ? Promise.reject(gone) : undefined) })
    board.toggle(b)
    await board.keep()
    expect([board.problem, board.notice, board.selection.size]).toEqual([undefined, { key: 'kept', count: 1 }, 0])
  })
})

describe('the sheet', () => {
  test('when the console halts, a sheet closes that has nothing to show, and no other', async () => {
    const unproven = async () => Promise.reject(new ApiError({ status: 403, code: 'step_up_required', messageKey: '' }))
    // The refused request is the preview itself, so the sheet has nothing to show when the halt
    // comes and is closed.
    const board = await openBoard({ preview: unproven })
    board.openSheet('schedule')
    await expect.poll(() => board.sheet).toBeUndefined()

    // Here the preview was read before the apply is refused, so the same sheet stays, still
    // confirmed, and can be submitted again.
    const read = await openBoard({ apply: unproven })
    const sheet = await openSheet(read, 'delete')
    await read.submit()
    expect([read.sheet === sheet, sheet.confirmed]).toEqual([true, true])
  })

  test('it sends what was picked when it opened, once, and its outcome survives its closing', async () => {
    const answer = deferred<CleanupPlan>()
    const apply = vi.fn(() => answer.promise)
    const board = await openBoard({ apply })
    await openSheet(board, 'delete')
    // The sheet took its titles and its override when it opened, so neither of these changes may
    // reach the request.
    board.toggle(b)
    board.setOverride(true)
    // Both start before the answer is there; the single call expected below shows that the second
    // sends nothing.
    const submits = [board.submit(), board.submit()]
    board.closeSheet()
    const newer = await openSheet(board, 'preview')
    answer.resolve({ steps: [] })
    await Promise.all(submits)

    expect(apply.mock.calls).toEqual([
      [{ items: [{ item_id: 'a' }], override: false, action: 'delete', confirm: true, dry_run: false }],
    ])
    // The closed sheet still reports its one title and raises `revision` once. Only `a` leaves the
    // selection; `b` was picked later and stays.
    expect([board.notice, board.revision, [...board.selection.keys()]]).toEqual([
      { key: 'started', count: 1 },
      1,
      ['b'],
    ])
    // `submit` closes a sheet only if it is still the one that was submitted.
    expect(board.sheet).toBe(newer)
  })

  // Neither error tells whether the server has acted, so both must be worded as unanswered and not
  // as a refusal.
  test.each([networkError(), new ApiError({ status: 504, code: 'unexpected_response', messageKey: '' })])(
    'a submit without the server’s answer is told on the board: %s',
    async (error) => {
      const board = await openBoard({ scheduleItems: () => Promise.reject(error) })
      await openSheet(board, 'schedule')
      const submitting = board.submit()
      // Closes the sheet before the rejection is handled. `submit` then finds another sheet, or
      // none, and puts the message into `problem`, as nobody would see it in the sheet.
      board.closeSheet()
      await submitting
      expect([board.problem?.key, board.notice]).toEqual(['error.unanswered', undefined])
    },
  )

  test('a deletion whose answer was lost is not begun twice', async () => {
    const before: CleanupHistoryDoc = { days: [], freed_total_bytes: 0, items: [] }
    const begun = { id: 'x', action: 'delete', dry_run: false, items: [{ item_id: 'a', title: '' }] } as CleanupAction
    const history = vi.fn(async () => ({ ...before, items: [begun] }))
    // The history is empty at first, then cannot be read, and from the third reading on lists a
    // deletion of `a`.
    history.mockResolvedValueOnce(before).mockRejectedValueOnce(networkError())
    const apply = vi.fn(() => Promise.reject(networkError()))
    const board = await openBoard({ apply, history })
    const sheet = await openSheet(board, 'delete')
    await board.submit()
    expect(sheet.failure).toEqual({ key: 'error.unanswered' })
    // `apply` fails whenever it is called, so this success can only come from the history: the
    // deletion listed there is taken for the one whose answer was lost, and no second one is sent.
    await board.submit()
    expect([board.notice, apply.mock.calls.length]).toEqual([{ key: 'started', count: 1 }, 1])
  })

  // The number says how many dry runs get through: none for a preview, one where only the real run
  // is held back.
  test.each<[string, CleanupSheetMode, CleanupPreview, number]>([
    ['a preview', 'preview', previewOf(), 0],
    ['a blocked title', 'delete', previewOf({}, ['a']), 1],
    ['a title without its app', 'replace', previewOf({ automation_connected: false }), 1],
  ])('%s is never applied', async (_, mode, preview, dryRuns) => {
    const apply = vi.fn<CleanupApi['apply']>(async () => ({ steps: [] }))
    const board = await openBoard({ apply, preview: async () => preview })
    await (await openSheet(board, mode)).dryRun()
    await board.submit()
    // A real run would add a `false` to this list.
    expect(apply.mock.calls.map(([{ dry_run }]) => dry_run)).toEqual(Array(dryRuns).fill(true))
  })

  test('nothing is applied or tried before it is confirmed', async () => {
    const apply = vi.fn<CleanupApi['apply']>()
    const board = await openBoard({ apply })
    const sheet = await openSheet(board, 'delete')
    sheet.confirmed = false
    await sheet.dryRun()
    await board.submit()
    expect(apply).not.toHaveBeenCalled()
  })

  test('another profile drops the plan, also one that is still on its way', async () => {
    const apply = vi.fn<CleanupApi['apply']>(async () => ({ steps: [] }))
    const board = await openBoard({ apply })
    const sheet = await openSheet(board, 'replace')
    await sheet.dryRun()
    expect(sheet.plan).toBeDefined()
    // Not awaited, so that its plan arrives after the profile has changed. Shown then, it would
    // describe a replacement with the profile that was given up.
    const late = sheet.dryRun()
    sheet.chooseProfile(0)
    await late
    expect(sheet.plan).toBeUndefined()
    await board.submit()
    // Two dry runs with 4, the first profile in the list, which was never chosen by hand, and then
    // the real run with the chosen 0.
    expect(apply.mock.calls.map(([body]) => body.quality_profile_id)).toEqual([4, 4, 0])
  })
})

describe('the tab', () => {
  // Without `exact`, a name also matches as part of a longer one.
  const button = (name: string) => page.getByRole('button', { name, exact: true })

  // The id doubles as the name, so a test can use one word for the label and for the call.
  const rule = (id: string) => ({ id, name: id, view: 'dropped_early', schedule: 'daily', grace_days: 3 })

  // `answers` replaces HTTP answers, while `calls` replaces whole API methods, whose requests then
  // do not appear in `bodies`.
  async function openTab(answers: Parameters<typeof answerApi>[0] = {}, calls: Partial<CleanupApi> = {}) {
    const sent = answerApi({
      'GET /admin/cleanup/views/watched_by_all?sort=size': listOf(a, b),
      'GET /admin/cleanup/schedule': { items: [] },
      'GET /admin/cleanup/rules': { items: [] },
      'GET /admin/cleanup/history': { days: [], freed_total_bytes: 0, items: [] },
      ...answers,
    })
    const noteAuth = vi.fn((error) => haltOf(error) !== undefined)
    await render(Cleanup, { store: { noteAuth }, cleanup: { ...cleanupApi(), ...calls } })
    // Filters the record anew at each call, so it can be polled. A request without a body still
    // counts as an entry.
    return { noteAuth, bodies: (call: string) => sent.filter((each) => each.call === call).map(({ body }) => body) }
  }

  test('the preview names episodes that go along, and the days field shows what is sent', async () => {
    const { bodies } = await openTab({
      'POST /admin/cleanup/preview': previewOf({ shared_count: 1 }),
      'POST /admin/cleanup/schedule': { items: [{}] },
    })
    await page.getByRole('checkbox', { name: 'Select Title a' }).click()
    await button('Schedule').click()
    await expect.element(page.getByText('1 more episode is in the same file')).toBeVisible()
    const days = page.getByRole('textbox', { name: 'Leaves in (days)' })
    await days.fill('30 days')
    await userEvent.keyboard('{Enter}')
    // `30 days` is not taken for a number and the field goes back to 7. That Enter sends nothing,
    // as the single body at the end shows.
    await expect.element(days).toHaveValue('7')
    // This press was not meant for the one day that an empty field comes to.
    const submit = page.getByRole('dialog').getByRole('button', { name: 'Schedule' })
    await days.clear()
    await submit.click()
    await expect.element(days).toHaveValue('1')
    await days.fill('9')
    await submit.click()
    await expect.element(page.getByText('1 title is leaving soon.')).toBeVisible()
    // Only the press with 9 in the field was sent; the one that turned the empty field into 1 just
    // showed the new value.
    expect(bodies('POST /admin/cleanup/schedule')).toEqual([{ items: [{ item_id: 'a' }], override: false, days: 9 }])
    // One reading at the start and one after the success, which raises the `revision` that the
    // panels follow.
    await expect.poll(() => bodies('GET /admin/cleanup/schedule')).toHaveLength(2)
  })

  test('Enter in the grace days or the schedule saves no rule, and a save after a failed read brings the whole list', async () => {
    let rules: unknown = refusal(500, 'internal')
    const { bodies } = await openTab({
      'GET /admin/cleanup/rules': () => rules,
      'POST /admin/cleanup/rules': rule('Fresh'),
    })
    // Waits until the first reading has failed; with `rules` changed any sooner, it could succeed
    // and the test would prove nothing.
    await expect.element(page.getByRole('alert')).toBeVisible()
    // `Older` comes only from the server, so a panel that merely added the saved rule to its
    // unread list would not show it.
    rules = { items: [rule('Older'), rule('Fresh')] }
    page.getByRole('radio', { name: 'Weekly' }).element().focus()
    await userEvent.keyboard('{Enter}')
    await page.getByRole('textbox', { name: 'Leaving soon for (days)' }).fill('500')
    await userEvent.keyboard('{Shift}{Enter}')
    await button('Save rule').click()
    await expect.element(button('Delete the rule Older')).toBeVisible()
    // One request despite two presses of Enter, and the 500 days arrive as 365, the most that is
    // allowed.
    expect(bodies('POST /admin/cleanup/rules')).toEqual([
      { name: 'Watched by everyone', view: 'watched_by_all', schedule: 'weekly', grace_days: 365, enabled: true },
    ])
  })

  test('a panel that could not be read can be read again', async () => {
    let rules: unknown = refusal(500, 'internal')
    await openTab({ 'GET /admin/cleanup/rules': () => rules })
    await expect.element(button('Try again')).toBeVisible()
    rules = { items: [rule('Older')] }
    await button('Try again').click()
    await expect.element(button('Delete the rule Older')).toBeVisible()
  })

  test('a rule whose answer was lost shows all the same', async () => {
    const items: unknown[] = []
    const createRule = (body: CleanupRuleBody) => {
      // The rule is stored before the answer fails, so the panel has to read the list again after
      // a failure too.
      items.push({ ...body, id: 'unseen' })
      return Promise.reject(networkError())
    }
    await openTab({ 'GET /admin/cleanup/rules': () => ({ items }) }, { createRule })
    // Makes sure that the first reading was done while the list was empty; otherwise the rule
    // could show without a second one.
    await expect.element(page.getByText('No rules yet.')).toBeVisible()
    await button('Save rule').click()
    await expect.element(button('Delete the rule Watched by everyone')).toBeVisible()
  })

  test('a double click does not delete the rule that moves up, and a held key switches none', async () => {
    const deleteRule = vi.fn(async () => undefined)
    await openTab({ 'GET /admin/cleanup/rules': { items: [rule('One'), rule('Two')] } }, { deleteRule })
    // Once the first rule is gone, the button of the next moves under the pointer, where the
    // second click lands.
    await button('Delete the rule One').dblClick()
    await expect.element(button('Delete the rule Two')).toBeEnabled()
    expect(deleteRule.mock.calls).toEqual([['One']])
    const held = new KeyboardEvent('keydown', { key: 'Enter', repeat: true, cancelable: true })
    // `dispatchEvent` returns false when a handler has prevented a cancelable event. Here that
    // means that the repeated Enter does not press the switch.
    expect(button('Turn on Two').element().dispatchEvent(held)).toBe(false)
  })

  test('a deletion goes on only after a question that names what is left of it', async () => {
    // One title for each condition: `a` is done, `b` has failed and `c` has no step yet. Of three
    // titles, two are left to delete.
    const action = {
      id: 'x',
      action: 'delete',
      dry_run: false,
      trigger: 'admin',
      created_at: '2030-01-01',
      expected_bytes: 1,
      state: 'partial',
      items: [
        { item_id: 'a', title: 'Gone' },
        { item_id: 'b', title: 'Left' },
        { item_id: 'c', title: 'Not begun' },
      ],
      steps: [
        { item_id: 'a', step: 'arr', state: 'done' },
        { item_id: 'b', step: 'arr', state: 'failed' },
      ],
    }
    const { bodies } = await openTab({
      'GET /admin/cleanup/history': { days: [], freed_total_bytes: 0, items: [action] },
      'POST /admin/cleanup/actions/x/retry': { ...action, state: 'done' },
    })
    const retries = () => bodies('POST /admin/cleanup/actions/x/retry')
    await expect.element(page.getByText('Gone, Left, Not begun')).toBeVisible()
    await button('Resume Deleted 3 titles').click()
    await expect.element(page.getByText('This deletes 2 titles: Left, Not begun')).toBeVisible()
    // The first press has only brought up the question; the second, on the same button, sends the
    // request.
    expect(retries()).toEqual([])
    await button('Resume Deleted 3 titles').click()
    await expect.poll(retries).toHaveLength(1)
  })

  test('an action that another administrator has resumed shows how it went, and why this press did nothing', async () => {
    const action = { id: 'x', action: 'replace', items: [], steps: [], trigger: 'admin', created_at: '2030-01-01' }
    let state = 'failed'
    await openTab({
      'GET /admin/cleanup/history': () => ({ days: [], freed_total_bytes: 0, items: [{ ...action, state }] }),
      'POST /admin/cleanup/actions/x/retry': () => refusal(409, 'cleanup_not_retriable'),
    })
    const resume = page.getByRole('button', { name: 'Resume' })
    await expect.element(resume).toBeVisible()
    // Changed before the press, as if somebody else had been quicker: the retry is refused with
    // 409, and the history read afterwards says `done`.
    state = 'done'
    await resume.click()
    await expect.element(resume).not.toBeInTheDocument()
    // The reason has to outlast the button, which goes away with the new state.
    await expect.element(page.getByRole('alert')).toHaveTextContent('This action cannot be retried.')
  })

  test('a refused list halts the console, while a refused panel says so itself', async () => {
    const forbid = () => Promise.reject(new ApiError({ status: 403, code: 'forbidden', messageKey: '' }))
    const { noteAuth } = await openTab({}, { view: forbid, history: forbid })
    await expect.element(page.getByRole('region', { name: 'History' }).getByRole('alert')).toBeVisible()
    // Both requests are refused, but only that of the list is passed on, so there is one entry.
    await expect.poll(() => noteAuth.mock.calls).toMatchObject([[{ status: 403 }]])
    const board = page.getByRole('region', { name: 'Library cleanup' })
    // The board gives no failure of its own for an error that halts the console, so there is
    // nothing to try again here.
    expect(board.getByRole('button', { name: 'Try again' }).query()).toBeNull()
  })

  test('a deletion stays listed until its cancelling succeeds, and the focus does not land on the next Cancel', async () => {
    const entry = (id: string) => ({
      item_id: id,
      title: id,
      kind: 'movie',
      bytes: 1,
      people: 0,
      delete_at: '2030-01-01',
    })
    let items = [entry('x'), entry('y')]
    // The first attempt fails and the entry must stay; before the second, both the answer and the
    // list are changed.
    let cancelled: unknown = refusal(500, 'internal')
    await openTab({
      'GET /admin/cleanup/schedule': () => ({ items }),
      'DELETE /admin/cleanup/schedule/x': () => cancelled,
    })
    await button('Cancel the deletion of x').click()
    await expect.element(page.getByRole('alert')).toBeVisible()
    ;[items, cancelled] = [[entry('y')], undefined]
    await button('Cancel the deletion of x').click()
    // With the focus on the next Cancel button, another press of the same key would cancel a
    // deletion that nobody meant.
    await expect.element(page.getByRole('link', { name: 'y', exact: true })).toHaveFocus()
    // The message of the failed attempt must go once the cancelling has succeeded.
    expect(page.getByRole('alert').query()).toBeNull()
  })
})
