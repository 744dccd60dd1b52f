/*
 * Runs `withDeadline` after `ensureAbort` where the engine's abort is missing or loses the reason,
 * and checks that a task still hears why it ended and that answers still arrive. The globals are
 * stubbed first, because `ensureAbort` looks at them when it is called.
 */
import { expect, test, vi } from 'vitest'
import { DeadlineError, withDeadline } from '#core/plain/deadline.ts'
import { ensureAbort } from './abort.ts'
import { never } from './testing.ts'

class WithoutReason {
  /**
   * The signal must lack `reason` altogether: `ensureAbort` patches only where the property does
   * not exist.
   */
  signal = Object.assign(new EventTarget(), { aborted: false })
  abort() {
    this.signal.aborted = true
    this.signal.dispatchEvent(new Event('abort'))
  }
}

test.for([
  ['has no abort', undefined],
  ['drops the reason', WithoutReason],
] as const)('a task learns why it was given up in an engine that %s', async ([, controller]) => {
  vi.stubGlobal('AbortController', controller)
  vi.stubGlobal('fetch', never)
  ensureAbort()
  const heard = vi.fn()
  const run = withDeadline((signal) => {
    signal.addEventListener('abort', () => heard(signal.reason))
    return fetch('/silent', { signal })
  }, 1)
  await expect(run).rejects.toThrow(DeadlineError)
  expect(heard.mock.calls).toEqual([[expect.any(DeadlineError)]])
})

test('an engine without abort gets its answers', async () => {
  vi.stubGlobal('AbortController', undefined)
  vi.stubGlobal('fetch', fetch)
  ensureAbort()
  const answer = await withDeadline((signal) => fetch('data:,here', { signal }), 10_000)
  expect(await answer.text()).toBe('here')
})
