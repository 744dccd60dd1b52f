/*
 * Runs a `PagedList` against a fake server whose cursors are plain offsets, so that each page can
 * be worked out by hand. Every test builds its own server and list, then bends single answers with
 * `mockResolvedValueOnce` or flips `state.fail` and `state.length` between calls. What came of it
 * is read from the list's fields and from the cursors that the mock recorded.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CursorPage } from '../api/records.ts'
import { PagedList } from './paged-list.svelte.ts'

interface Numbered {
  id: string
}

/** A server with so many items, handed out ten at a time; the cursor says where to go on. */
function server(length: number) {
  const state = { length, fail: false }
  const fetch = vi.fn(async (cursor = ''): Promise<CursorPage<Numbered>> => {
    if (state.fail) throw new Error('down')
    const start = Number(cursor)
    // With 15 items, the cursor '10' gives start 10 and end 15: five items, and no `next_cursor`,
    // since 15 is not below the length.
    const end = Math.min(state.length, start + 10)
    const items = Array.from({ length: end - start }, (_, i) => ({ id: String(start + i) }))
    return { items, ...(end < state.length && { next_cursor: String(end) }) }
  })
  return { state, fetch, list: new PagedList<Numbered>(fetch) }
}

const cursors = ({ fetch }: ReturnType<typeof server>) => fetch.mock.calls.map(([cursor]) => cursor)

test('further pages add what is new, until there are no more', async () => {
  const { state, fetch, list } = server(15)
  expect(list.snapshot()).toBeUndefined()
  await list.load()
  // Overlaps the first page: '9' is listed already, so 10 items become 11. The second `more` of
  // the pair returns at once because the first has set `loadingMore` before its first await;
  // otherwise it would use up another answer.
  fetch.mockResolvedValueOnce({ items: [{ id: '9' }, { id: '10' }], next_cursor: '11' })
  await Promise.all([list.more(), list.more()])
  expect(list.items).toHaveLength(11)
  const before = list.items
  fetch.mockResolvedValueOnce({ items: [{ id: '10' }], next_cursor: '11' })
  await list.more()
  // The grid asks again only when it gets another list.
  expect(list.items).toEqual(before)
  expect(list.items).not.toBe(before)
  await list.more()
  // Not even `force` fetches here: the page from '11' brought the last four items and left no
  // cursor.
  await list.more(true)
  expect(list.items).toHaveLength(state.length)
  expect(fetch).toHaveBeenCalledTimes(4)
})

test('empty pages are passed over, and a server that sends them without end is asked ever more rarely', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { fetch, list } = server(15)
  const empty = { items: [], next_cursor: '0' }
  const first = { ...empty, total: 15 }
  fetch.mockResolvedValueOnce(first).mockResolvedValueOnce(empty)
  const loading = list.load()
  await vi.runAllTimersAsync()
  await loading
  expect(list.items).toHaveLength(10)
  // `total` came only with the first, empty answer; passing over empty pages keeps it and takes
  // over just the items and the cursor.
  expect(list.first).toMatchObject({ total: 15, next_cursor: '10' })

  fetch.mockReset().mockResolvedValue(empty)
  void list.more()
  const askedIn = async (ms: number) => {
    fetch.mockClear()
    await vi.advanceTimersByTimeAsync(ms)
    return fetch.mock.calls.length
  }
  // The waits grow as 1.2, 1.44, 1.73 and so on; about 28 of them fill the first 1000 ms, while
  // the second full minute has room for about four.
  expect(await askedIn(1000)).toBeGreaterThan(24)
  await askedIn(60_000)
  expect(await askedIn(60_000)).toBeLessThan(6)
})

test('an empty cursor is the end', async () => {
  const { fetch, list } = server(1)
  fetch.mockResolvedValueOnce({ items: [{ id: '0' }], next_cursor: '' })
  await list.load()
  await list.more()
  expect(fetch).toHaveBeenCalledOnce()
})

test('a failed page is asked for again only on demand, a failed first one by loading', async () => {
  const all = server(30)
  const { state, list } = all
  state.fail = true
  await list.load()
  expect([list.status, list.error]).toEqual(['error', new Error('down')])
  state.fail = false
  await list.load()
  state.fail = true
  await list.more()
  await list.more()
  expect(list.moreFailed).toBe(true)
  state.fail = false
  await list.more(true)
  expect([list.moreFailed, list.items.length]).toEqual([false, 20])
  // The second `more` stopped at `moreFailed`, so '10' appears twice: once for the failure and
  // once for the forced call.
  expect(cursors(all)).toEqual([undefined, undefined, '10', '10'])
})

test('a refresh reads as much as is shown, and all or nothing', async () => {
  const all = server(40)
  const { state, fetch, list } = all
  await list.load()
  await list.more()
  await list.more()
  fetch.mockClear()

  const beforeApply = vi.fn(() => expect(list.items).toHaveLength(30))
  const refreshing = list.refresh(beforeApply)
  // Turned away because the refresh holds `loadingMore`, hence no '30' among the cursors.
  await list.more()
  await refreshing
  expect(cursors(all)).toEqual([undefined, '10', '20'])
  expect(beforeApply).toHaveBeenCalledOnce()

  const before = list.items
  // The first page of this refresh succeeds and the second fails, so 'x' must not show up.
  fetch.mockImplementationOnce(async () => ({ items: [{ id: 'x' }], next_cursor: '1' }))
  state.fail = true
  await list.refresh(beforeApply)
  expect(list.items).toEqual(before)
  expect(list.items).not.toBe(before)
  expect(beforeApply).toHaveBeenCalledOnce()

  state.fail = false
  state.length = 12
  await list.refresh()
  expect(list.items).toHaveLength(12)
  await list.more()
  expect(list.items).toHaveLength(12)
})

test('a saved list goes on where it stopped', async () => {
  const { list, fetch } = server(30)
  await list.load()
  const saved = list.snapshot()
  const back = new PagedList<Numbered>(fetch)
  if (saved) back.restore(saved)
  await back.more()
  // `more` moves only `next`; the first page keeps its own cursor '10'.
  expect([back.status, back.items.length, back.first?.next_cursor]).toEqual(['ready', 20, '10'])
})
