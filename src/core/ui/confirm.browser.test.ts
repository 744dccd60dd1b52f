/*
 * Checks that a confirmation ignores presses begun before it was visible, and that its harmless
 * answer appears under the finger that asked. Both tests send hand-made events with chosen times
 * or places, then look at the callbacks or at what lies under the point.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import Confirm from './Confirm.svelte'

async function ask() {
  const [onyes, onno] = [vi.fn(), vi.fn()]
  const screen = await render(Confirm, { question: 'Delete Mia?', yes: 'Delete', no: 'Keep', onyes, onno })
  const yes = screen.getByRole('button', { name: 'Delete' })
  return { ...screen, yes, onyes, onno }
}

/**
 * An event's own `timeStamp` is read-only, so a property on the instance shadows it.
 */
const at = (event: Event, timeStamp: number) => Object.defineProperty(event, 'timeStamp', { value: timeStamp })

test('a press that began before the question could be seen does not answer it', async () => {
  const before = performance.now()
  const { yes, onyes } = await ask()
  const button = yes.element()
  button.dispatchEvent(at(new MouseEvent('click', { bubbles: true, detail: 1 }), before))
  // On a busy phone the second tap waits until the question stands.
  for (const _ of [1, 2, 3]) await new Promise(requestAnimationFrame)
  // The click that follows carries a fresh time, so only this early pointerdown tells that the
  // press is too old.
  button.dispatchEvent(at(new PointerEvent('pointerdown', { bubbles: true }), before))
  button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  expect(onyes).not.toHaveBeenCalled()
  // A press that begins now must still work, or ignoring everything would pass.
  await yes.click()
  expect(onyes).toHaveBeenCalledOnce()
})

test.for([0.1, 0.9])(
  'the harmless answer stands where the question was asked for, at %d of its width',
  async (share) => {
    await page.viewport(360, 640)
    const first = await ask()
    const { left, right, top } = first.yes.element().parentElement?.getBoundingClientRect() ?? new DOMRect()
    const place = { clientX: left + share * (right - left), clientY: top + 9 }
    // The first question only serves to measure where the answers will stand.
    await first.unmount()
    document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, ...place }))
    document.body.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1, ...place }))
    await ask()
    // The point may hit an element within the button, hence the search upwards.
    await expect
      .poll(() => document.elementFromPoint(place.clientX, place.clientY)?.closest('button')?.textContent)
      .toMatch(/Keep/)
  },
)
