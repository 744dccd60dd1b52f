/*
 * Renders the application with a download at hand while the server answers 503, first to `/setup`
 * and then only to `/me`. In both phases the session has to count as offline with no alert on the
 * page, until the account is answered and the sign-in goes through.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { session } from '../app/session.svelte.ts'
import { features } from '../shell/features.ts'
import { answerApi, refusal } from '../testing/api.ts'
import AppRoot from './AppRoot.svelte'
import { setupGate } from './setup-gate.svelte.ts'

// An empty component takes the place of the shell, as only the session's status and the alert
// matter here.
vi.mock('../shell/Shell.svelte', () => ({ default: () => {} }))

afterEach(() => void vi.useRealTimers())

test('a server that is starting and refuses first this, then that, does not cover the downloads', async () => {
  vi.useFakeTimers()
  // One entry in `ready` stands for a finished download.
  const manager = { ready: [{}], start: async () => {}, wake() {} }
  Object.assign(features, { offlineManager: async () => manager })
  const refused = refusal(503, 'unavailable')
  const answers: Record<string, object> = { 'GET /setup': refused, 'GET /me': refused }
  const sent = answerApi(Object.assign(answers, { 'GET /profiles': () => new Promise(() => {}) }))
  const { unmount } = await render(AppRoot)
  const passing = async <T>(look: () => T): Promise<T> => {
    await vi.advanceTimersByTimeAsync(1000)
    return look()
  }
  const asked = (call: string) => sent.filter((each) => each.call === call).length
  await expect.poll(() => passing(() => setupGate.status)).toBe('unavailable')
  expect([session.status, page.getByRole('alert').query()]).toEqual(['offline', null])

  // The gate may open now, which leaves `/me` as the only refusal. Waiting for more than four
  // requests lets repeated refusals arrive before the status is checked again.
  answers['GET /setup'] = { completed: true }
  // More than one read of the account asks.
  await expect.poll(() => passing(() => asked('GET /me'))).toBeGreaterThan(4)
  expect([session.status, page.getByRole('alert').query()]).toEqual(['offline', null])

  answers['GET /me'] = { id: 'ann', session_id: '1' }
  await expect.poll(() => passing(() => session.status)).toBe('signedIn')
  await unmount()
})
