/*
 * Drives a whole AdminStore with a mocked client and fake timers, so polling, backing off and late
 * answers can be stepped through exactly. Each store test opens a running store, whose start
 * already makes the first round of calls, then queues answers and moves the clock. One-time
 * answers are used up before the standing one, so the order in which they are queued is the order
 * of the calls that receive them. Call counts and the number of pending timers show whether a
 * poller is still alive.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { ApiError } from '#core/api/errors.ts'
import { deferred } from '#core/testing/deferred.ts'
import type { AdminApi } from './api.ts'
import { etagCached } from './doc.svelte.ts'
import { AdminStore } from './store.svelte.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Without an argument no time passes, but pending promises and timers that are already due still
 * get to run.
 */
const pass = (seconds = 0) => vi.advanceTimersByTimeAsync(seconds * 1000)
const refused = (status: number, code = 'refused') => new ApiError({ status, code, messageKey: `error.${code}` })
const backups = (...items: [id: string, state: string][]) => ({ items: items.map(([id, state]) => ({ id, state })) })
const updates = (state: string) => ({ updater: { configured: true, reachable: true }, current_run: { state } })

/** A running store whose calls answer an empty list until a test says otherwise. */
async function open() {
  // These are the client calls that a store in these tests can reach. A test that leads to another
  // one has to add its name here, or the call finds no function.
  const names = [
    ...(['now', 'health', 'integrations', 'usage', 'storage', 'top', 'history', 'titles'] as const),
    ...(['backups', 'createBackup', 'updates', 'applyUpdate'] as const),
  ]
  const call = () => vi.fn(async (..._: unknown[]): Promise<unknown> => ({ items: [] }))
  const api = Object.fromEntries(names.map((name) => [name, call()])) as Record<
    (typeof names)[number],
    ReturnType<typeof call>
  >
  const store = new AdminStore(api as unknown as AdminApi)
  // Registers the stop function that start returns, so the pollers end with the test.
  onTestFinished(store.start())
  await pass()
  return { api, store }
}

test('a failed poll keeps the last figures and backs off', async () => {
  const { api, store } = await open()
  api.now.mockRejectedValue(refused(500))
  // The poll at 15 s fails. At the normal pace a third would come at 30 s; at 44 s there must
  // still be only two.
  await pass(15 + 29)
  expect(api.now).toHaveBeenCalledTimes(2)
  expect(store.now).toMatchObject({ status: 'ready', data: { items: [] }, error: { status: 500 } })
})

test.each([
  [refused(401), { halted: 'unauthorized', proofLapsed: false }],
  [refused(403), { halted: 'forbidden', proofLapsed: false }],
  [refused(403, 'step_up_required'), { halted: 'forbidden', proofLapsed: true }],
])('%s stops all polling until it is tried again', async (error, halt) => {
  const { api, store } = await open()
  api.now.mockRejectedValueOnce(error)
  await pass(15)
  expect(store).toMatchObject(halt)
  expect(vi.getTimerCount()).toBe(0)
  store.retry()
  await pass()
  // Health has a 30 s interval, so its two calls are the one at the start and the one made by the
  // retry.
  expect([store.halted, api.health.mock.calls.length]).toEqual([undefined, 2])
})

test('the answer for a metric that is no longer chosen is dropped', async () => {
  const { api, store } = await open()
  const slow = deferred<unknown>()
  // The first metric waits on the slow promise, and later calls answer with the metric's own name,
  // so the data tells which request it came from.
  api.history.mockReturnValueOnce(slow.promise).mockImplementation(async (metric) => metric)
  store.setMetric('streams')
  expect(store.history.status).toBe('loading')
  store.setMetric('transcodes')
  await pass()
  slow.resolve('streams')
  await pass()
  expect(store.history.data).toBe('transcodes')
})

test('an unchanged document is asked for by its tag and kept', async () => {
  const fetch = vi.fn().mockResolvedValueOnce({ notModified: false, data: 'settings', etag: 'a' })
  // The mock returns itself from mockResolvedValue, so it is set up and handed over at once: the
  // first call gets the document, later ones only 'not modified'.
  const read = etagCached(fetch.mockResolvedValue({ notModified: true, etag: 'a' }))
  expect([await read(), await read()]).toEqual(['settings', 'settings'])
  expect(fetch.mock.calls).toEqual([[undefined], ['a']])
})

test('what a save goes on top of is read for it, even when a poll begins meanwhile', async () => {
  const { api, store } = await open()
  const asked = deferred<unknown>()
  // The later poll never answers, so the awaited value can only come from the read that latest()
  // began.
  api.storage.mockReturnValueOnce(asked.promise).mockReturnValue(new Promise(() => {}))
  const latest = store.overview.latest()
  void store.overview.load()
  asked.resolve({ notModified: false, data: 'theirs' })
  expect(await latest).toBe('theirs')
})

test('the largest titles hold each title once, and nothing of a library that was left', async () => {
  const { api, store } = await open()
  const titles = (...ids: string[]) => ({ items: ids.map((item_id) => ({ item_id })), next_cursor: 'next' })
  const slow = deferred<unknown>()
  api.titles
    .mockReturnValueOnce(slow.promise)
    .mockResolvedValueOnce(titles('a', 'b'))
    .mockResolvedValue(titles('b', 'c'))
  // The store's start has already loaded a list, so 'music' takes the slow answer, 'films' the
  // page a, b and the next page b, c. The repeated b must appear once, and the late 'album'
  // nowhere.
  void store.largest.loadTitles('music')
  await store.largest.loadTitles('films')
  slow.resolve(titles('album'))
  await store.largest.moreTitles()
  expect(store.largest.titles.map(({ item_id }) => item_id)).toEqual(['a', 'b', 'c'])
})

test('a new backup comes first and is followed until it is written; older pages stay', async () => {
  const { api, store } = await open()
  const list = store.backupList
  api.backups.mockResolvedValueOnce({ ...backups(['b', 'complete']), next_cursor: 'older' })
  await list.refreshBackups()
  // This page has no next_cursor, so the end of the list is reached. Later first pages do name a
  // cursor, yet backupsNext must stay undefined.
  api.backups.mockResolvedValueOnce(backups(['a', 'complete']))
  await list.moreBackups()

  api.backups.mockResolvedValue({ ...backups(['c', 'running']), next_cursor: 'older' })
  await pass(30)
  expect(list.backupRunning).toBe(true)
  api.backups.mockClear().mockResolvedValue({ ...backups(['c', 'complete']), next_cursor: 'older' })
  // Exactly one read may fall in these 20 s: it finds the backup complete, and the quick following
  // stops with it.
  await pass(20)
  expect(api.backups).toHaveBeenCalledOnce()
  expect(list.backups).toEqual(backups(['c', 'complete'], ['b', 'complete'], ['a', 'complete']).items)
  expect(list.backupsNext).toBeUndefined()
})

test('a backup that somebody else has begun shows as soon as it is in the way', async () => {
  const { api, store } = await open()
  api.createBackup.mockRejectedValue(refused(409, 'backup_running'))
  api.backups.mockResolvedValue(backups(['theirs', 'running']))
  // The refusal itself must lead to a fresh read of the list, since no time passes before the
  // other backup is expected to show.
  expect(await store.backupList.createBackup()).toBe(false)
  await pass()
  expect(store.backupList.backupRunning).toBe(true)
})

test('an update is followed until it ends, and takes one action at a time', async () => {
  const { api, store } = await open()
  // Following reads 'done' first and so starts no poll. The read after the action finds
  // 'rolling_back', which does.
  api.updates.mockResolvedValueOnce(updates('done')).mockResolvedValue(updates('rolling_back'))
  onTestFinished(store.followUpdates())
  await pass()
  // Both calls are made before either is awaited, so the second finds the first still busy and
  // answers false.
  const twice = [store.applyUpdate('orvan', '2'), store.applyUpdate('orvan', '2')]
  expect(await Promise.all(twice)).toEqual([true, false])
  await pass(3)
  api.updates.mockClear().mockResolvedValue(updates('rolled_back'))
  await pass(20)
  expect(api.updates).toHaveBeenCalledOnce()
})

test('a document that was read again after an outage by itself is followed like any other', async () => {
  const { api, store } = await open()
  api.updates.mockRejectedValueOnce(refused(0, 'network')).mockResolvedValue(updates('draining'))
  onTestFinished(store.followUpdates())
  // A first read that failed leaves no document to ask for polling, so 20 s later there is still
  // just one call.
  await pass(20)
  expect([store.updates.status, api.updates.mock.calls.length]).toEqual(['error', 1])
  dispatchEvent(new Event('offline'))
  dispatchEvent(new Event('online'))
  await pass()
  expect(store.updates.data).toMatchObject({ current_run: { state: 'draining' } })
  api.updates.mockResolvedValue(updates('done'))
  await pass(3)
  expect(store.updates.data).toMatchObject({ current_run: { state: 'done' } })
})

test('an action that halts the console reads nothing after it', async () => {
  const { api, store } = await open()
  api.applyUpdate.mockRejectedValue(refused(403, 'step_up_required'))
  expect(await store.applyUpdate('orvan', '2')).toBe(false)
  expect(store).toMatchObject({ halted: 'forbidden', updateError: undefined })
  // Nothing follows the updates in this test, so the only possible read is the one after the
  // action, which a halt must suppress.
  expect(api.updates).not.toHaveBeenCalled()
})

test('answers that come after the tab or the console was left start no poller', async () => {
  const { api, store } = await open()
  const gate = deferred()
  // Both answers report work in progress, which would normally start a poller. They are held back
  // until the tab and the store have been left.
  api.updates.mockImplementation(() => gate.promise.then(() => updates('draining')))
  api.createBackup.mockImplementation(() => gate.promise.then(() => ({ id: 'a', state: 'running' })))
  const leave = store.followUpdates()
  void store.applyUpdate('orvan', '2')
  void store.backupList.createBackup()
  leave()
  store.stop()
  gate.resolve()
  await pass()
  // The late answers are still stored; only the timers must not come back.
  expect([store.updates.status, store.backupList.backupRunning]).toEqual(['ready', true])
  expect(vi.getTimerCount()).toBe(0)
})
