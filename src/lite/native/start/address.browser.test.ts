import { expect, onTestFinished, test, vi } from 'vitest'
import { h } from '../../dom.ts'
import { fakeClock, never, press, ROOT } from '../../testing.ts'
import { nativeText } from '../texts.ts'
import { raceAddressCheck } from './address.ts'

function check(answer: () => Promise<Response>) {
  const app = document.body.appendChild(h('div'))
  onTestFinished(() => app.remove())
  const actions = { move: vi.fn(), forget: vi.fn(async () => {}), reload: vi.fn() }
  return { app, ...actions, root: raceAddressCheck(app, nativeText('en'), ROOT, answer, actions) }
}

const pressOk = () => (document.activeElement as HTMLElement).click()

test('a server that is silent or failing does not hold up the start', async () => {
  const pass = fakeClock()
  expect(await check(async () => new Response('', { status: 503 })).root).toBe(ROOT)
  const { app, root } = check(never)
  await pass(4000)
  expect([await root, app.textContent]).toEqual([ROOT, ''])
})

test('where somebody else answers, the server can be changed or kept', async () => {
  const pass = fakeClock()
  const { app, forget, reload, root } = check(async () => new Response('', { status: 404 }))
  await pass()
  expect(app.textContent).toContain('media.example no longer answers')
  forget.mockRejectedValueOnce(new Error('locked'))
  for (const reloads of [0, 1]) {
    pressOk()
    await pass()
    expect(reload).toHaveBeenCalledTimes(reloads)
  }
  press('ArrowDown')
  expect(document.activeElement?.textContent).toBe('Continue')
  pressOk()
  expect(await root).toBe(ROOT)
})
