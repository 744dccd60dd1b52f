/*
 * Runs JobsBoard against an in-memory queue of 700 jobs, to check how refreshes, further pages,
 * cancels and filters act on one another. `open` builds the board and loads the wanted number of
 * pages, then forgets those calls, so that a test counts only its own. `slowRefresh` holds back
 * the first answer of a refresh, so that a test can act in between and then let it land.
 */
import { expect, test, vi } from 'vitest'
import { ApiError } from '#core/api/errors.ts'
import { deferred } from '#core/testing/deferred.ts'
import { JobsBoard } from './board.svelte.ts'
import type { AdminJob, JobsQuery } from './records.ts'

/**
 * Odd ids are done, so that filter still leaves 350 jobs, enough for a full page.
 */
const queue = Array.from({ length: 700 }, (_, i) => ({ id: `${i}`, state: i % 2 ? 'done' : 'queued' }) as AdminJob)

async function open(pages = 1) {
  const pageOf = ({ state, cursor, limit }: JobsQuery) => {
    const start = Number(cursor ?? 0)
    const items = queue.filter((job) => !state || job.state === state).slice(start, start + limit)
    return { items, next_cursor: `${start + limit}` }
  }
  const api = {
    jobs: vi.fn(async (query: JobsQuery) => pageOf(query)),
    cancelJob: vi.fn(async (id: string) => ({ id, state: 'cancelled' }) as AdminJob),
  }
  const board = new JobsBoard(api, () => false)
  await board.refresh()
  for (let i = 1; i < pages; i++) await board.more()
  api.jobs.mockClear()

  /** Starts a refresh whose first answer waits until the answered function is called. */
  function slowRefresh() {
    const gate = deferred()
    // Only the next call waits. Later ones answer at once and so overtake it.
    api.jobs.mockImplementationOnce((query) => gate.promise.then(() => pageOf(query)))
    const refreshing = board.refresh()
    return () => {
      gate.resolve()
      return refreshing
    }
  }
  return { api, board, slowRefresh }
}

// Of 12 pages (600 jobs) a refresh brings back ten: 500 jobs and the cursor `500`.
test.each([
  [3, 3],
  [12, 10],
])('with %i pages shown a refresh reads %i', async (shown, read) => {
  const { api, board } = await open(shown)
  await board.refresh()
  expect([api.jobs.mock.calls.length, board.jobs.length, board.next]).toEqual([read, read * 50, `${read * 50}`])
})

test('a refresh that began earlier undoes neither a further page nor a cancel', async () => {
  const { board, slowRefresh } = await open()
  let land = slowRefresh()
  await board.more()
  await land()
  expect(board.jobs).toHaveLength(100)

  land = slowRefresh()
  await board.cancel(queue[0] as AdminJob)
  await land()
  expect(board.jobs[0]?.state).toBe('cancelled')
})

test('another filter stops a deep refresh before its next page', async () => {
  const { api, board, slowRefresh } = await open(3)
  const land = slowRefresh()
  board.filter(undefined, 'done')
  await land()
  await expect.poll(() => board.loaded).toBe(true)
  // One call is the held page, the other the new filter's first page. The reset list has depth 0,
  // so one page is enough.
  expect(api.jobs).toHaveBeenCalledTimes(2)
  expect(board.jobs.map(({ state }) => state)).toEqual(Array(50).fill('done'))
})

test('a failed refresh keeps the list and says so until the next one succeeds', async () => {
  const { api, board } = await open()
  api.jobs.mockRejectedValueOnce(new ApiError({ status: 500, code: 'internal', messageKey: 'error.internal' }))
  await expect(board.refresh()).rejects.toThrow()
  expect([board.jobs.length, board.failure]).toEqual([50, { key: 'admin.jobs.refreshFailed' }])
  await board.refresh()
  expect(board.failure).toBeUndefined()
})
