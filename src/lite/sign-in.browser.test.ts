/*
 * Runs the sign-in gate against a scripted server: only a 401 leads to a code, and the moments of
 * the requests show how long it waits between them.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { h } from './dom.ts'
import { LiteI18n } from './i18n.ts'
import { signInGate } from './sign-in.ts'
import { fakeClock, ROOT, serve } from './testing.ts'

test.for([200, 403, 500])('an answer of %i about the account asks for no code', async (status) => {
  const asked = serve(() => status)
  await signInGate(h('div'), new LiteI18n(), ROOT)
  expect(asked.map(({ path }) => path)).toEqual(['/me'])
})

test('polls slow down after failures, and a code that has expired is replaced', async () => {
  const pass = fakeClock()
  const app = document.body.appendChild(h('div'))
  onTestFinished(() => app.remove())
  const draw = vi.fn()
  vi.stubGlobal('OrvanQr', draw)
  const code = (name: string) => ({ user_code: name, verification_uri_complete: `link/${name}`, interval_s: 5 })
  const waiting = { status: 'pending' }
  const answers: unknown[] = [401, 503, code('A'), 500, 500, waiting, 500, 500, { ...waiting, interval_s: 2 }]
  answers.push({ status: 'expired' }, code('B'), { status: 'approved' })
  const moments: number[] = []
  serve(() => {
    moments.push(Date.now())
    return answers.shift()
  })

  const gate = signInGate(app, new LiteI18n(), ROOT)
  await pass(300_000)
  await gate
  const pauses = moments.slice(1).map((at, i) => (at - (moments[i] ?? 0)) / 1000)
  // The failed start costs 30 s. Code A is polled after 5 s, two failures double that to 10 and
  // 20, a pending answer without an interval keeps 20, two more failures give 40 and the cap of
  // 60, and the interval of 2 then applies. Expiry asks for code B at once.
  expect(pauses).toEqual([0, 30, 5, 10, 20, 20, 40, 60, 2, 0, 5])
  expect(app.querySelector('h1')?.textContent).toBe('B')
  expect(draw.mock.calls.map(([, address]) => address)).toEqual(['link/A', 'link/B'])
})
