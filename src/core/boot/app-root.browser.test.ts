/*
 * Renders the whole application against a server that answers 503, and lets it recover one
 * endpoint at a time. The gate for `/setup` has to open before the session's own trouble with
 * `/me` shows, and the alert must be gone once both have answered. Time is faked, and each look
 * moves it on by a second.
 */
import { flushSync } from 'svelte'
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { session } from '../app/session.svelte.ts'
import { features } from '../shell/features.ts'
import { answerApi, refusal } from '../testing/api.ts'
import { allAnswered } from '../testing/traffic.ts'
import AppRoot from './AppRoot.svelte'
import { setupGate } from './setup-gate.svelte.ts'

afterEach(() => void vi.useRealTimers())

test('a start that the server has refused for long goes on by itself, and its notice stays until then', async () => {
  vi.useFakeTimers()
  Object.assign(features, { askAhead() {} })
  const refused = refusal(503, 'unavailable')
  // `Object.assign` hands this same object to `answerApi`, so replacing an entry later changes
  // what the server says from then on.
  const answers: Record<string, object> = { 'GET /setup': refused, 'GET /me': refused }
  // Nothing more of the application is needed here.
  answerApi(Object.assign(answers, { 'GET /profiles': () => new Promise(() => {}) }))
  const { unmount } = await render(AppRoot)
  const notice = page.getByRole('alert')
  const passing = async <T>(look: () => T): Promise<T> => {
    await vi.advanceTimersByTimeAsync(1000)
    // The hands of the clock are faster than any answer.
    await allAnswered()
    return look()
  }
  await expect.poll(() => passing(() => setupGate.status)).toBe('unavailable')
  const states = new Set<string>()
  // The set keeps each different status seen in 30 simulated seconds, so even a brief flicker
  // between retries would add a second entry.
  for (let s = 0; s < 30; s++) states.add(await passing(() => setupGate.status))
  expect([...states]).toEqual(['unavailable'])
  await expect.element(notice).toBeVisible()
  answers['GET /setup'] = { completed: true }
  await expect.poll(() => passing(() => session.status)).toBe('unavailable')
  answers['GET /me'] = { id: 'ann', session_id: '1' }
  await expect.poll(() => passing(() => session.status)).toBe('signedIn')
  // `query` looks once and does not wait, so pending state has to reach the page first.
  flushSync()
  expect(notice.query()).toBeNull()
  await unmount()
})
