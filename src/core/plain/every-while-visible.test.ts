/*
 * Drives the polling with fake timers and a bare event target in place of the document, so that
 * each test decides when the page is visible. The first test counts turns across hiding, showing
 * and stopping; the second holds a run open to see that no other starts beside it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { deferred } from '../testing/deferred.ts'
import { everyWhileVisible } from './every-while-visible.ts'

afterEach(() => vi.useRealTimers())

test('runs while the page is in view, and at once when it comes back', () => {
  vi.useFakeTimers()
  const run = vi.fn()
  const page = Object.assign(new EventTarget(), { visibilityState: 'hidden' })
  const show = (visibilityState: string) => {
    page.visibilityState = visibilityState
    page.dispatchEvent(new Event('visibilitychange'))
  }

  const stop = everyWhileVisible(run, 100, page as unknown as Document)
  vi.advanceTimersByTime(250)
  expect(run).toHaveBeenCalledTimes(0)
  show('visible')
  expect(run).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(250)
  // One run on showing, then one each at 100 and 200 ms.
  expect(run).toHaveBeenCalledTimes(3)
  show('hidden')
  vi.advanceTimersByTime(250)
  expect(run).toHaveBeenCalledTimes(3)
  show('visible')
  stop()
  show('visible')
  vi.advanceTimersByTime(250)
  // The fourth run came from the showing just before the stop; nothing after it counts.
  expect(run).toHaveBeenCalledTimes(4)
})

test('a read that still waits is not asked for again', async () => {
  vi.useFakeTimers()
  const reads = [deferred(), deferred()]
  // The mock records a call before it runs this, so the first call gets the first promise.
  const run = vi.fn(() => reads[run.mock.calls.length - 1]?.promise)
  const page = Object.assign(new EventTarget(), { visibilityState: 'visible' })
  const stop = everyWhileVisible(run, 100, page as unknown as Document)
  await vi.advanceTimersByTimeAsync(1000)
  page.dispatchEvent(new Event('visibilitychange'))
  expect(run).toHaveBeenCalledTimes(1)
  reads[0]?.resolve()
  await vi.advanceTimersByTimeAsync(100)
  expect(run).toHaveBeenCalledTimes(2)
  stop()
})
