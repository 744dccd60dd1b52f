/*
 * Checks that the list of notifications and the bell's count stay in step while answerApi plays
 * the server. Some tests drive Inbox directly through loaded(); the others render the screen and
 * press its buttons. The bell is one object shared by all tests, so those that sign in or follow
 * it register the undoing with onTestFinished.
 */
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { type Account, session } from '#core/app/session.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import type { NotificationRecord } from '../records.ts'
import { unreadBadge } from '../unread-badge.svelte.ts'
import { Inbox } from './inbox.svelte.ts'
import Notifications from './Notifications.svelte'

const FIRST = 'GET /me/notifications?limit=50'
const SECOND = `${FIRST}&cursor=next`
const READ = 'POST /me/notifications/read'

/**
 * The count of 7 does not match the few rows of a page, so an expectation can tell the server's
 * number from one counted in the list.
 */
const page = (ids: string[], next_cursor?: string) => ({
  items: ids.map((id) => ({
    id,
    kind: 'guest.first_play',
    payload: { title: id },
    read: false,
    created_at: '2020-01-01T12:00:00Z',
  })),
  next_cursor,
  unread_count: 7,
})

async function loaded() {
  const inbox = new Inbox()
  await inbox.list.load()
  return inbox
}

beforeAll(() => Promise.all([i18n.ready(), i18n.ensure('notifications')]))

it('"Show more" pressed twice adds the page once, without what it repeats', async () => {
  const sent = answerApi({ [FIRST]: page(['a', 'b'], 'next'), [SECOND]: page(['b', 'c']) })
  const inbox = await loaded()
  await Promise.all([inbox.list.more(true), inbox.list.more(true)])
  expect(inbox.items.map(({ id }) => id)).toEqual(['a', 'b', 'c'])
  expect(sent).toHaveLength(2)
  expect([inbox.unread, unreadBadge.count]).toEqual([3, 7])
})

it('dismissing the last loaded one brings the older ones', async () => {
  answerApi({ [FIRST]: page(['a'], 'next'), [SECOND]: page(['b']), 'DELETE /me/notifications/a': undefined })
  const inbox = await loaded()
  const recount = vi.spyOn(unreadBadge, 'refresh')
  // Removing the only row empties the list while a cursor is left, so dismiss goes on to load the
  // second page.
  await inbox.dismiss(inbox.items[0] as NotificationRecord)
  expect(recount).toHaveBeenCalledOnce()
  expect(inbox.items.map(({ id }) => id)).toEqual(['b'])
})

it('a list that comes back by "Mark all read" after a failed load can still be continued', async () => {
  const answers = { [FIRST]: page(['a'], 'next') as object, [SECOND]: page(['b']), [READ]: { unread_count: 0 } }
  answerApi(answers)
  const inbox = await loaded()
  answers[FIRST] = refusal(500, 'internal')
  await inbox.list.load()
  answers[FIRST] = page(['a'], 'next')
  // The failed load left the list in status 'error', so markAllRead loads it afresh, and that
  // answer brings the cursor needed for the next page.
  await inbox.markAllRead()
  await inbox.list.more(true)
  expect([inbox.error, inbox.items.map(({ id }) => id)]).toEqual([undefined, ['a', 'b']])
})

it('what the bell counts anew is in the open list, and a reading that fails takes nothing away', async () => {
  const answers = {
    [FIRST]: page(['a']) as object,
    'GET /me/notifications/unread-count': { unread_count: 7 },
  }
  answerApi(answers)
  onTestFinished(() => session.anonymous())
  session.signedIn({ session_id: 'anna' } as Account)
  // follow() starts at once; what it returns is the function that stops it.
  onTestFinished(unreadBadge.follow())
  const screen = await render(Notifications)
  await expect.element(screen.getByText('1 unread')).toBeVisible()
  const count = async (unread_count: number) => {
    answers['GET /me/notifications/unread-count'] = { unread_count }
    await vi.waitFor(() => {
      unreadBadge.refresh()
      expect(unreadBadge.count).toBe(unread_count)
    })
  }
  answers[FIRST] = refusal(500, 'internal')
  // Going from 7 to 8 is a rise, so the list is refreshed unasked. That request fails, and the row
  // stays without an error taking its place.
  await count(8)
  await expect.element(screen.getByText('1 unread')).toBeVisible()
  // The page has to say 9 as well, since counted() hands its number to the bell and a 7 would set
  // that back.
  answers[FIRST] = { ...page(['b', 'a']), unread_count: 9 }
  await count(9)
  await expect.element(screen.getByText('2 unread')).toBeVisible()
})

it.for([
  ['dismissed', 'Dismiss'],
  ['read', 'Mark read'],
])('what has come while another one was %s is in the open list', async ([, action]) => {
  const unread = (...ids: string[]) => ({ ...page(ids), unread_count: ids.length })
  // The answers are functions that read this when they are asked, so one assignment moves the page
  // and the count together.
  let now = unread('a', 'b')
  answerApi({
    [FIRST]: () => now,
    [READ]: () => now,
    'DELETE /me/notifications/a': undefined,
    'GET /me/notifications/unread-count': () => now,
  })
  onTestFinished(() => session.anonymous())
  session.signedIn({ session_id: 'anna' } as Account)
  onTestFinished(unreadBadge.follow())
  const screen = await render(Notifications)
  await expect.element(screen.getByText('2 unread')).toBeVisible()
  // The bell counts as many as before.
  now = unread('new', 'b')
  // countOneLess first takes the bell from 2 to 1, so the server's unchanged 2 is a rise and makes
  // the list catch up.
  await screen.getByRole('button', { name: action }).first().click()
  await expect.element(screen.getByText(/\bnew\b/)).toBeVisible()
  expect(unreadBadge.count).toBe(2)
})

it('a list that could not be loaded comes by itself when the server is back', async () => {
  const answers = { [FIRST]: refusal(502, 'unavailable') as object }
  answerApi(answers)
  const { getByRole } = await render(Notifications)
  await expect.element(getByRole('alert')).toBeVisible()
  answers[FIRST] = page(['Harbour'])
  // These two browser events play an outage and its end. The list is in status 'error' by then, so
  // catching up means a full load.
  for (const type of ['offline', 'online']) dispatchEvent(new Event(type))
  await expect.element(getByRole('listitem')).toHaveTextContent('Harbour')
})

it('what "Mark all read" has marked unseen comes into the list', async () => {
  const answers = { [FIRST]: page(['a']), [READ]: { unread_count: 0 } }
  answerApi(answers)
  const inbox = await loaded()
  answers[FIRST] = page(['new', 'a'])
  await inbox.markAllRead()
  // markAllRead does not wait for the refresh it starts, so the new row may arrive only after it
  // has resolved.
  await expect.poll(() => inbox.items.map(({ id }) => id)).toEqual(['new', 'a'])
})

it("a late answer does not set the next account's bell", async () => {
  const late = deferred<object>()
  answerApi({ [FIRST]: () => late.promise })
  onTestFinished(() => session.anonymous())
  session.signedIn({ session_id: 'anna' } as Account)
  // Not awaited yet: the request has to be open while the account changes, and its answer is
  // released only afterwards.
  const loading = loaded()
  session.anonymous()
  session.signedIn({ session_id: 'tom' } as Account)
  late.resolve(page(['a']))
  await loading
  // counted() finds that the viewer who asked is no longer the current one and drops the 7.
  expect(unreadBadge.count).toBe(0)
})

it('a failed mark stays silent; a failure to mark all takes the place of the list until it is loaded again', async () => {
  const sent = answerApi({ [FIRST]: page(['a', 'b']), [READ]: refusal(403, 'forbidden') })
  const screen = await render(Notifications)
  await screen.getByRole('button', { name: 'Mark read' }).first().click()
  await expect.poll(() => sent.at(-1)?.body).toEqual({ ids: ['a'] })
  await expect.element(screen.getByText('1 unread')).toBeVisible()
  await expect.element(screen.getByRole('listitem').first()).toHaveFocus()

  await screen.getByRole('button', { name: 'Mark all read' }).click()
  await expect.element(screen.getByRole('alert')).toBeVisible()
  expect(screen.getByRole('listitem').all()).toEqual([])
  await screen.getByRole('button', { name: 'Try again' }).click()
  // A load that somebody asked for clears the marks, so the first row is unread again and 1
  // becomes 2.
  await expect.element(screen.getByText('2 unread')).toBeVisible()
  expect(screen.getByRole('listitem').all()).toHaveLength(2)
})
