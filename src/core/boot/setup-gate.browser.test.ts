/*
 * Checks how the setup gate turns the server's answers into a status, and how many requests it
 * spends on that.
 */
import { beforeEach, expect, test } from 'vitest'
import { answerApi, refusal } from '../testing/api.ts'
import { setupGate } from './setup-gate.svelte.ts'

// The gate is one shared object, so each case begins from the same state.
beforeEach(() => setupGate.completed(false))

const busy = () => refusal(503, 'unavailable')
const limited = () => refusal(429, 'rate_limited')

// Only 503 and 429 are repeated here. An explicit `completed: false` is needed for the wizard; an
// unreadable answer counts as complete.
test.each([
  ['a server that takes a while to start', [busy, busy, busy, () => Response.json({ completed: true })], 'complete', 4],
  ['a server that does not start', [busy, busy, busy, busy], 'unavailable', 4],
  ['a server that refuses', [limited, limited, limited, limited], 'rate_limited', 4],
  ['a server without a wizard', [() => refusal(501, 'not_implemented')], 'complete', 1],
  ['a new server', [() => Response.json({ completed: false })], 'incomplete', 1],
  ['an unreadable answer', [() => new Response('{')], 'complete', 1],
  ['no answer', [() => Promise.reject(new TypeError('gone'))], 'complete', 1],
])('%s', async (_, answers, status, asked) => {
  const left = [...answers]
  const sent = answerApi({ 'GET /setup': () => left.shift()?.() })
  // Three delays allow three retries after the first request, hence at most four.
  await setupGate.check([1, 1, 1])
  expect(setupGate.status).toBe(status)
  expect(sent).toHaveLength(asked)
})
