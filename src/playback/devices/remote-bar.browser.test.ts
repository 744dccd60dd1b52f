/*
 * Mounts the bar in a real browser with a playing device handed in as props, and looks at the
 * volumes it sends while new states arrive and at its height on small screens.
 * `remoteControl.command` is replaced by a spy that answers true, so nothing reaches the hub.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { device } from '#core/tv/device.ts'
import RemoteBar from './RemoteBar.svelte'
import { remoteControl } from './remote-control.svelte.ts'
import type { PlayingDevice } from './remote-devices.svelte.ts'

await i18n.ready()
await i18n.ensure('player')

const on = (volume: number, heardAt: number) =>
  [
    {
      device: { id: 'tv', name: 'TV' },
      playing: { item_id: 'film', media: 'video', state: 'paused', position_s: 60, volume },
      heardAt,
    },
  ] as PlayingDevice[]

test('a volume that is turned down step by step does not jump back when the first step is answered', async () => {
  // Timeouts stay real; the clock and intervals stand still until the test moves them.
  vi.useFakeTimers({ toFake: ['performance', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const command = vi.spyOn(remoteControl, 'command').mockReturnValue(true)
  const bar = await render(RemoteBar, { playing: on(1, 1) })
  const slider = bar.getByRole('slider')
  ;(slider.element() as HTMLElement).focus()
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}')
  // The answer 0.95 arrives when the slider already stands at 0.90. Had it jumped back, the next
  // step would send 0.90 again and not 0.85.
  await bar.rerender({ playing: on(0.95, 2) })
  await userEvent.keyboard('{ArrowLeft}')
  const volumes = command.mock.calls.map(([, sent]) => (sent as { volume: number }).volume.toFixed(2))
  expect(volumes).toEqual(['0.95', '0.90', '0.85'])
  // Once 1500 ms pass without a key, what the device tells counts again.
  await bar.rerender({ playing: on(0.5, 3) })
  vi.advanceTimersByTime(1500)
  await expect.element(slider).toHaveValue('0.5')
})

test.for([
  ['a phone on its side', 640, 360, 60],
  ["a small phone with the browser's bars", 375, 553, 110],
] as const)('on %s it leaves the height to the page', async ([, width, height, most]) => {
  // `device` is shared, so its value is read before the change and put back afterwards.
  const { rail } = device
  Object.assign(device, { rail: false })
  onTestFinished(async () => {
    Object.assign(device, { rail })
    await page.viewport(1280, 800)
  })
  await page.viewport(width, height)
  const { container } = await render(RemoteBar, { playing: on(1, 1) })
  expect(container.querySelector('section')?.clientHeight).toBeLessThan(most)
})
